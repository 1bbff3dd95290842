/*
 * Runs Portrules as a separate process against a JACK server and watches the connections that
 * result. The fixture's clients provide the ports a:out_1, a:out_2, b:in_1 and b:in_2, and a
 * scratch folder serves as the home directory with the rule file in it. `Start` writes the rules
 * and gives the command line, `Become` waits until the server's connections are exactly the wanted
 * ones. The tests cover the rule syntax, clients that come and go, rule files that change under a
 * running program, and mistakes at the start.
 */
#include <gmock/gmock.h>

#include <filesystem>
#include <memory>
#include <set>

#include "support/command.h"
#include "support/running_program.h"
#include "tools/common/tests/test_client.h"

using house::WaitFor;
using testing::HasSubstr;

namespace {

using Connections = std::set<std::string>;  // "OUTPUT > INPUT"

class Portrules : public testing::Test {
 protected:
  // The list of outputs needs no check for null, because `a_` has outputs as long as the fixture
  // lives. Connections between clients of no interest here would be counted, too.
  Connections All() {
    Connections all;
    const char** const outputs = jack_get_ports(a_.client(), nullptr, nullptr, JackPortIsOutput);
    for (const char** output = outputs; *output; ++output) {
      const char** const inputs =
          jack_port_get_all_connections(a_.client(), jack_port_by_name(a_.client(), *output));
      for (const char** input = inputs; input && *input; ++input) {
        all.insert(std::string(*output) + " > " + *input);
      }
      free(inputs);
    }
    free(outputs);
    return all;
  }
  // Another process makes the connections, so this has to wait for them. The sets must be equal:
  // one connection too many fails like a missing one.
  bool Become(const Connections& wanted) {
    return WaitFor([&] { return All() == wanted; });
  }
  // Called without running the answer, this replaces the rules of a program that is running
  // already, as RuleFiles does.
  std::string Start(const std::string& rules) {
    scratch_.write(".portrules", rules);
    return "env HOME=" + scratch_.path() + " Portrules";
  }

  house::ScratchFolder scratch_;
  TestClient a_{"a", 0, 2}, b_{"b", 2, 0};
};

}  // namespace

TEST_F(Portrules, Rules) {
  // These names are full of characters that mean something in a pattern. `similar` has an "x"
  // where `likewise` has a ".", so it would be connected as well if the dot kept its meaning.
  TestClient odd("x.(1)[", 0, 1), likewise("to x.(1)[", 1, 0), similar("to xx(1)[", 1, 0),
      reverb("Reverb (3)", 2, 0);
  // Each `wanted` is the complete set. In the exclusive case a:out_2 first gets b:in_1 and then
  // loses it, because b:in_2 is the last input that matches.
  const struct {
    std::string rules;
    Connections wanted;
  } cases[] = {
      {"; two\n\n(connect \"a:out_(.*)\" \"b:in_\\1\")\n",
       {"a:out_1 > b:in_1", "a:out_2 > b:in_2"}},
      {"(connect \"(.*):out_1\" \"to \\1:in_1\")", {"x.(1)[:out_1 > to x.(1)[:in_1"}},
      {"(connect \"a:out_(.)\" \"Reverb \\(3\\):.*_\\1\")",
       {"a:out_1 > Reverb (3):in_1", "a:out_2 > Reverb (3):in_2"}},
      {"(connect \"a:out_(1)\" \"Reverb \\(3\\):in_2\")", {"a:out_1 > Reverb (3):in_2"}},
      // What stands for "\1" here is no pattern.
      {"(connect \"a(.*):out_1\" \"\\1*b:in_1\")\n(connect \"a:out_2\" \"b:in_2\")\n",
       {"a:out_2 > b:in_2"}},
      {"(connect \"a:out_1\" \"b:in_1\")\n(also-connect \"b:in_1\" \"b:in_2\")\n",
       {"a:out_1 > b:in_1", "a:out_1 > b:in_2"}},
      {"(also-connect \"a:out_1\" \"a:out_2\")\n(connect \"a:out_1\" \"b:in_1\")\n",
       {"a:out_1 > b:in_1", "a:out_2 > b:in_1"}},
      {"(connect \"a:out_2\" \"b:in_1\")\n(connect-exclusive \"a:.*\" \"b:in_.*\")\n",
       {"a:out_1 > b:in_2", "a:out_2 > b:in_2"}},
      {"(disconnect \"a:out_1\" \"b:in_1\")\nconnect everything\n(connect \"a:out_2\" "
       "\"b:in_1\")\n",
       {"a:out_2 > b:in_1"}},
  };
  for (const auto& [rules, wanted] : cases) {
    house::RunningProgram program(Start(rules));
    EXPECT_TRUE(Become(wanted)) << testing::PrintToString(All()) << program.Output();
    EXPECT_EQ(program.End(SIGTERM), 0);
    // Connections outlast the program that made them, so they are taken away before the next case.
    for (const std::string& connection : All()) {
      // In "a:out_1 > b:in_1" the separator is found at 7, and the input's name begins 3
      // characters later, at 10.
      const size_t middle = connection.find(" > ");
      jack_disconnect(a_.client(), connection.substr(0, middle).c_str(),
                      connection.substr(middle + 3).c_str());
    }
  }
}

TEST_F(Portrules, ClientsComeAndGo) {
  house::RunningProgram program(
      Start("(connect \"a:out_1\" \"guest:in_1\")\n(connect-exclusive \"a:out_2\" \"b:in_1\")\n"));
  const Connections lonely = {"a:out_2 > b:in_1"};
  const Connections together = {"a:out_1 > guest:in_1", "a:out_2 > b:in_1"};
  // The guest leaves at the end of each round and its connection goes with it, so the next round
  // begins lonely again.
  for (int i = 0; i < 3; ++i) {
    ASSERT_TRUE(Become(lonely)) << testing::PrintToString(All()) << program.Output();
    const TestClient guest("guest", 1, 0);
    ASSERT_TRUE(Become(together)) << program.Output();
    // No port changes here. The program has to notice that the graph differs from the one it left.
    jack_disconnect(a_.client(), "a:out_1", "guest:in_1");
    ASSERT_TRUE(Become(together)) << program.Output();
  }
  {  // It registers its port long before it plays.
    const Client guest = client_open_plain("guest");
    ports_register(guest, 1, JackPortIsInput);
    // JACK refuses to connect a client that isn't active. The pair is then kept, and the
    // activation wakes the program, which tries it again without a new pass.
    ASSERT_TRUE(program.Says("jack_connect() failed: 'a:out_1' -> 'guest:in_1'\n"));
    client_activate(guest);
    EXPECT_TRUE(Become(together)) << program.Output();
  }
  ASSERT_TRUE(Become(lonely)) << testing::PrintToString(All()) << program.Output();
  // What it does itself gives it no reason to begin again.
  EXPECT_TRUE(WaitFor([&] {
    // A pass prints this for a file that hasn't changed, so a count that stands still for half a
    // second means that no more passes follow.
    const int passes = program.Count("Rule file not modified");
    usleep(500'000);
    return program.Count("Rule file not modified") == passes;
  }));
  // Who comes and goes interrupts nobody else's sound.
  EXPECT_EQ(program.Count("Connect-exclusive"), 1);
}

TEST_F(Portrules, RuleFiles) {
  house::RunningProgram program(Start("(connect \"a:out_1\" \"b:in_1\")\n"));
  ASSERT_TRUE(Become({"a:out_1 > b:in_1"})) << testing::PrintToString(All()) << program.Output();
  // The running program doesn't watch the file. It takes a new port, the guest's, to make it look.
  Start(
      "(connect \"a(\" \"b\")\n(connect \"a:out_1\" \"b(\")\n(connect \"a\")\n"
      "(connect \"a:out_1\" \"b:in_2\")\n");
  {
    const TestClient guest("guest", 1, 0);
    // The faulty lines cost only themselves. The connection to b:in_1 stays although no rule asks
    // for it any longer, since a plain connect takes nothing away.
    EXPECT_TRUE(Become({"a:out_1 > b:in_1", "a:out_1 > b:in_2"})) << program.Output();
  }
  EXPECT_THAT(program.Output(), HasSubstr("Rule lost, scan failed: '(connect \"a\")'.\n"));
  // The number is the flags: 1 is REG_EXTENDED for output patterns, and 9 has REG_NOSUB added for
  // input patterns.
  EXPECT_THAT(program.Output(), HasSubstr("regcomp() failed on `^a($' with `1': "));
  EXPECT_THAT(program.Output(), HasSubstr("regcomp() failed on `^b($' with `9': "));
  // An older file takes its place, just when the program has noticed a port and waits for more.
  const TestClient early("early", 1, 0);
  const std::string rules = scratch_.path(".portrules");
  const std::string older = scratch_.write("older", "(connect \"a:out_2\" \"b:in_2\")\n");
  std::filesystem::last_write_time(older,
                                   std::filesystem::last_write_time(rules) - std::chrono::hours(1));
  // The name now leads to another file with an earlier time. The program sees it because it asks
  // whether the version differs, not whether it is newer.
  std::filesystem::rename(older, rules);
  {
    const TestClient guest("guest", 1, 0);
    EXPECT_TRUE(Become({"a:out_1 > b:in_1", "a:out_1 > b:in_2", "a:out_2 > b:in_2"}))
        << program.Output();
  }

  std::string many;
  // That is one more than the 512 rules that are kept. Without a connect rule among them, the
  // expansion adds none.
  for (int i = 0; i < 513; ++i) many += "(also-connect \"x\" \"x\")\n";
  house::RunningProgram full(Start(many));
  EXPECT_TRUE(full.Says("Rule lost, too many rules: '(also-connect \"x\" \"x\")'.\n"));
}

TEST_F(Portrules, Mistakes) {
  const auto usage = house::Run("Portrules x");
  EXPECT_EQ(usage.output, "Usage: Portrules\n");
  EXPECT_EQ(usage.status, 1);
  // The same pattern that RuleFiles gets away with ends the program when it is there from the
  // start.
  const auto pattern = house::Run(Start("(connect \"a(\" \"b\")\n"));
  EXPECT_THAT(pattern.output, HasSubstr("regcomp() failed on `^a($' with `1': "));
  EXPECT_EQ(pattern.status, 1);
}
