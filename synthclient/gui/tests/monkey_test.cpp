// A user who clicks about while the engine says anything. For longer: --gtest_shuffle
// --gtest_repeat=N, each time with other numbers.
#include <gtest/gtest.h>

#include <random>

#include "synthclient/gui/patch_window.hh"
#include "synthclient/gui/pelo_module.hh"
#include "synthclient/gui/pelo_patch_bay_area.hh"
#include "synthclient/gui/tests/client.h"

using namespace PeloGtk;

// GTK's file dialogs lose texts in more ways than suppressions can name.
extern "C" int __lsan_is_turned_off() { return 1; }

namespace {

// Draws its choices from one generator, so a seed repeats them as long as the program is in the
// same state: some draws are made only if a patch or window exists. The engine is only referred to
// and must outlive it.
class Monkey {
 public:
  Monkey(unsigned seed, FakeEngine& engine) : random_(seed), engine_(engine) {}

  // Sends one random message. The paths come from a small set so that they often meet objects that
  // exist, while "" and "x" are no proper paths. The suffix "" makes the node the patch itself,
  // and "/b" turns "/a" into "/a/b", which may be a patch as well.
  void SayAnything() {
    const std::string patch = OneOf({"/a", "/a/b", "/c", "/a/b/d", "", "x"});
    const std::string node = patch + OneOf({"/n", "/m", "/k", "/o", "/b", ""});
    const std::string port = node + "/" + OneOf({"in", "out", "level", "rate"});
    const std::string other_port =
        patch + OneOf({"/n", "/m", "/k", "/o", "/b"}) + "/" + OneOf({"in", "out"});
    // More comes than goes, so that there is something to click at.
    const int what = Upto(40);
    // The bounds are weights out of 40: a new patch has 5 chances, a new node 8 and a connection
    // 9, but the removal of a node or patch has 1 each.
    if (what < 5) {
      engine_.notify("/pelo/new_patch", {patch, Upto(3)});
    } else if (what < 13) {
      engine_.notify("/pelo/new_node",
                     {node, Upto(2), OneOf({"LADSPA", "DSSI", "Internal", "?"}), "l.so", "l"});
      // Gives the node the ports that later connections and control changes are likely to name.
      for (const char* name : {"/in", "/out", "/level"}) SayPort(node + name);
      engine_.notify("/pelo/new_node_end");
    } else if (what < 15) {
      SayPort(port);
    } else if (what < 24) {
      engine_.notify("/pelo/new_connection", {other_port, port});
    } else if (what < 30) {
      // The number is sent as text from 1000 to 1899 whatever the key is, so a file name or a
      // range limit gets one too.
      engine_.notify(
          "/pelo/metadata/update",
          {OneOf({node, port}), OneOf({"module-x", "module-y", "user-min", "user-max", "filename"}),
           std::to_string(1000 + Upto(900))});
    } else if (what < 32) {
      engine_.notify("/pelo/control_change", {port, float(Upto(100))});
    } else if (what == 32) {
      // The new name may belong to another node already, or be the path of the patch itself.
      engine_.notify("/pelo/object_renamed",
                     {node, patch + OneOf({"/n", "/m", "/k", "/o", "/b", ""})});
    } else if (what == 33) {
      engine_.notify("/pelo/object_renamed", {port, other_port});
    } else if (what == 34) {
      engine_.notify("/pelo/disconnection", {other_port, port});
    } else if (what == 35) {
      engine_.notify("/pelo/port_removal", {port});
    } else if (what == 36) {
      engine_.notify("/pelo/node_removal", {node});
    } else if (what == 37) {
      engine_.notify("/pelo/patch_destruction", {patch});
    } else {
      engine_.notify(OneOf({"/pelo/patch_enabled", "/pelo/patch_disabled"}), {patch});
    }
  }

  /// As a command line of xdotool.
  std::string DoAnything() {
    // An action listed twice is twice as likely. A press without a release leaves the button down,
    // so that the next gesture's move becomes a drag.
    static const std::vector<std::string> kActions = {
        pointer::kClick,
        pointer::kClick,
        pointer::kClick + pointer::kClick,
        " mousedown 3 mouseup 3 ",
        " mousedown 1 ",
        " mousedown 1 ",
        " mouseup 1 ",
        " mousedown 2 mouseup 2 ",
        " mousedown 5 mouseup 5 ",
        " key Escape ",
        " key Return ",
        " key Down ",
        " key Down Return ",
        " key Tab ",
        " key space ",
        " key alt+a Down Return ",
    };
    return Anywhere() + OneOf(kActions);
  }

  // Brings back windows that a gesture may have closed or covered. A patch has one chance in
  // three, the main window one in five.
  void OpenAnything() {
    for (const char* path : {"/a", "/a/b", "/c"}) {
      PatchController* patch = program.app->patch_controller(path);
      if (patch && Upto(3) == 0) {
        patch->window()->show();
        patch->window()->raise();
      }
    }
    if (Upto(5) == 0) {
      program.app->main_window().show();
      program.app->main_window().raise();
    }
  }

 private:
  // From 0 to end - 1, so end must be at least 1, and OneOf() must not be given an empty list.
  int Upto(int end) { return std::uniform_int_distribution(0, end - 1)(random_); }
  std::string OneOf(const std::vector<std::string>& texts) { return texts[Upto(texts.size())]; }

  // The direction follows from the name. The maximum is 0, 1 or 2 while the value is 1, so a port
  // may have an empty range and a value outside it.
  void SayPort(const std::string& path) {
    engine_.notify("/pelo/new_port",
                   {path, OneOf({"CONTROL", "AUDIO"}), path.ends_with("out") ? "OUTPUT" : "INPUT",
                    OneOf({"", "TOGGLE", "INTEGER", "LOGARITHMIC"}), 1.f, 0.f, float(Upto(3))});
  }

  /// A module, if there is one.
  std::string Anywhere() {
    const PeloModule* module =
        program.app->module(OneOf({"/a", "/a/b", "/c"}) + OneOf({"/n", "/m", "/k", "/o", "/b"}));
    const PatchWindow* window = module ? module->patch_controller().window() : nullptr;
    // Goes to a random point of a 1024 by 768 area if there is no visible module to aim at, and in
    // one case of three even if there is.
    if (!window || !window->visible() || Upto(3) == 0) {
      return " mousemove " + std::to_string(Upto(1024)) + " " + std::to_string(Upto(768)) + " ";
    }
    // Up to 59 to the right of the module's position and 69 below it, to hit the module or its
    // ports, or just miss them.
    return pointer::To(module->canvas(),
                       module->position() + PatchBay::Point{double(Upto(60)), double(Upto(70))});
  }

  std::mt19937 random_;
  FakeEngine& engine_;
};

/// GTK's file dialogs have questions of their own, and let nobody go on until they are answered.
bool AnswerQuestions() {
  GList* windows = gtk_window_list_toplevels();
  for (GList* window = windows; window; window = window->next) {
    if (GTK_IS_MESSAGE_DIALOG(window->data) && gtk_widget_get_visible(GTK_WIDGET(window->data))) {
      gtk_dialog_response(GTK_DIALOG(window->data), GTK_RESPONSE_CLOSE);
      break;  // the others may have gone with it
    }
  }
  // Frees only the list, as the windows in it belong to GTK.
  g_list_free(windows);
  // Keeps the timer running; false would end it after the first call.
  return true;
}

TEST(MonkeyTest, NothingThatHappensHurts) {
  Client client;
  // Runs from the main loop, so a dialog that blocks everything else is still answered within
  // about half a second.
  sigc::connection answers = Glib::signal_timeout().connect(sigc::ptr_fun(AnswerQuestions), 500);
  Monkey monkey(testing::UnitTest::GetInstance()->random_seed(), client.engine);
  // In total 1000 messages and 500 gestures. The five gestures of a round go out as one command
  // line, so a button pressed in one can still be down in the next.
  for (int i = 0; i < 100; i++) {
    for (int j = 0; j < 10; j++) monkey.SayAnything();
    monkey.OpenAnything();
    std::string gestures;
    for (int j = 0; j < 5; j++) gestures += monkey.DoAnything();
    pointer::Do(gestures);
  }
  // Releases a button that may still be held and closes what may be open, before the last check.
  pointer::Do("mouseup 1 key Escape key Escape");
  // This path is not among those the monkey uses, so its arrival shows that the client still
  // handles messages after all that.
  client.engine.notify("/pelo/new_patch", {"/monkey", 1});
  EXPECT_TRUE(client.Await([] { return program.app->patch_controller("/monkey"); }));
  answers.disconnect();
}

}  // namespace
