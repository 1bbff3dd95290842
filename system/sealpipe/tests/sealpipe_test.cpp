/*
 * Runs the tunnel as a process of its own and judges it from outside: by what its peers receive,
 * by its log and by its exit status. Mostly a listener of the test plays the remote service, Dial
 * the local client, and openssl's tools the other end of TLS. The listener is opened before the
 * tunnel gets a connection, so the tunnel can always reach it. Waiting for a log line also keeps
 * the test in step with the tunnel. The tests share one set of certificates, which VerifiesPeers
 * adds to.
 */
#include <gmock/gmock.h>

#include <random>
#include <thread>

#include "peers.h"

using house::RunningProgram;
using testing::EndsWith;
using testing::HasSubstr;
using testing::Not;

namespace {

/// What `openssl s_client` gets for a line.
std::string AskByTls(int port, const std::string& options = "") {
  // With -quiet, s_client doesn't leave at the end of its input, so the answer still arrives after
  // the one line. Its messages are dropped; a refused connection therefore gives an empty string.
  return house::Run("echo question | openssl s_client -connect " + At(port) + " -quiet " + options +
                    " 2>/dev/null")
      .output;
}

}  // namespace

TEST(Sealpipe, ServesPrograms) {
  // The last command, `test -t 0`, makes the exit status: 1 on a socket, 0 on a terminal. The
  // log's "finished with code" thus tells which of them the program got.
  const std::string script =
      "-- sh -c 'read line; echo \"$line of $REMOTE_HOST, $SSL_CLIENT_DN, $SSL_CLIENT_I_DN, "
      "$LD_PRELOAD\"; test -t 0'";
  const Tunnel tunnel("-v 1 -A " + Certificate()("ca.pem") + " -l sh " + script);
  EXPECT_EQ(AskByTls(tunnel.port, "-cert " + Certificate()("client.pem")),
            "question of 127.0.0.1, /O=house/CN=client, /CN=authority, \n");
  EXPECT_TRUE(tunnel.Says("finished with code 1"));
  // -v 1 lets a client without a certificate in, and both of its names are then empty.
  EXPECT_EQ(AskByTls(tunnel.port), "question of 127.0.0.1, , , \n");

  const Tunnel terminal("-I " + OwnHost() + " -L sh " + script);
  // Only a part is compared, since a terminal may echo the question and change line ends.
  EXPECT_THAT(AskByTls(terminal.port), HasSubstr(", /usr/lib/libsealpipe.so"));
  EXPECT_TRUE(terminal.Says("finished with code 0"));
  EXPECT_TRUE(terminal.Says("Connection closed: "));

  const Tunnel missing("-l /no/program");
  // The program is looked for only when a client comes, so the tunnel starts all the same and the
  // client gets an end without a byte.
  EXPECT_EQ(AskByTls(missing.port), "");
  EXPECT_TRUE(missing.Says("/no/program: No such file or directory (2)"));
  EXPECT_TRUE(missing.Says("finished with code 1"));
}

TEST(Sealpipe, ConnectsToTlsServices) {
  const int port = NewPort();
  // With -rev the server sends each line back reversed: "abc" returns as "cba", 4 bytes each way
  // with the line end.
  const RunningProgram server("openssl s_server -rev -accept " + At(port) + " -cert " +
                              Certificate()("server.pem"));
  ASSERT_TRUE(server.Says("ACCEPT"));
  // Pipes have no address, so no rule is asked.
  const std::string inetd =
      house::Run("{ echo abc | " + Sealpipe("-c -r " + At(port)) + "; } 2>&1").output;
  EXPECT_THAT(inetd, HasSubstr("cba\n"));
  EXPECT_THAT(inetd, Not(HasSubstr("connected from")));
  EXPECT_THAT(inetd, HasSubstr("Connection closed: 4 bytes sent to SSL, 4 bytes sent to socket"));

  // The local side can be a program.
  const std::string program =
      Sealpipe("-c -r " + At(port) + " -l sh -- sh -c 'echo abc; read line; echo got $line >&2'");
  EXPECT_THAT(house::Run(program).output, HasSubstr("got cba\n"));

  const Tunnel tunnel("-c -r " + At(port));
  for (int i = 0; i < 2; ++i) {
    const int client = Dial(tunnel.port);
    Send(client, "daemon\n");
    EXPECT_EQ(ReceiveLine(client), "nomead\n");
    close(client);
  }
  EXPECT_TRUE(tunnel.Says("   1 session cache hits"));  // the second one resumed the first

  // A machine with several services must know which one is meant.
  const std::string named = "localhost:" + house::FreePort(SOCK_STREAM);
  // The target is a name here, not an address. -tlsextdebug makes the server print the extensions
  // of the client's greeting, where the name must appear.
  const RunningProgram services("openssl s_server -4 -rev -tlsextdebug -accept " + named +
                                " -cert " + Certificate()("server.pem"));
  ASSERT_TRUE(services.Says("ACCEPT"));
  house::Run("echo abc | " + Sealpipe("-c -r " + named));
  EXPECT_TRUE(services.Says("\"server name\""));
}

TEST(Sealpipe, PassesEndsOn) {
  // The program answers when it has everything; its own end comes back.
  const Tunnel server("-l wc -- wc -c"), client("-c -r " + At(server.port));
  const int socket = Dial(client.port);
  Send(socket, std::string(3'000'000, 'x'));
  shutdown(socket, SHUT_WR);
  EXPECT_EQ(ReceiveAll(socket), "3000000\n");
  close(socket);
  EXPECT_TRUE(server.Says("Connection closed: 8 bytes sent to SSL, 3000000 bytes sent to socket"));
  EXPECT_TRUE(client.Says("Connection closed: 3000000 bytes sent to SSL, 8 bytes sent to socket"));
}

TEST(Sealpipe, PassesResetsOn) {
  const int port = NewPort(), listener = Listen(port);
  const Tunnel server("-r " + At(port)), client("-c -r " + At(server.port));
  // In the first round the local client breaks off, in the second the service, so a reset has to
  // cross both tunnels in either direction. "half." goes first to show that the whole way is open;
  // its full stop is where ReceiveUntil stops.
  for (const bool client_breaks : {true, false}) {
    int broken = Dial(client.port), whole = accept(listener, nullptr, nullptr);
    if (!client_breaks) std::swap(broken, whole);
    Send(broken, "half.");
    EXPECT_EQ(ReceiveUntil(whole, '.'), "half.");
    Reset(broken);
    char byte;
    EXPECT_EQ(recv(whole, &byte, 1, 0), -1);  // 0 would say that this was all
    close(whole);
  }
  close(listener);
}

TEST(Sealpipe, TellsACutFromAnEnd) {
  const int port = NewPort(), listener = Listen(port);
  Tunnel server("-r " + At(port));
  const Tunnel client("-c -r " + At(server.port));
  const int local = Dial(client.port), service = accept(listener, nullptr, nullptr);
  Send(service, "half.");
  EXPECT_EQ(ReceiveUntil(local, '.'), "half.");
  // A killed process can't send the alert with which TLS ends a connection, so the client tunnel
  // sees the bytes stop without it. It has to give its local peer an error, since a plain end
  // would pass "half." off as complete.
  server.End(SIGKILL);  // its system closes the connection
  char byte;
  EXPECT_EQ(recv(local, &byte, 1, 0), -1);
  EXPECT_TRUE(client.Says("Connection cut: 0 bytes sent to SSL, 5 bytes sent to socket"));
  for (const int socket : {local, service, listener}) close(socket);
}

TEST(Sealpipe, ProgramsTalkToNobodyElse) {
  // Another process connects to the program's socket first.
  const Tunnel tunnel(
      "-l sh -- sh -c 'read line; echo $line'",
      "env LD_LIBRARY_PATH=\"$HOUSE_BUILD/lib\" LD_PRELOAD=libsystem-sealpipe-intruder.so "
      "ASAN_OPTIONS=verify_asan_link_order=0");
  EXPECT_EQ(AskByTls(tunnel.port), "question\n");
}

TEST(Sealpipe, ChoosesItsAddress) {
  const int port = NewPort(), listener = Listen(port);
  for (const std::string& option : {std::string("-T"), "-I " + OwnHost()}) {
    const Tunnel tunnel("-c -r " + At(port) + " " + option);
    const int client = Dial(tunnel.port);
    sockaddr_in peer;
    socklen_t size = sizeof peer;
    close(accept(listener, reinterpret_cast<sockaddr*>(&peer), &size));
    EXPECT_EQ(peer.sin_addr.s_addr, Address(0).sin_addr.s_addr) << option;
    close(client);
  }
  close(listener);
}

TEST(Sealpipe, VerifiesPeers) {
  const std::string own = "-A " + Certificate()("ca.pem") + " -S 0 -a ";
  const std::string installed = own + Certificate()("installed"), no_folder = own + "/none";
  // `client` names the certificate that openssl shows, or none when empty. The cases climb:
  // without -v and with 0 a foreign one passes, 1 refuses it but takes a client that shows none, 2
  // demands one, and 3 also demands that it lies in the folder given with -a. The case with /none
  // shows that for -v 2 the authority's file is enough.
  const struct {
    std::string options, client;
    bool accepted;
    const char* line;
  } cases[] = {
      {installed, "", true, "Diffie-Hellman initialized with 2048 bit key"},
      {"-C ECDHE-ECDSA-AES128-SHA", "", true, "Negotiated ciphers: ECDHE-ECDSA-AES128-SHA "},
      {installed, "foreign", true, "Negotiated"},  // without -v, nobody looks
      {"-v 0 " + installed, "foreign", true, "VERIFY IGNORE: depth=0, /O=house/CN=foreign"},
      {"-v 1 " + installed, "", true, "Negotiated"},
      {"-v 1 " + installed, "foreign", false, "VERIFY ERROR: depth=0, error=self-signed"},
      {"-v 2 " + installed, "", false, "SSL_accept: "},
      {"-v 2 " + no_folder, "client", true, "VERIFY OK: depth=0, /O=house/CN=client"},
      {"-v 3 " + installed, "client", false, "VERIFY ERROR ONLY MY: no cert for /O=house/CN=cl"},
  };
  for (const auto& [options, client, accepted, line] : cases) {
    SCOPED_TRACE(options + " for " + client);
    const Tunnel tunnel(options + " -l sh -- sh -c 'read line; echo $line'");
    const std::string shown = client.empty() ? "" : "-cert " + Certificate()(client + ".pem");
    EXPECT_EQ(AskByTls(tunnel.port, shown), accepted ? "question\n" : "");
    EXPECT_TRUE(tunnel.Says(line)) << tunnel.Output();
  }

  // Now -v 3 must accept the certificate it has just refused. The copy stays in the shared folder,
  // so the refusal has to be tried before this.
  std::filesystem::copy(Certificate()("client.crt"), Certificate()("installed/client.pem"),
                        std::filesystem::copy_options::overwrite_existing);
  // OpenSSL finds certificates in a folder by links named after their hash; without new links the
  // copy would go unnoticed.
  house::Run("openssl rehash '" + Certificate()("installed") + "'");
  const Tunnel tunnel("-v 3 " + installed + " -l sh -- sh -c 'read line; echo $line'");
  EXPECT_EQ(AskByTls(tunnel.port, "-cert " + Certificate()("client.pem")), "question\n");
}

/// Each step is a line that one side sends ("local: ...", "remote: ...") or that it gets
/// ("local< ...", "remote< ...").
TEST(Sealpipe, OpensProtocols) {
  const char* const tls = "Relying on OpenSSL RSA Blinding";  // the handshake begins
  // `end` is what the log must say after the last step: `tls` when the plain talk succeeded,
  // otherwise the reason for stopping. With -c the tunnel asks the remote side for TLS and passes
  // its greeting on unchanged; without it, the tunnel answers the local side and adds " +
  // sealpipe" to the greeting. The longest line has 4 + 1019 = 1023 characters, 1025 with its line
  // end.
  const struct {
    const char* options;
    std::vector<std::string> steps;
    const char* end;
  } cases[] = {
      {"-c -n smtp",
       {"remote: 220-one", "local< 220-one", "remote: 220-two", "local< 220-two",
        "remote: 220 three", "local< 220 three", "remote< EHLO localhost", "remote: 250-SIZE",
        "remote: 250 STARTTLS", "remote< STARTTLS", "remote: 220 go"},
       tls},
      {"-c -n smtp", {"remote: 220 x", "remote< EHLO localhost", "remote: 500 what"}, "RFC 1425"},
      {"-c -n smtp",
       {"remote: 220 x", "remote< EHLO localhost", "remote: 250 x", "remote< STARTTLS",
        "remote: 454"},
       "Remote server is not RFC 2487 compliant"},
      {"-n smtp",
       {"remote: 220-one", "local< 220-one + sealpipe", "remote: 220 two",
        "local< 220 two + sealpipe", "local: ehlo me", "local< 250-me Welcome",
        "local< 250 STARTTLS", "local: starttls", "local< 220 Go ahead"},
       tls},
      {"-n smtp", {"remote: 421 busy"}, "Unknown server welcome"},
      {"-n smtp", {"remote: 220 x", "local< 220 x + sealpipe", "local: HELO me"}, "client EHLO"},
      {"-n smtp",
       {"remote: 220 x", "local< 220 x + sealpipe", "local: EHLO me", "local: MAIL"},
       "STARTTLS expected"},
      {"-c -n pop3", {"remote: +OK hi", "local< +OK hi", "remote< STLS", "remote: +OK begin"}, tls},
      {"-c -n pop3", {"remote: -ERR"}, "Unknown server welcome"},
      {"-c -n pop3", {"remote: +OK hi", "remote< STLS", "remote: -ERR"}, "does not support TLS"},
      {"-n pop3",
       {"remote: +OK hi", "local< +OK hi + sealpipe", "local: capa",
        "local< -ERR Sealpipe does not support capabilities", "local: stls",
        "local< +OK Sealpipe starts TLS negotiation"},
       tls},
      {"-n pop3", {"remote: +OK hi", "local: USER me"}, "Client does not want TLS"},
      {"-c -n nntp",
       {"remote: 201 hi", "local< 201 hi", "remote< STARTTLS", "remote: 382 go"},
       tls},
      {"-c -n nntp", {"remote: 400 bye"}, "Unknown server welcome"},
      {"-n nntp", {}, "Protocol not supported in server mode"},
      {"-n smb", {}, "Protocol not supported"},
      {"-c -n gopher", {}, "Protocol gopher not supported in client mode"},
      // A line end is added to the longest line, too.
      {"-c -n pop3",
       {"remote: +OK " + std::string(1019, 'x'), "local< +OK " + std::string(1019, 'x')},
       "STLS"},
  };
  const int port = NewPort(), listener = Listen(port);
  for (const auto& [options, steps, end] : cases) {
    SCOPED_TRACE(options);
    InetdTunnel tunnel(std::string(options) + " -r " + At(port));
    // This returns only once the tunnel has connected, in the cases without steps too: it reaches
    // the remote side before it rejects a protocol.
    const int remote = accept(listener, nullptr, nullptr);
    for (const std::string& step : steps) {
      const int side = step[0] == 'l' ? tunnel.socket : remote;
      // The first ':' or '<' is the mark, whatever follows in the text. In "local< 220 x" it is at
      // 5, and the text begins at 7, after the space.
      const size_t mark = step.find_first_of(":<");
      const std::string line = step.substr(mark + 2) + "\r\n";
      if (step[mark] == ':') {
        Send(side, line);
      } else {
        // Waiting for the whole line keeps the two sides in order: the next step is sent only when
        // the tunnel has come this far.
        EXPECT_EQ(ReceiveLine(side), line);
      }
    }
    EXPECT_TRUE(tunnel.program.Says(end)) << tunnel.program.Output();
    close(remote);
  }
  close(listener);
}

TEST(Sealpipe, OpensProtocolsForOpenssl) {
  for (const std::string protocol : {"smtp", "pop3"}) {
    const std::string greeting = protocol == "smtp" ? "220 ready" : "+OK ready";
    const int port = NewPort(), listener = Listen(port);
    const Tunnel server("-n " + protocol + " -r " + At(port));
    const Tunnel client("-c -n " + protocol + " -r " + At(server.port));
    // It serves two connections, first openssl's and then the one through both tunnels. That its
    // first line is the question shows that none of the talk about TLS reached it.
    std::thread service([&] {
      for (int i = 0; i < 2; ++i) {
        const int socket = accept(listener, nullptr, nullptr);
        Send(socket, greeting + "\r\n");
        EXPECT_EQ(ReceiveLine(socket), "question\n");
        Send(socket, "answer\n");
        close(socket);
      }
    });
    EXPECT_EQ(AskByTls(server.port, "-starttls " + protocol), "answer\n");
    const int socket = Dial(client.port);
    // The addition appears once: the server tunnel makes it and the client tunnel passes the line
    // on as it is.
    EXPECT_EQ(ReceiveLine(socket), greeting + " + sealpipe\r\n");
    Send(socket, "question\n");
    EXPECT_EQ(ReceiveAll(socket), "answer\n");
    close(socket);
    // The thread uses the listener and other locals by reference, so it has to end before they go.
    service.join();
    close(listener);
  }
}

TEST(Sealpipe, LeavesClientsThatSpeakTlsAtOnceAlone) {
  // Nobody accepts on this listener. The system completes the connections itself while they fit
  // into its queue of 100, which is enough for the tunnels to go on.
  const int port = NewPort(), listener = Listen(port);
  // The three bytes are there before the tunnel starts, so it can't miss them. They are too few
  // for a handshake, which is why the tunnel is still in the middle of it when the signal comes.
  InetdTunnel tunnel("-n smtp -r " + At(port), "\x16\x03\x01");
  EXPECT_TRUE(tunnel.program.Says("RFC 2487 not detected"));
  EXPECT_TRUE(tunnel.program.Says("SSL state (accept)"));
  EXPECT_EQ(tunnel.program.End(SIGTERM), 3);
  EXPECT_TRUE(tunnel.program.Says("Received signal 15; terminating"));
  // The blocking mode belongs to the connection, not to the process, so a change would outlast the
  // tunnel and surprise others who hold the same connection.
  EXPECT_TRUE(tunnel.Blocks());

  // Most begin a moment after they have connected. On a busy machine some of these are too late.
  const Tunnel daemon("-n smtp -r " + At(port));
  for (int i = 1; i <= 10; ++i) {
    const int client = Dial(daemon.port);
    // The bytes must come after the tunnel has begun to wait for them, or this would only repeat
    // the case above.
    EXPECT_TRUE(house::WaitFor([&] { return daemon.Count("Negotiations for smtp") == i; }));
    Send(client, "\x16\x03\x01");
    // The shorter text counts both "RFC 2487 detected" and "RFC 2487 not detected", so the loop
    // goes on whichever way the race ends.
    EXPECT_TRUE(house::WaitFor([&] { return daemon.Count("RFC 2487 ") == i; }));
    close(client);
  }
  EXPECT_GT(daemon.Count("RFC 2487 not detected"), 0);
  close(listener);
}

TEST(Sealpipe, AsksForTheUser) {
  const int ident = Listen(113);
  if (ident < 0) GTEST_SKIP() << "port 113 can't be had";
  const int port = NewPort(), listener = Listen(port);
  const struct {
    std::string answer;
    const char* line;
  } cases[] = {{" : USERID : UNIX : me\r\n", "connected from"},
               {" : USERID : UNIX : you\r\n", "REFUSED by IDENT"},
               {" : ERROR : NO-USER\r\n", "Incorrect data from IDENT server"},
               {"", "Unexpected socket close"}};
  // The query names the client's port and then the tunnel's, as in "40001 , 20002". An answer has
  // to begin with the same pair, so it is returned for that.
  const auto expect_query = [](int server, int client, int port) {
    sockaddr_in own;
    socklen_t size = sizeof own;
    getsockname(client, reinterpret_cast<sockaddr*>(&own), &size);
    std::string ports = std::to_string(ntohs(own.sin_port)) + " , " + std::to_string(port);
    EXPECT_EQ(ReceiveLine(server), ports + "\r\n");
    return ports;
  };
  const std::string options = "-c -u me -r " + At(port);
  const Tunnel tunnel(options);
  for (const auto& [answer, line] : cases) {
    const int client = Dial(tunnel.port);
    const int server = accept(ident, nullptr, nullptr);
    const std::string ports = expect_query(server, client, tunnel.port);
    if (!answer.empty()) Send(server, ports + answer);
    close(server);
    EXPECT_TRUE(tunnel.Says(line)) << tunnel.Output();
    // The pointers are equal only for the first case, the accepted user. Only then does the tunnel
    // connect to the service; in the other cases this accept would wait forever.
    if (line == cases[0].line) close(accept(listener, nullptr, nullptr));
    close(client);
  }
  // All four must be over before the next line counts, or a connection made late would be missed.
  EXPECT_TRUE(house::WaitFor([&] { return tunnel.Count(" finished (") == 4; }));
  EXPECT_EQ(tunnel.Count("Remote FD"), 1);  // nobody else came further
  // The tunnel must find the same two ports when it inherits the connection instead of accepting
  // it.
  const InetdTunnel inetd(options);
  const int server = accept(ident, nullptr, nullptr);
  expect_query(server, inetd.socket, inetd.port);
  close(server);
  close(listener);
  close(ident);
}

TEST(Sealpipe, ObeysAccessRules) {
  if (!house::MayMount()) GTEST_SKIP() << "needs the right to mount";
  const house::ScratchFolder folder;
  // -N chooses the service name that the rules are matched with. The second rule names a network
  // from which no client of this test comes, so it must let them in.
  const std::string rules = folder.write("deny", "secret: ALL\nopen: 192.0.2.0/255.255.255.0\n");
  // Only this test program sees them.
  ASSERT_EQ(house::Run("mount --bind " + rules + " /etc/hosts.deny").status, 0);
  const Tunnel closed("-N secret -l cat"), open("-N open -l sh -- sh -c 'read line; echo $line'");
  EXPECT_EQ(ReceiveAll(Dial(closed.port)), "");
  EXPECT_TRUE(closed.Says("REFUSED by libwrap"));
  EXPECT_EQ(AskByTls(open.port), "question\n");
  house::Run("umount /etc/hosts.deny");
}

TEST(Sealpipe, RunsInTheBackground) {
  if (!house::IsRoot()) GTEST_SKIP() << "needs root";
  const house::ScratchFolder folder;
  // After -s the tunnel runs as nobody, who needs the right to write here in order to remove the
  // pid file at the end.
  house::Run("chmod 777 " + folder.path());
  const int port = NewPort();
  const std::string start = "sealpipe -W -p " + Certificate()("server.pem") + " -N x/y -D 7 -o " +
                            folder.path("log") + " -d " + At(port) + " -l sh ";
  // The slash at the end makes it a folder, in which the tunnel names the file after its service;
  // the slash in "x/y" becomes a dot there.
  const std::string files = "-P " + folder.path() + "/ ";
  EXPECT_EQ(house::Run(start + files + "-s nobody -- sh -c 'read line; id'").output, "");
  // The whole output of `id` is compared, so the group and the further groups must have changed
  // along with the user.
  EXPECT_EQ(AskByTls(port), house::Run("id nobody").output);

  // The port is taken, so this start fails. The process number is read afterwards to show that the
  // file is still there and names the first tunnel.
  EXPECT_EQ(house::Run(start + files).status, 1);  // a second one leaves the first one's file
  const std::string pid_file = folder.path("sealpipe.x.y.pid");
  const std::string pid = folder.read("sealpipe.x.y.pid");
  EXPECT_EQ(house::Run("stat -c %U " + pid_file).output, "nobody\n");
  EXPECT_EQ(house::Run("kill " + pid).status, 0);
  // The log is read only after this, since its last line is about the removal.
  EXPECT_TRUE(house::WaitFor([&] { return !std::filesystem::exists(pid_file); }));
  const std::string log = folder.read("log");
  EXPECT_THAT(log, HasSubstr("Created pid file " + pid_file + "\n"));
  EXPECT_THAT(log, HasSubstr(" clients allowed\n"));
  EXPECT_THAT(log, EndsWith("removing pid file " + pid_file + "\n"));
  EXPECT_THAT(log, HasSubstr("Received signal 15; terminating\n"));
}

TEST(Sealpipe, RefusesToStart) {
  // `own` ends with -d, so each use begins with an address. A later -P or -p replaces the one
  // given here.
  const std::string pem = Certificate()("server.pem"), own = "-p " + pem + " -P none -l cat -d ";
  const struct {
    std::string options, line;
    int status;
  } cases[] = {
      {"", "Either -r, -l (or -L) option must be used", 1},
      {"-x", "Illegal option: 'x'", 1},
      {"-r 1 -r 2", "Multiple -r not allowed", 1},
      {"-l a -L b", "Multiple -l or -L not allowed", 1},
      {"-d 1 -d 2", "Multiple -d not allowed", 1},
      {"-d 1 -r 2 -l a", "-d, -r and -l (or -L) options are not allowed together", 1},
      {"-v 4", "Bad verify level", 1},
      {"-S 4", "Bad -S value '4'", 1},
      {"-t 0", "Illegal session timeout: 0", 1},
      {"-D daemon.9", "Illegal debug argument: daemon.9", 1},
      {"-D radio.err", "Illegal debug argument: radio.err", 1},
      {"-O x:SO_DEBUG=1", "Illegal socket option: x:SO_DEBUG=1", 1},
      {"-O a:SO_NONE=1", "Illegal socket option: a:SO_NONE=1", 1},
      {"-O a:SO_DEBUG", "Illegal socket option: a:SO_DEBUG", 1},
      {"-O a:SO_BINDTODEVICE=abcdefghijklmnop", "Illegal socket option: ", 1},
      {"-r 65536", "Invalid port: 65536", 2},
      {"-r localhost:0", "Invalid port: 0", 2},
      {"-r no.such.host.invalid:1", "gethostbyname: ", 1},
      {"-l cat -p /no/pem", "/no/pem: No such file or directory (2)", 1},
      {"-l cat -p /etc/hosts", "Error reading certificate file: /etc/hosts", 1},
      {"-l cat -C no -p " + pem, "SSL_CTX_set_cipher_list: ", 1},
      {own + At(NewPort()) + " -P pid", "Argument to -P (pid) must be full path name", 1},
      {own + At(NewPort()) + " -P /no/folder/",
       "Argument to -P (/no/folder/) is not valid a directory name", 1},
      {own + At(NewPort()) + " -P /no/folder", "Cannot create pid file /no/folder", 1},
      {own + "192.0.2.1:1", "bind: ", 1},
      {own + At(NewPort()) + " -s nosuchuser", "Failed to get UID for user nosuchuser", 1},
      {own + At(NewPort()) + " -g nosuchgroup", "Failed to get GID for group nosuchgroup", 1},
  };
  for (const auto& [options, line, status] : cases) {
    const house::Outcome outcome = house::Run("sealpipe -W -f " + options + " </dev/null");
    // "]: " ends the prefix of a log line, so the message has to begin with this text.
    EXPECT_THAT(outcome.output, HasSubstr("]: " + line)) << options;
    EXPECT_EQ(outcome.status, status) << options;
  }

  // In the background, whoever starts it hears of it, too.
  const int port = NewPort(), listener = Listen(port);
  // Without -f the starting process has to pass on the message and the status. The last case has
  // two errors, a taken port and a missing file; that the file is named shows that certificates
  // are read before the port is bound.
  for (const auto& [options, line] :
       {std::pair{own + At(port), "bind: Address already in use (98)"},
        {own + At(NewPort()) + " -P /no/folder", "Cannot create pid file /no/folder"},
        {own + At(port) + " -p /no/pem", "/no/pem: No such file or directory (2)"}}) {
    const house::Outcome outcome = house::Run("sealpipe -W " + options);
    EXPECT_THAT(outcome.output, HasSubstr(std::string("sealpipe: ") + line + "\n")) << options;
    EXPECT_EQ(outcome.status, 1) << options;
  }
  close(listener);
}

TEST(Sealpipe, CommandLine) {
  const std::string defaults =
      house::Run("sealpipe -t 60 -D MAIL.Debug -O r:SO_LINGER=1 -O a:SO_RCVTIMEO=2:5 -V").output;
  // The columns are the accepting, local and remote sockets, then the system's own value.
  // SO_LINGER=1 shows as 1:0, so a missing second number counts as 0. SO_REUSEADDR is set for
  // accepting sockets without being asked for.
  for (const char* const line : {"\t-t timeout\t60 seconds\n", "\t-D level\t7\n",
                                 "\tSO_LINGER           --        --    1:0       0:0       \n",
                                 "\tSO_RCVTIMEO          2:5      --        --         0:0  \n",
                                 "\tSO_REUSEADDR             1    --        --             0\n"}) {
    EXPECT_THAT(defaults, HasSubstr(line));
  }
  const house::ScratchFolder folder;
  const std::string seed = folder.write("seed", "not random"),
                    command = "sealpipe -f -D 7 -l true -p " + Certificate()("server.pem") +
                              " -B 5 -R " + seed;
  // With -W the seed file is only read; without it, the next run replaces its content.
  EXPECT_THAT(house::Run(command + " -W </dev/null").output,
              HasSubstr("Snagged 5 random bytes from " + seed));
  EXPECT_EQ(folder.read("seed"), "not random");
  EXPECT_THAT(house::Run(command + " </dev/null").output, HasSubstr("new random bytes to " + seed));
  EXPECT_NE(folder.read("seed"), "not random");

  // From 16 files with 4 clients (TurnsSurplusClientsAway) to 64 with 28, a further client costs
  // two descriptors. At 1024 the number is 500, and more files don't raise it.
  for (const auto& [files, clients] : {std::pair{64, 28}, {1024, 500}, {10000, 500}}) {
    const Tunnel tunnel("-l cat", "prlimit --nofile=" + std::to_string(files));
    EXPECT_TRUE(tunnel.Says("-> " + std::to_string(clients) + " clients allowed"));
  }
}

TEST(Sealpipe, TurnsSurplusClientsAway) {
  // 16 descriptors leave room for four clients. These stay connected while the fifth is turned
  // away, since `cat` runs until its input ends.
  const Tunnel tunnel("-l cat", "prlimit --nofile=16");
  int clients[5];
  for (int& client : clients) client = Dial(tunnel.port);
  EXPECT_EQ(ReceiveAll(clients[4]), "");
  EXPECT_TRUE(tunnel.Says("Connection rejected: too many clients (>=4)"));
  for (const int client : clients) close(client);
}

/// What they send is damaged, endless or nothing.
TEST(Sealpipe, SurvivesStrangePeers) {
  const int port = NewPort(), listener = Listen(port);
  const Tunnel server("-n smtp -r " + At(port)), client("-c -n smtp -r " + At(port));
  std::pair<int, int> peers[60];
  // Values in braces are computed from left to right, so accept gets the connection that the Dial
  // before it caused. Odd numbers go to the server and even ones to the client, 30 each.
  for (int i = 0; i < 60; ++i)
    peers[i] = {Dial(i % 2 ? server.port : client.port), accept(listener, nullptr, nullptr)};
  // What comes earlier is taken for TLS.
  EXPECT_TRUE(house::WaitFor([&] { return server.Count("RFC 2487 detected") == 30; }));
  // The standard fixes what this generator yields, so a failure can be repeated with the same
  // bytes.
  std::mt19937 random(1);
  for (int i = 0; i < 60; ++i) {
    const auto [local, remote] = peers[i];
    for (const int peer : {remote, local, remote}) {
      constexpr const char* BEGINNINGS[] = {"220 ",  "220-",     "250 ",         "250-",
                                            "EHLO ", "STARTTLS", "\x16\x03\x01", ""};
      std::string text = BEGINNINGS[random() % 8];
      for (size_t length = random() % 3000; length > 0; --length)
        text += static_cast<char>(random());
      // About a quarter of the texts lack a line end, which leaves the tunnel waiting in the
      // middle of a line. Send gives up quietly if the tunnel has already closed the connection.
      Send(peer, text + (random() % 4 ? "\r\n" : ""));
    }
    // Either side may go first: the remote one for every third pair, the local one for the others.
    close(i % 3 ? local : remote);
    close(i % 3 ? remote : local);
  }
  close(listener);
  // Each daemon must have ended all of its 30 connections, so neither a crash of the daemon nor a
  // connection that hangs would pass.
  for (const Tunnel* tunnel : {&server, &client})
    EXPECT_TRUE(house::WaitFor([&] { return tunnel->Count(" finished (") == 30; }))
        << tunnel->Output();
}
