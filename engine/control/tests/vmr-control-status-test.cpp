/*
 * Tests the texts of the status, register and map commands, word for word where the chainsetup
 * alone decides them and in part where they depend on what else is registered. One test builds a
 * chainsetup through commands and compares its reports, the other asks for the lists of object
 * types. Results come from run(), so each starts with its type and a space, such as "s ".
 */
#include "control/tests/interpreter-fixture.h"

using testing::HasSubstr;
using testing::MatchesRegex;
using testing::StartsWith;

namespace {
class ControlStatusTest : public INTERPRETER_TEST {};
}  // namespace

TEST_F(ControlStatusTest, DescribesTheSelectedChainsetup) {
  wav("in.wav", 44100);
  // Commands act on the chain added last: "c-mute" mutes "a", "c-bypass" bypasses "b". The second
  // output takes chain "a" over from the first, which is why the first is reported with no chains.
  set_up({"cs-add empty", "cs-add live", "c-add a", "ai-add in.wav", "ao-add null", "ao-add null",
          "-ea:50", "-eac:200,2", "-kos:1,0,100,0.5,0", "c-mute", "c-add b", "c-bypass"});
  // Nothing is open yet, so the input's format and length are unknown and its position reads
  // 0.000/0.000 although the file holds a second of sound.
  EXPECT_EQ(run("fs"),
            "s ### Audio input/output status (chainsetup 'live') ###\n"
            "Input (1): \"in.wav,\" - [DB => RIFF wave file] [selected]\n"
            " -> connected to chains \"a\": position (0.000/0.000) seconds.\n"
            " -> closed, audio format not available until object is opened.\n"
            "Output (1): \"null\" - [DB => Null audio object]\n"
            " -> connected to chains \"\": position (0.000/0.000) seconds.\n"
            " -> closed, s16_le/2ch/44100Hz, buffer 1024.\n"
            "Output (2): \"null\" - [DB => Null audio object] [selected]\n"
            " -> connected to chains \"a\": position (0.000/0.000) seconds.\n"
            " -> closed, s16_le/2ch/44100Hz, buffer 1024.");
  EXPECT_EQ(run("cs"),
            "s ### Chain status (chainsetup 'live') ###\n"
            "Chain \"a\" [muted] \"Amplify\" -> \"Channel amplify\"\n"
            "Chain \"b\" [selected] ");
  EXPECT_EQ(run("es"),
            "s ### Chain operator status (chainsetup 'live') ###\n"
            "Chain \"a\":\n"
            "\t1. Amplify: [1] amp-% 50.000\n"
            "\t2. Channel amplify: [1] amp-% 200.000, [2] channel 2.000\n"
            "Chain \"b\":\n");
  EXPECT_THAT(run("ctrl-status"), StartsWith("s ### Controller status (chainsetup 'live') ###\n"
                                             "Chain \"a\":\n"
                                             "\t1. Sine oscillator: \n"
                                             "\t\t[1] param-id 1.000, \n"));
  EXPECT_THAT(run("ctrl-status"), HasSubstr("\n\t -- Status info: Source \"Sine oscillator\""));

  // Removes the selected second output and gives the remaining input and output to both chains, so
  // that the chainsetup is valid and can be connected.
  set_up({"ao-remove", "c-select-all", "ai-attach", "ao-iselect 1", "ao-attach", "cs-connect"});
  // The pattern must match the whole text. The options are left open, as they hold settings this
  // test isn't about.
  EXPECT_THAT(run("st"),
              MatchesRegex("s ### Chainsetup status ###\n"
                           "Chainsetup \\(1\\) \"empty\" \n"
                           " -> Objects: 0 inputs, 0 outputs, 0 chains\n"
                           " -> State:   not valid \\(cannot be connected\\)\n"
                           " -> Options: [^\n]*\n"
                           "Chainsetup \\(2\\) \"live\" \\[selected\\] \\[connected\\] \n"
                           " -> Objects: 1 inputs, 1 outputs, 2 chains\n"
                           " -> State:   valid \\(can be connected\\)\n"
                           " -> Options: [^\n]*"));
}

TEST_F(ControlStatusTest, ListsWhatCanBeAskedFor) {
  const auto logged = [&](const std::string& line) {
    // Empties the log first, so that what is returned comes from this command alone.
    log.take();
    run(line);
    return log.take();
  };
  // The log gets just the heading; the list itself is left as the command's value, which the next
  // line checks.
  EXPECT_EQ(logged("cop-register"), "Registered chain operators:\n\n");
  EXPECT_THAT(run("cop-register"), HasSubstr(". Channel amplify, -eac:amp-%,channel\n"));
  EXPECT_THAT(
      run("ctrl-register"),
      HasSubstr(". Sine oscillator, -kos:param-id,range-low,range-high,freq,phase-offset\n"));
  EXPECT_THAT(run("preset-register"), HasSubstr(". telephone, -pn:telephone\n"));
  const std::string objects = run("aio-register");
  EXPECT_THAT(objects, StartsWith("s 1. RIFF wave file, regex: wav$, params: filename,"));
  // The reply holds two lists, and the second counts from 1 again after an empty line.
  EXPECT_THAT(objects, HasSubstr("\n\n1. "));

  // A line holds the keyword, two names, the number of parameters and then their names, as in 2
  // for -eac. A preset without parameters ends after its 0.
  EXPECT_THAT(run("map-cop-list"),
              HasSubstr("\neac,Channel amplify,Channel amplify,2,amp-%,amp-%,"));
  EXPECT_THAT(run("map-ctrl-list"), HasSubstr("\nkos,Sine oscillator,Sine oscillator,5,param-id,"));
  EXPECT_THAT(run("map-preset-list"), HasSubstr("\ntelephone,telephone,Telephone,0\n"));
}
