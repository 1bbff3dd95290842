// X11's macros come last: GoogleTest has names like theirs.
#include <gtest/gtest.h>
#include <poll.h>

#include <cstring>

#include "support/command.h"
#include "support/running_program.h"

#include <X11/SM/SMlib.h>

namespace {

/// The session manager of one program at a time.
class SessionManager {
 public:
  // Listens for programs and leaves the address in SESSION_MANAGER, where they inherit it. So this
  // object must exist before the program is started.
  SessionManager() {
    const auto admit = [](char*) { return True; };
    char error[200];
    IceSetIOErrorHandler([](IceConn) {});  // the default one ends this process
    // The pointer to this object comes back as the manager argument of SetUp, which hands it on to
    // the callbacks.
    if (!SmsInitialize("house", "1", SetUp, this, admit, sizeof error, error) ||
        !IceListenForConnections(&count_, &doors_, sizeof error, error)) {
      throw std::runtime_error(error);
    }
    // Clients bring no authentication key, so a host check that agrees to everyone lets them in.
    for (int i = 0; i < count_; ++i) IceSetHostBasedAuthProc(doors_[i], admit);
    char* addresses = IceComposeNetworkIdList(count_, doors_);
    setenv("SESSION_MANAGER", addresses, 1);
    free(addresses);
  }
  ~SessionManager() {
    Forget();
    unsetenv("SESSION_MANAGER");
    IceFreeListenObjs(count_, doors_);
  }

  /// Waits until a new program has registered and saved its state.
  void Await() {
    // The last program's connection goes first, as there is room for one. What was said is cleared
    // too, or an old "saved" would end the wait at once.
    Forget();
    said_.clear();
    WaitFor("saved");
  }
  /// Wants to end the session. When the program asks its user, they press these keys. Answers what
  /// the program said.
  std::string Logout(int save_type, const std::string& keys, int interaction = SmInteractStyleAny) {
    // Both must be set before the wait: LetAsk reads the keys while WaitFor handles messages, and
    // an earlier "saved" would count for this logout.
    said_.clear();
    keys_ = keys;
    SmsSaveYourself(client_, save_type, True, interaction, False);
    WaitFor("saved");
    return said_;
  }
  void End() { SmsDie(client_); }

  int restart_style() const { return restart_style_; }

 private:
  static SessionManager& Of(SmPointer manager) { return *static_cast<SessionManager*>(manager); }

  static Status SetUp(SmsConn client, SmPointer manager, unsigned long* mask,
                      SmsCallbacks* callbacks, char**) {
    // Kept for requests that start here and not in a callback, such as Logout and End.
    Of(manager).client_ = client;
    *mask = SmsRegisterClientProcMask | SmsInteractRequestProcMask | SmsInteractDoneProcMask |
            SmsSaveYourselfDoneProcMask | SmsSetPropertiesProcMask | SmsDeletePropertiesProcMask;
    callbacks->register_client = {Register, manager};
    callbacks->interact_request = {LetAsk, manager};
    callbacks->interact_done = {TakeAnswer, manager};
    callbacks->save_yourself_done = {TakeEnd, manager};
    callbacks->set_properties = {SetProperties, manager};
    callbacks->delete_properties = {DeleteProperties, manager};
    return True;
  }
  static Status Register(SmsConn client, SmPointer, char*) {
    char id[] = "client";
    SmsRegisterClientReply(client, id);
    // The protocol wants a first save right after a new client registers. Its end gives the
    // "saved" that Await waits for.
    SmsSaveYourself(client, SmSaveLocal, False, SmInteractStyleNone, False);
    return True;
  }
  static void LetAsk(SmsConn client, SmPointer manager, int) {
    Of(manager).said_ += "asked ";
    // The window of the last logout may still be there.
    house::Run("while xdotool search --onlyvisible --name ^Warning; do sleep 0.01; done");
    // Permission is given only once the old window is gone. Otherwise the search below could find
    // that one and send it the keys.
    SmsInteract(client);
    // This blocks until the keys are sent, so the program's reply is handled only after the
    // callback returns.
    house::Run(
        "until w=$(xdotool search --onlyvisible --name ^Warning); do sleep 0.01; done;"
        "xdotool windowfocus --sync $w key " +
        Of(manager).keys_);
  }
  static void TakeAnswer(SmsConn client, SmPointer manager, Bool cancels) {
    if (!cancels) return;
    Of(manager).said_ += "cancelled ";
    // The program still reports the end of its save after this, so a refused logout reads "asked
    // cancelled saved".
    SmsShutdownCancelled(client);
  }
  static void TakeEnd(SmsConn, SmPointer manager, Bool) { Of(manager).said_ += "saved"; }
  static void SetProperties(SmsConn, SmPointer manager, int count, SmProp** properties) {
    for (int i = 0; i < count; ++i) {
      // The hint's value is a single byte, so it is read as a char.
      if (std::strcmp(properties[i]->name, SmRestartStyleHint) == 0)
        Of(manager).restart_style_ = *static_cast<char*>(properties[i]->vals[0].value);
      // The library hands over the properties and their array, and both are the receiver's to
      // free.
      SmFreeProperty(properties[i]);
    }
    free(properties);
  }
  static void DeleteProperties(SmsConn, SmPointer, int count, char** names) {
    for (int i = 0; i < count; ++i) free(names[i]);
    free(names);
  }

  // The session's part is cleaned up before the connection beneath it is closed. Without
  // negotiation the close doesn't wait for the other side's consent. The null pointer makes a
  // second call harmless and stops WaitFor from reading a closed connection.
  void Forget() {
    if (!connection_) return;
    SmsCleanUp(client_);
    IceSetShutdownNegotiation(connection_, False);
    IceCloseConnection(connection_);
    connection_ = nullptr;
  }
  // Each pass accepts a waiting connection, handles messages if some have come, and then looks for
  // the word. Accepting and reading block when nothing is there, hence the check before each. A
  // wait that runs out fails the test but lets it go on.
  void WaitFor(const char* word) {
    EXPECT_TRUE(house::WaitFor([&] {
      for (int i = 0; i < count_; ++i) {
        IceAcceptStatus status;
        if (!IsReadable(IceGetListenConnectionNumber(doors_[i]))) continue;
        connection_ = IceAcceptConnection(doors_[i], &status);
      }
      if (connection_ && IsReadable(IceConnectionNumber(connection_)))
        IceProcessMessages(connection_, nullptr, nullptr);
      return said_.find(word) != std::string::npos;
    }));
  }
  // With a timeout of 0 poll only looks. A connection closed by the other side counts as readable
  // too.
  static bool IsReadable(int fd) {
    pollfd entry = {fd, POLLIN, 0};
    return poll(&entry, 1, 0) > 0;
  }

  int count_ = 0;
  IceListenObj* doors_ = nullptr;
  IceConn connection_ = nullptr;
  SmsConn client_ = nullptr;
  std::string keys_, said_;
  // No valid style, so a program that never sends the hint fails the comparison.
  int restart_style_ = -1;
};

}  // namespace

TEST(Logoutguard, LetsTheUserStay) {
  SessionManager session;
  house::RunningProgram guard("env HOME=/home/me DBUS_SESSION_BUS_ADDRESS=none: Logoutguard");
  session.Await();
  EXPECT_EQ(session.restart_style(), SmRestartNever);
  // Return presses the default button, Cancel. SmSaveBoth makes Qt ask for both data and state,
  // yet "asked" may occur only once.
  EXPECT_EQ(session.Logout(SmSaveBoth, "Return"), "asked cancelled saved");
  EXPECT_EQ(session.Logout(SmSaveGlobal, "Escape"), "asked cancelled saved");
  // Shift+Tab moves from Cancel to Logout. This logout comes after two refused ones and must bring
  // up the question afresh.
  EXPECT_EQ(session.Logout(SmSaveBoth, "shift+Tab space"), "asked saved");
  session.End();
  EXPECT_EQ(guard.Wait(), 0) << guard.Output();
}

TEST(Logoutguard, AsksOnlyWhenTheHomeIsInMemory) {
  SessionManager session;
  // The path is resolved before it is compared: /home/../root is /root and needs no warning, while
  // home/me seen from / is /home/me and does.
  for (const auto& [start, answer] : {std::pair{"env HOME=/root Logoutguard", "saved"},
                                      {"env HOME=/home/../root Logoutguard", "saved"},
                                      {"env -u HOME Logoutguard", "saved"},
                                      {"env -C / HOME=home/me Logoutguard", "asked saved"}}) {
    house::RunningProgram guard(start);
    session.Await();
    EXPECT_EQ(session.Logout(SmSaveLocal, "shift+Tab space"), answer) << start;
  }
  house::RunningProgram guard("env HOME=/home/me Logoutguard");
  session.Await();
  // When the session manager forbids interaction, the logout passes without a question even with
  // the home in memory.
  EXPECT_EQ(session.Logout(SmSaveBoth, "", SmInteractStyleNone), "saved");
}

// Qt takes -session for a restored session, so the program leaves at once and needs no session
// manager.
TEST(Logoutguard, LeavesARestoredSessionToTheNewOne) {
  EXPECT_EQ(house::Run("Logoutguard -session id_key").status, 0);
}
