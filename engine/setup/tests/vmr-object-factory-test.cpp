/*
 * Checks how text becomes objects and objects become text again. The first test uses a bare map
 * with counting dummies to settle the rules of lookup, order and ownership; the others go through
 * the factory functions and the maps behind them. Keywords, file names and option strings go in,
 * and the tests compare the type, label or written option of what comes out, often by feeding the
 * result back in. Tests of plug-ins, presets and defaults first write settings into the temporary
 * directory of the fixture, which must happen before the first lookup that reads them.
 */
#include "setup/vmr-object-factory.h"

#include <sys/stat.h>

#include <set>
#include <typeinfo>

#include "audioio/audioio-loop.h"
#include "audioio/audioio.h"
#include "audioio/midiio.h"
#include "base/hxu_utils.h"
#include "base/vmr-logger.h"
#include "operators/generic-controller.h"
#include "setup/preset.h"
#include "setup/tests/setup-fixture.h"
#include "setup/vmr-object-map.h"
#include "setup/vmr-preset-map.h"
#include "setup/vmr-static-object-maps.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing::UnorderedElementsAre;

namespace VMR = VMR_OBJECT_FACTORY;

namespace {

// A dummy that counts how many of its kind are alive, to show what a map owns and when it lets go.
struct THING : VMR_OBJECT {
  explicit THING(std::string name) : name_(std::move(name)) { ++count; }
  ~THING() override { --count; }
  std::string name() const override { return name_; }
  std::string name_;
  static inline int count = 0;
};

class FactoryTest : public SETUP_TEST {
 protected:
  /// The user's own settings.
  void set(const std::string& settings) const {
    // Settings are looked for in this subdirectory, and writing the file needs it to exist.
    std::filesystem::create_directory(directory.path(".volmira"));
    (void)directory.write(".volmira/volmirarc", settings);
  }
};

}  // namespace

TEST(ObjectMap, FindsByExpressionInTheOrderOfTheKeywords) {
  {
    VMR_OBJECT_MAP map;
    EXPECT_EQ(map.object_expr("x"), nullptr);
    map.register_object("wav", "wav$", std::make_unique<THING>("wave"));
    // An alias is a second keyword for the same object, so it adds nothing to THING::count.
    map.register_alias("riff", "riff$", map.object("wav"));
    map.register_object("a-wav", "^.*wav$", std::make_unique<THING>("first"));
    // An expression that can't be compiled must only fail to match, and not disturb the lookups
    // that follow.
    map.register_object("bad", "(", std::make_unique<THING>("bad"));
    // Both "a-wav" and "wav" match, ignoring case. The first in the order of keywords wins,
    // although it was registered later.
    EXPECT_EQ(map.object_expr(".WAV")->name(), "first");
    EXPECT_EQ(map.object("wav")->name(), "wave");
    EXPECT_EQ(map.object("WAV"), nullptr);
    // With two keywords for one object, the first in order is the one that is written.
    EXPECT_EQ(map.object_identifier(map.object("wav")), "riff");

    // Registering a keyword again replaces both object and expression, yet the list of names keeps
    // both entries in the order of registration.
    map.register_object("a-wav", "none", std::make_unique<THING>("second"));
    EXPECT_EQ(map.object("a-wav")->name(), "second");
    EXPECT_THAT(map.registered_objects(), ElementsAre("wav", "riff", "a-wav", "bad", "a-wav"));
    map.unregister_object("a-wav");
    EXPECT_FALSE(map.has_keyword("a-wav"));
    EXPECT_EQ(map.object_expr("take.wav")->name(), "wave");
    // Wave, first, bad and second are all still there: neither replacing nor unregistering
    // destroys an object, so pointers handed out before stay valid until the map goes.
    EXPECT_EQ(THING::count, 4);
  }
  EXPECT_EQ(THING::count, 0);
}

TEST_F(FactoryTest, OperatorsAndControllersAreWrittenAsTheyAreRead) {
  // By name, so no two may share one.
  for (auto* map : {&VMR::chain_operator_map(), &VMR::controller_map()})
    for (const std::string& keyword : map->registered_objects())
      EXPECT_EQ(map->object_identifier(map->object(keyword)), keyword);
  // The numbers have to be adapted when an operator or controller is added or removed.
  EXPECT_EQ(VMR::chain_operator_map().registered_objects().size(), 40);
  EXPECT_EQ(VMR::controller_map().registered_objects().size(), 8);

  // Values are written with two decimals, or with more where two would lose the value, as for
  // 0.001. 1e12 comes back as 999999995904, the nearest number that a float can hold.
  const struct {
    const char* option;
    const char* written;
  } cases[] = {
      {"-efl:300", "-efl:300.00"},
      {"-ea:0.001", "-ea:0.001"},
      {"-eac:1e12,2", "-eac:999999995904.00,2.00"},
      {"-enm:50", "-enm:50.00,0.00,0.00,0.00,0.00"},  // what isn't given is 0
      {"-evp", "-evp"},
  };
  for (const auto& each : cases) {
    const auto chainop = VMR::create_chain_operator(each.option);
    ASSERT_TRUE(chainop) << each.option;
    EXPECT_EQ(VMR::chain_operator_to_option(chainop.get()), each.written);
  }
  const auto controller = VMR::create_controller("-kos:1,0,100,0.5,0");
  EXPECT_EQ(VMR::controller_to_option(controller.get()), "-kos:1.00,0.00,100.00,0.50,0.00");

  // A keyword must match completely and in its own case, and each function takes only its own
  // kind.
  EXPECT_FALSE(VMR::create_chain_operator("-e:1"));
  EXPECT_FALSE(VMR::create_chain_operator("-EA:1"));
  EXPECT_FALSE(VMR::create_controller("-k:1"));
  EXPECT_FALSE(VMR::create_ladspa_plugin("-ea:1"));
}

TEST_F(FactoryTest, NamesTellTheKindOfAudioObject) {
  // Some names are traps: "/v1.2/take" has its dot in a directory, "drumloop.xyz" merely contains
  // a keyword, and "a.aifc" isn't recognised unless "sndfile" is named before it.
  const struct {
    const char* argument;
    const char* keyword;
  } cases[] = {
      {"take1.WAV", "wav"},
      {"-i:a.mp2", "mp3"},
      {"a.m4a", "aac"},
      {"a.aiff", "sndfile"},
      {"a.mat5", "sndfile"},
      {"audiofile,a.wav", "audiofile"},
      {"-", "raw"},
      {"stdout", "raw"},
      {"a.midi", "mid"},
      {"a.s3m", "mikmod"},
      {"-o:/dev/dsp3", "/dev/dsp"},
      {"/dev/sound/dsp1", "/dev/dsp"},
      {"jack_generic,a", "jack"},
      {"alsaplugin_09,0", "alsahw_09"},
      {"alsa,default", "alsa_09"},
      {"resample-hq,auto,a.wav", "resample"},
      {"a.aifc", nullptr},
      {"/v1.2/take", nullptr},
      {"drumloop.xyz", nullptr},
  };
  for (const auto& each : cases) {
    const auto object = VMR::create_audio_object(each.argument);
    // One comparison covers both outcomes: an object where a keyword is listed, and none where it
    // is null.
    ASSERT_EQ(object != nullptr, each.keyword != nullptr) << each.argument;
    if (!object) continue;
    const VMR_OBJECT* expected = VMR::audio_io_rt_map().object(each.keyword);
    if (!expected) expected = VMR::audio_io_nonrt_map().object(each.keyword);
    // What is created is a new object, not the one in the map, so types are compared instead of
    // pointers.
    EXPECT_EQ(typeid(*object), typeid(*expected)) << each.argument;
  }
  // A proxy takes all that its child takes.
  EXPECT_EQ(VMR::create_audio_object("reverse,resample,auto,sndfile,a.aifc")->file_name(),
            "a.aifc");
  EXPECT_EQ(VMR::audio_io_rt_map().registered_objects().size(), 9);
  EXPECT_EQ(VMR::audio_io_nonrt_map().registered_objects().size(), 24);
  EXPECT_TRUE(VMR::create_midi_device("alsaseq"));
  EXPECT_FALSE(VMR::create_midi_device("seq"));
}

TEST_F(FactoryTest, OddFileNamesSurviveAFile) {
  const auto object = VMR::create_audio_object("a.wav");
  for (const char* name : {"two words.wav", "a,b.wav", "a:b.wav", "\"a\".wav", "a\\b.wav"}) {
    object->set_label(name);
    // The option has to survive two layers: the splitting of a line into words at blanks and
    // quotes, then that of an argument at commas. A missing escape gives more than one word or
    // another label.
    const auto words = hxu_split_words_quoted(VMR::audio_object_to_option(object.get()));
    ASSERT_EQ(words.size(), 1) << name;
    const auto copy = VMR::create_audio_object(words[0]);
    ASSERT_TRUE(copy) << words[0];
    EXPECT_EQ(copy->label(), name) << words[0];
  }
}

TEST_F(FactoryTest, LoopDevicesAreSharedByTheirNumber) {
  std::map<int, std::unique_ptr<LOOP_DEVICE>> loops;
  // The map owns the devices, so the pointers are good only as long as it is.
  LOOP_DEVICE* first = VMR::create_loop_device("-o:loop,1", AUDIO_IO::io_write, loops);
  EXPECT_EQ(VMR::create_loop_device("-o:loop,1", AUDIO_IO::io_write, loops), first);
  EXPECT_EQ(VMR::create_loop_device("-i:loop,1", AUDIO_IO::io_read, loops), first);
  // Asking again creates nothing but registers one more user, two writers and one reader here.
  EXPECT_EQ(first->registered_outputs(), 2);
  EXPECT_EQ(first->registered_inputs(), 1);
  EXPECT_EQ(VMR::create_loop_device("-i:drumloop.xyz", AUDIO_IO::io_read, loops), nullptr);
  EXPECT_EQ(loops.size(), 1);
}

TEST_F(FactoryTest, FindsPluginsAmongOtherFiles) {
  const std::string plugins = directory.path("plugins");
  std::filesystem::create_directory(plugins);
  std::filesystem::create_symlink("/usr/lib/ladspa/amp.so", plugins + "/amp.so");
  // A real plug-in under a hidden name: its ID would appear below if the search didn't skip such
  // files.
  std::filesystem::create_symlink("/usr/lib/ladspa/delay.so", plugins + "/.hidden.so");
  std::filesystem::create_symlink("/nowhere", plugins + "/broken.so");
  // Opening a pipe that nobody writes to would block, so the search has to pass over it.
  ASSERT_EQ(mkfifo((plugins + "/pipe").c_str(), 0600), 0);
  (void)directory.write("plugins/readme.txt", "text");
  (void)directory.write("plugins/no-plugin.so", "");
  set("ladspa-plugin-directory = /nowhere:" + plugins);
  // The colons at both ends make empty entries, and the same directory is in the settings too, so
  // it must not be counted twice.
  setenv("LADSPA_PATH", (":" + plugins + ":").c_str(), 1);

  VMR_OBJECT_MAP ids;
  register_ladspa_plugin_id_objects(ids);
  // The one usable library holds two plug-ins, and each is registered under its number.
  EXPECT_THAT(ids.registered_objects(), UnorderedElementsAre("1048", "1049"));
  EXPECT_EQ(VMR::ladspa_plugin_map().registered_objects().size(), 2);

  const auto plugin = VMR::create_ladspa_plugin("-el:amp_mono,0.25");
  ASSERT_TRUE(plugin);
  // Whether chosen by name or by number, a plug-in is written by its number.
  EXPECT_EQ(VMR::chain_operator_to_option(plugin.get()), "-eli:1048,0.25");
  EXPECT_TRUE(VMR::create_ladspa_plugin("-eli:1049,1"));

  TEST_LOGGER& log = TEST_LOGGER::install(VMR_LOGGER::INFO);
  EXPECT_FALSE(VMR::create_ladspa_plugin("-eli:1,1"));
  EXPECT_THAT(log.text, HasSubstr("ERROR: Unable to find LADSPA plugin \"1\""));
  VMR_LOGGER::detach_logger();
}

TEST_F(FactoryTest, PresetsAreBuiltWhenTheyAreLookedUp) {
  std::filesystem::create_directory(directory.path(".volmira"));
  (void)directory.write(".volmira/effect_presets", "quiet = -ea:50\nlost =\n");
  VMR_PRESET_MAP presets;
  EXPECT_TRUE(presets.has_keyword("quiet"));
  EXPECT_EQ(presets.object("loud"), nullptr);
  const VMR_OBJECT* quiet = presets.object("quiet");
  ASSERT_TRUE(dynamic_cast<const PRESET*>(quiet));
  // The preset is built once and kept, so looking it up by expression gives the same object.
  EXPECT_EQ(presets.object_expr("quiet"), quiet);
  EXPECT_EQ(presets.object("lost"), nullptr);
  // Asked twice, since a failed attempt to build it must leave nothing behind that the second one
  // would find.
  EXPECT_EQ(presets.object("lost"), nullptr);
  const std::vector<std::string>& names = presets.registered_objects();
  // Building a preset at its lookup must not list its name a second time.
  EXPECT_EQ(std::set(names.begin(), names.end()).size(), names.size());
}

TEST_F(FactoryTest, TheDefaultOutputIsTheUsersOrWhatIsThere) {
  set("default-output = alsa,hw:1");
  // The user's setting comes back as it was written, arguments included.
  EXPECT_EQ(VMR::probe_default_output(), "alsa,hw:1");
}
