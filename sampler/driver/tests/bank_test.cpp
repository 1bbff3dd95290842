#include "sampler/driver/bank.h"

#include <gmock/gmock.h>
#include <sys/resource.h>
#include <sys/stat.h>

#include <clocale>
#include <csignal>
#include <fstream>
#include <sstream>

#include "sampler/engine/tests/engine_fixture.h"

namespace {

using testing::HasSubstr;
using testing::StartsWith;

class BankTest : public EngineTest {
 protected:
  std::string Ramp(const std::string& name, int frames = 1000) {
    std::filesystem::rename(Sound(frames, [](int i) { return i / 1e6; }), folder_.path(name));
    return folder_.path(name);
  }
  /// What the program saves now.
  std::string Saved() {
    const int size = beef_write(folder_.path("saved"));
    const std::string text = folder_.read("saved");
    EXPECT_EQ(size, text.size());
    return text;
  }
  int Read(const std::string& text) {
    const int result = beef_read(folder_.write("read", text));
    TakeSamples();
    return result;
  }
  /// The same with one patch, whose id is 0.
  void ReadPatch(const std::string& elements) {
    ASSERT_EQ(Read("<beef><patch>" + elements + "</patch></beef>"), 0);
  }
};

TEST_F(BankTest, EverySettingHasItsElement) {
  std::stringstream bank;
  bank << std::ifstream(std::string(getenv("HOUSE_SOURCE")) +
                        "/sampler/driver/tests/every_setting.beef")
              .rdbuf();
  ASSERT_EQ(Read(bank.str()), 0);
  EXPECT_EQ(Saved(), bank.str());

  const struct {
    int (*get)(int);
    int value;
  } numbers[] = {{patch_get_channel, 15},      {patch_get_note, 61},
                 {patch_get_cut, 7},           {patch_get_cut_by, -8},
                 {patch_get_lower_note, 3},    {patch_get_upper_note, 124},
                 {patch_get_loop_start, 2000}, {patch_get_loop_stop, 30000},
                 {patch_get_monophonic, 0},    {patch_get_legato, 1}};
  for (const auto& [get, value] : numbers) EXPECT_EQ(get(0), value);
  const struct {
    int (*get)(int, int, float*);
    float value;
  } params[] = {{patch_get_env_attack, 2},        {patch_get_env_decay, 2.09375f},
                {patch_get_env_delay, 2.1875f},   {patch_get_env_hold, 2.21875f},
                {patch_get_env_sustain, 0.25f},   {patch_get_env_release, 2.15625f},
                {patch_get_env_amt, -0.25f},      {patch_get_lfo_amt, 0.125f},
                {patch_get_lfo_attack, 2.34375f}, {patch_get_lfo_delay, 2.375f},
                {patch_get_lfo_beats, 2.40625f},  {patch_get_lfo_freq, 2.4375f}};
  for (const auto& [get, value] : params) {
    float found = -1;
    get(0, PATCH_PANNING, &found);
    EXPECT_EQ(found, value);
  }
}

TEST_F(BankTest, PatchesComeBackInTheirOrderWithWhatIsPlayed) {
  const int second = patch_create("second");
  patch_set_channel(second, 1);
  const int first = patch_create("");
  patch_sample_load(first, Ramp("a.wav"));
  patch_set_loop_stop(first, 900);
  patch_set_sample_start(first, 100);
  patch_set_sample_stop(first, 800);
  const std::string saved = Saved();
  EXPECT_THAT(saved, HasSubstr("<volume>0.700000</volume>"));

  patch_create("goes away");
  ASSERT_EQ(Read(saved), 0);
  EXPECT_EQ(patch_dump(), (std::vector{0, 1}));
  EXPECT_EQ(patch_get_name(0), "");
  EXPECT_EQ(patch_get_name(1), "second");
  EXPECT_EQ(patch_get_frames(0), 1000);
  EXPECT_EQ(patch_get_sample_stop(0), 800);
  EXPECT_EQ(Saved(), saved);
}

TEST_F(BankTest, AMissingSampleKeepsItsPlace) {
  const std::string file = Ramp("a.wav");
  patch_sample_load(patch_create("a"), file);
  patch_set_points(0, {100, 800, 200, 300});
  const std::string saved = Saved();
  std::filesystem::rename(file, folder_.path("elsewhere"));
  ASSERT_EQ(Read(saved), 0);
  EXPECT_EQ(patch_get_frames(0), 0);
  EXPECT_EQ(Saved(), saved);
  std::filesystem::rename(folder_.path("elsewhere"), file);
  ASSERT_EQ(Read(saved), 0);
  EXPECT_EQ(patch_get_frames(0), 1000);
  EXPECT_EQ(Saved(), saved);
}

TEST_F(BankTest, OnlyABankIsOverwritten) {
  Ramp("take.wav");
  folder_.write("page.xml", "<page/>");
  folder_.write("damaged.beef", "<beef><patch>");
  for (const std::string name : {"take.wav", "page.xml", "damaged.beef"}) {
    const std::string content = folder_.read(name);
    EXPECT_EQ(beef_write(folder_.path(name)), -1) << name;
    EXPECT_EQ(folder_.read(name), content);
  }
  for (const std::string name : {"new", "empty", "bank"}) {
    if (name == "empty") folder_.write(name, "");
    if (name == "bank") folder_.write(name, "<beef/>");
    EXPECT_GT(beef_write(folder_.path(name)), 0) << name;
    EXPECT_TRUE(beef_is_bank(folder_.path(name)));
  }
}

TEST_F(BankTest, PointsKeepTheirPlaceAtAnotherRate) {
  patch_set_samplerate(2 * kRate);
  for (const char* const name : {"a.wav", "b.wav"}) {
    const int id = patch_create(name);
    patch_sample_load(id, Ramp(name));
    patch_set_points(id, {200, 1799, 400, 999});
  }
  const std::string saved = Saved();
  std::filesystem::remove(folder_.path("b.wav"));
  SetRate(kRate);
  ASSERT_EQ(Read(saved), 0);
  for (const int id : {0, 1}) {
    const auto [start, stop, loop_start, loop_stop] = patch_get_points(id);
    EXPECT_EQ((std::vector{start, stop, loop_start, loop_stop}), (std::vector{100, 899, 200, 499}));
  }
}

TEST_F(BankTest, ALoopStaysWholeThatWasMissingAtAnotherRate) {
  const std::string file = Ramp("a.wav", 100);
  SetRate(48000);
  patch_sample_load(patch_create("a"), file);
  const std::string saved = Saved();
  std::filesystem::rename(file, folder_.path("elsewhere"));
  SetRate(kRate);
  ASSERT_EQ(Read(saved), 0);
  const std::string saved_again = Saved();
  std::filesystem::rename(folder_.path("elsewhere"), file);
  ASSERT_EQ(Read(saved_again), 0);
  EXPECT_EQ(patch_get_loop_stop(0), 99);
}

TEST_F(BankTest, AnyTextLeavesTheBankReadable) {
  for (const std::string name : {"caf\xE9 <1>.wav", "caf\xC3\xA9 & co.wav", "\xC3\xA9\xFF\n.wav"}) {
    patch_destroy_all();
    patch_sample_load(patch_create("\x01" + name), Ramp(name));
    const std::string saved = Saved();
    EXPECT_THAT(saved, StartsWith("<?xml version=\"1.0\"?>\n<beef>\n  <patch>\n    <name>"));
    ASSERT_EQ(Read(saved), 0) << saved;
    EXPECT_EQ(patch_get_sample_name(0), folder_.path(name));
    EXPECT_EQ(Saved(), saved);
  }
}

TEST_F(BankTest, NumbersNeedNoLocale) {
  const std::string locale = "localedef -i de_DE -f UTF-8 '" + folder_.path("de_DE") + "'";
  if (std::system(locale.c_str()) != 0) GTEST_SKIP() << "the package locales is missing";
  setenv("LOCPATH", folder_.path().c_str(), 1);
  ASSERT_TRUE(std::setlocale(LC_ALL, "de_DE"));
  ReadPatch("<volume>0.25</volume><cutoff>0,5</cutoff>");
  EXPECT_EQ(patch_get_volume(0), 0.25f);
  EXPECT_EQ(patch_get_cutoff(0), 0.5f);
  EXPECT_THAT(Saved(), HasSubstr("<volume>0.250000</volume>"));
  std::setlocale(LC_ALL, "C");
}

TEST_F(BankTest, StrangeValuesLeaveTheDefaults) {
  const struct {
    std::string element, saved;
  } cases[] = {
      {"<channel>17</channel>", "<channel>0<"},
      {"<channel>99999999999999999999</channel>", "<channel>0<"},
      {"<note> +61 or so</note>", "<note>61<"},
      {"<note>C</note>", "<note>0<"},
      {"<note/>", "<note>60<"},
      {"<play_mode>3</play_mode>", "<play_mode>5<"},
      {"<portamento>Yes</portamento>", "<portamento>no<"},
      {"<volume>nan</volume>", "<volume>0.700000<"},
      {"<volume_amt>1</volume_amt>", "<volume_d>0.000000<"},
      {"<pitch_lfo_shape>saw</pitch_lfo_shape>", "<pitch_lfo_shape>saw<"},
      {"<pitch_lfo_shape>Saw</pitch_lfo_shape>", "<pitch_lfo_shape>sine<"},
      {"<file>/dev/stdin</file>", "<file>/dev/stdin<"},
      {"<more><note>1</note></more><!-- -->", "<name>Loading...<"},
      {"<file>" + Ramp("a") + "</file><sample_start>5</sample_start><sample_stop>1</sample_stop>",
       "<sample_stop>999<"},
  };
  for (const auto& [element, saved] : cases) {
    ReadPatch(element);
    EXPECT_THAT(Saved(), HasSubstr(saved)) << element;
  }
}

TEST_F(BankTest, OnlyABankReplacesThePatches) {
  patch_create("mine");
  const struct {
    std::string text, reason;
  } cases[] = {{"", "Failed to parse "},
               {"<beef><patch><name>cut", "Failed to parse "},
               {"<bank/>", "/read is not a valid 'beef' file\n"}};
  for (const auto& [text, reason] : cases) {
    testing::internal::CaptureStderr();
    EXPECT_EQ(Read(text), -1);
    EXPECT_THAT(testing::internal::GetCapturedStderr(), HasSubstr(reason));
  }
  EXPECT_EQ(beef_read(folder_.path("none")), -1);
  EXPECT_EQ(beef_read(folder_.path()), -1);
  ASSERT_EQ(mkfifo(folder_.path("pipe").c_str(), 0600), 0);
  EXPECT_EQ(beef_read(folder_.path("pipe")), -1);
  EXPECT_EQ(patch_get_name(0), "mine");

  // Ten gigabytes, if anybody took it at its word.
  std::string references;
  for (int i = 0; i < 100'000; ++i) references += "&a;";
  EXPECT_EQ(Read("<!DOCTYPE beef [<!ENTITY a '" + std::string(100'000, 'a') +
                 "'>]><beef><patch><name>" + references + "</name></patch></beef>"),
            0);
  std::string patches;
  for (int i = 0; i < 70; ++i) patches += "<patch/>";
  EXPECT_EQ(Read("<beef>" + patches + "</beef>"), 0);
  EXPECT_EQ(patch_dump().size(), 64);
}

TEST_F(BankTest, AFullDiskLeavesTheOldBank) {
  const std::string saved = Saved();
  patch_create("new");
  rlimit limit;
  getrlimit(RLIMIT_FSIZE, &limit);
  const auto handler = std::signal(SIGXFSZ, SIG_IGN);
  const rlimit small = {1000, limit.rlim_max};
  setrlimit(RLIMIT_FSIZE, &small);
  EXPECT_EQ(beef_write(folder_.path("saved")), -1);
  setrlimit(RLIMIT_FSIZE, &limit);
  std::signal(SIGXFSZ, handler);
  EXPECT_EQ(folder_.read("saved"), saved);
}

}  // namespace
