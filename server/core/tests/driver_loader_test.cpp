/*
 * Feeds command lines to the driver option parser and compares the results as plain text, then
 * looks up and loads drivers by name. The fixture describes a made-up driver "card" with five
 * options of different types. Parse builds an argv, calls the parser, writes the resulting list
 * out as text and frees it, so a test needs only strings. Where help and error output matters, the
 * tests capture the standard streams around the calls.
 */
#include "core/driver_loader.h"

#include <gmock/gmock.h>

#include <iterator>
#include <random>
#include <string>
#include <vector>

namespace {

using testing::HasSubstr;

// The option's letter is the first one of its name, so names within one driver have to begin with
// different letters. The descriptions are made from the name too, which lets a test predict the
// help text.
jack_driver_option_desc_t Option(const char* name, jack_driver_option_type_t type,
                                 jack_driver_option_value_t value) {
  jack_driver_option_desc_t option = {};
  option.character = name[0];
  option.type = type;
  option.value = value;
  snprintf(option.name, sizeof option.name, "%s", name);
  snprintf(option.short_desc, sizeof option.short_desc, "about %s", name);
  snprintf(option.long_desc, sizeof option.long_desc, "all about %s", name);
  return option;
}

class DriverParamsTest : public testing::Test {
 protected:
  /// The options that were found, such as "p=512 o=false", or what went wrong.
  std::string Parse(std::vector<std::string> arguments) {
    arguments.insert(arguments.begin(), "card");
    std::vector<char*> argv;
    // argv points into the strings themselves, so `arguments` must not grow or change after this
    // loop.
    for (std::string& argument : arguments) {
      argv.push_back(argument.data());
    }
    const int argc = static_cast<int>(argv.size());
    argv.push_back(nullptr);
    JSList* list = nullptr;
    const DriverParams result = jack_parse_driver_params(&desc_, argc, argv.data(), &list);
    // Text from list nodes would follow this word, so expecting exactly "bad" for "-p 512 -x" also
    // proves that the 512 read before the error is not handed back.
    std::string text = result == DRIVER_PARAMS_HELP  ? "help"
                       : result == DRIVER_PARAMS_BAD ? "bad"
                                                     : "";
    for (const JSList* node = list; node; node = node->next) {
      const auto* option = static_cast<jack_driver_option_t*>(node->data);
      text += text.empty() ? "" : " ";
      text += option->character;
      text += '=';
      text += Value(*option);
    }
    jack_free_driver_params(list);
    return text;
  }

 private:
  // The union member is chosen by the option's letter, so this has to agree with the types in
  // params_. Letters without a case, here only 'o', are read as booleans.
  static std::string Value(const jack_driver_option_t& option) {
    switch (option.character) {
      case 'p':
        return std::to_string(option.value.ui);
      case 'g':
        return std::to_string(option.value.i);
      case 'c':
        return {option.value.c};
      case 'd':
        return option.value.str;
      default:
        return option.value.i ? "true" : "false";
    }
  }

  jack_driver_option_desc_t params_[5] = {Option("period", JackDriverParamUInt, {.ui = 1024}),
                                          Option("gain", JackDriverParamInt, {.i = -3}),
                                          Option("clock", JackDriverParamChar, {.c = 'i'}),
                                          Option("device", JackDriverParamString, {.str = "hw:0"}),
                                          Option("on", JackDriverParamBool, {.i = 0})};
  jack_driver_desc_t desc_ = {.name = "card", .file = "", .nparams = 5, .params = params_};
};

TEST_F(DriverParamsTest, ReadsValues) {
  const struct {
    std::vector<std::string> arguments;
    const char* options;
  } cases[] = {
      {{}, ""},
      {{"-p", "512", "-d", "hw:1"}, "p=512 d=hw:1"},
      {{"-p512", "--device=hw:2", "--gain=-7"}, "p=512 d=hw:2 g=-7"},
      {{"-p", "-o"}, "p=1024 o=true"},  // the default, for want of a value
      {{"-g", "-d", "-c"}, "g=-3 d=hw:0 c=i"},
      {{"-o", "off", "-o", "yes", "-o", "(null)"}, "o=false o=true o=false"},
      {{"-c", "external", "-p", "nonsense", "-g", "99999999999"}, "c=e p=0 g=0"},
      {{"-d", std::string(100, 'x')}, nullptr},
      {{"-p", "512", "-x"}, "bad"},
      {{"-h"}, "help"},
      {{"--help", "device"}, "help"},
  };
  // Of the 100 characters given, 63 are kept. The table marks this case with nullptr because the
  // expected text is built here.
  const std::string cut = "d=" + std::string(63, 'x');
  optind = 7;  // a program that reads its own options meanwhile
  for (const auto& [arguments, options] : cases) {
    EXPECT_EQ(Parse(arguments), options ? options : cut);
  }
  // The parser has to start at its first word although optind says 7, and must leave the 7 behind.
  EXPECT_EQ(optind, 7);
}

TEST_F(DriverParamsTest, SurvivesAnyWords) {
  const char* const pieces[] = {"-",  "-p", "--", "--p",  "=",  "device",
                                "on", "h",  "-9", "\xff", "%n", ""};
  std::mt19937 random(1);
  testing::internal::CaptureStderr();
  testing::internal::CaptureStdout();
  for (int i = 0; i < 5000; i++) {
    // Up to five words of up to three pieces each, so empty words and joined ones such as
    // "--device" can occur. The fixed seed gives the same words in every run.
    std::vector<std::string> words(random() % 6);
    for (std::string& word : words) {
      for (unsigned k = random() % 4; k > 0; k--) {
        word += pieces[random() % std::size(pieces)];
      }
    }
    Parse(words);
  }
  // Nothing is compared, as returning from each call is enough. Both captures still have to be
  // ended, since GoogleTest allows one per stream at a time.
  testing::internal::GetCapturedStderr();
  testing::internal::GetCapturedStdout();
}

TEST_F(DriverParamsTest, ExplainsOptions) {
  testing::internal::CaptureStdout();
  testing::internal::CaptureStderr();
  Parse({"-h", "device"});
  Parse({"-h", "nothing"});
  // The whole of stderr is compared, so asking about the known option must write nothing there.
  EXPECT_EQ(testing::internal::GetCapturedStderr(),
            "tessaly: unknown option 'nothing' for driver 'card'\n");
  const std::string out = testing::internal::GetCapturedStdout();
  EXPECT_THAT(out, HasSubstr("Usage information for the 'device' parameter for driver 'card':\n"
                             "all about device\n"));
  EXPECT_THAT(out, HasSubstr("\t-g, --gain \tabout gain (default: -3)\n"));
  EXPECT_THAT(out, HasSubstr("\t-o, --on \tabout on (default: false)\n"));
}

TEST(DriverLoader, FindsTheDriversOfThisBuild) {
  static JSList* const drivers = jack_drivers_load(nullptr);
  for (const char* name : {"timer", "portaudio"}) {
    const jack_driver_desc_t* desc = jack_find_driver_descriptor(drivers, name);
    ASSERT_NE(desc, nullptr) << name;
    jack_driver_info_t* info = jack_load_driver(desc);
    ASSERT_NE(info, nullptr) << name;
    DriverFileCloser()(info);
  }
  // A mere beginning of "timer" must not match.
  EXPECT_EQ(jack_find_driver_descriptor(drivers, "time"), nullptr);
  // A name that is taken already.
  EXPECT_EQ(jack_drivers_get_descriptor(drivers, "jack_timer.so"), nullptr);
  EXPECT_EQ(jack_drivers_get_descriptor(drivers, "jack_missing.so"), nullptr);
}

}  // namespace
