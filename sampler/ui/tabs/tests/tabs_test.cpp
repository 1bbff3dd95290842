// What the tabs write to the engine, and how they follow it.

#include <gmock/gmock.h>

#include <string>
#include <utility>

#include "sampler/ui/dialogs/tests/sound_desk.h"
#include "sampler/ui/sections.h"
#include "sampler/ui/widgets.h"

namespace {

/// One tab with a patch.
class Tabs : public SoundDesk {
 protected:
  ~Tabs() override {
    // Destroying the window takes the tab with it and so ends any timer that follow() tied to the
    // tab. Left running, the timer would read freed widgets during the next test.
    InGtk([this] { gtk_widget_destroy(window_); });
  }

  // The tab gets its patch before it is packed and shown, so it first appears with the patch's
  // state. A test must call this before anything else, as the destructor destroys window_.
  void Place(GtkWidget* (*make)(), void (*set_patch)(GtkWidget*, int)) {
    InGtk([=, this] {
      patch_ = patch_create("p");
      window_ = gtk_window_new(GTK_WINDOW_TOPLEVEL);
      tab_ = make();
      set_patch(tab_, patch_);
      gtk_container_add(GTK_CONTAINER(window_), tab_);
    });
    Show(window_);
  }
  void Choose(const char* item) {
    Click(Find("GtkOptionMenu"));
    Click(Find(item));
  }
  // The getter's own result is dropped; if it writes nothing, the answer is a zero of that type.
  template <typename T>
  T Get(int type, int (*getter)(int id, int type, T* value)) {
    T value{};
    InGtk([&] { getter(patch_, type, &value); });
    return value;
  }
  static bool IsSensitive(GtkWidget* widget) {
    return Ask([=] { return gtk_widget_is_sensitive(widget); });
  }
  // GTK passes a button's state on to the label inside, so the text is enough to tell whether its
  // button looks pressed.
  static bool LooksChosen(const char* button) {
    GtkWidget* const label = Find(button);
    return Ask([=] { return gtk_widget_get_state(label) == GTK_STATE_ACTIVE; });
  }

  int patch_ = -1;
  GtkWidget *window_ = nullptr, *tab_ = nullptr;
};

TEST_F(Tabs, SampleSetsThePlayMode) {
  Place(sample_tab_new, sample_tab_set_patch);
  Find("Load Sample");
  const std::pair<const char*, int> kModes[] = {
      {"Trim", 0x09}, {"Ping Pong", 0x31}, {"Loop", 0x11}, {"Single Shot", 0x05}};
  const auto mode = [this] { return Ask([this] { return patch_get_play_mode(patch_); }); };
  for (const auto& [name, expected] : kModes) {
    Choose(name);
    EXPECT_EQ(mode(), expected) << name;
  }
  Click(Find("Reverse"));
  // Single Shot was chosen last, so 0x05 becomes 0x06: the direction changes from 0x01 to 0x02,
  // and 0x04 stays.
  EXPECT_EQ(mode(), 0x06);
  for (const auto& [name, flags] : kModes) {
    const int reverse = (flags & ~PATCH_PLAY_FORWARD) | PATCH_PLAY_REVERSE;
    // Now the other way round: the mode is set in the engine, and the tab has to show the matching
    // name although the direction is reversed. Showing it must not write a mode back.
    InGtk([=, this] {
      patch_set_play_mode(patch_, reverse);
      sample_tab_set_patch(tab_, patch_);
    });
    Find(name);
    EXPECT_EQ(mode(), reverse);
  }
}

TEST_F(Tabs, VoiceFollowsMidi) {
  Place(voice_tab_new, voice_tab_set_patch);
  GtkWidget* const time = Beside("Time:");
  EXPECT_FALSE(IsSensitive(time));
  // Nothing tells the tab of this change. It finds out when its timer next reads the patch, hence
  // the wait below.
  mixer_control(0, PATCH_PORTAMENTO, 1);
  mixer_control(0, PATCH_PORTAMENTO_TIME, 0.5);
  EXPECT_TRUE(house::WaitFor([=] {
    IsLoud();
    return IsSensitive(time);
  }));
  // It's more than the slider can show, and stays.
  InGtk([this] { voice_tab_set_patch(tab_, patch_); });
  // The Time slider ends at 0.25. If showing the patch wrote the slider's value back, the engine's
  // 0.5 would be lost here.
  EXPECT_EQ(Ask([this] { return patch_get_portamento_time(patch_); }), 0.5f);

  GtkWidget* const legato = Find("Legato");
  Click(Find("Monophonic"));
  EXPECT_TRUE(IsSensitive(legato));
  Click(legato);
  // This turns Monophonic off again. Legato can't be clicked any more, but the patch keeps its 1
  // for the next time.
  Click(Find("Monophonic"));
  EXPECT_FALSE(IsSensitive(legato));
  EXPECT_EQ(Ask([this] { return patch_get_legato(patch_); }), 1);
  EXPECT_EQ(Ask([this] { return patch_get_monophonic(patch_); }), 0);
}

TEST_F(Tabs, FilterFollowsMidi) {
  Place(filter_tab_new, filter_tab_set_patch);
  GtkWidget* const cutoff = Beside("Cutoff:");
  Click(Beside("Resonance:"));
  EXPECT_NEAR(Ask([this] { return patch_get_resonance(patch_); }), 0.5, 0.02);
  mixer_control(0, PATCH_CUTOFF, 0.25);
  EXPECT_TRUE(house::WaitFor([=] {
    IsLoud();
    // 0.25 is exact in binary, so it survives the way through a float and can be compared without
    // a tolerance.
    return Ask([=] { return fan_slider_get_value(cutoff); }) == 0.25;
  }));
}

TEST_F(Tabs, VelocityHasASliderForEachParameter) {
  Place(velocity_tab_new, velocity_tab_set_patch);
  // The parameter's number is the index, so this order has to be that of the engine's parameters,
  // as in the tab itself.
  const char* const kLabels[] = {"Volume:", "Panning:", "Cutoff:", "Resonance:", "Pitch:"};
  for (int type = 0; type < PATCH_PARAM_COUNT; ++type) {
    Click(Beside(kLabels[type]));
    // A click lands in the middle. At the slider's requested width of 128 pixels, one pixel is
    // 1/117 or about 0.009, so the tolerance is some two pixels.
    EXPECT_NEAR(Get(type, patch_get_vel_amount), 0.5, 0.02);
  }
}

TEST_F(Tabs, EnvelopeEditsTheChosenParameter) {
  Place(envelope_tab_new, envelope_tab_set_patch);
  GtkWidget* const amount = Beside("Amount:");
  EXPECT_EQ(Ask([=] { return fan_slider_get_value(amount); }), 1);
  Click(Find("Envelope"));
  EXPECT_FALSE(IsSensitive(amount));  // The volume has none.
  Click(Find("Cut"));
  EXPECT_TRUE(LooksChosen("Cut"));  // although the pointer is there
  EXPECT_FALSE(LooksChosen("Vol"));
  // The envelope that was switched on above is the volume's; the cutoff has its own switch, which
  // is still off.
  EXPECT_FALSE(IsSensitive(Beside("Attack:")));
  Click(Find("Envelope"));
  EXPECT_TRUE(IsSensitive(amount));
  const std::pair<const char*, int (*)(int, int, float*)> kStages[] = {
      {"Delay:", patch_get_env_delay},     {"Attack:", patch_get_env_attack},
      {"Hold:", patch_get_env_hold},       {"Decay:", patch_get_env_decay},
      {"Sustain:", patch_get_env_sustain}, {"Release:", patch_get_env_release}};
  for (const auto& [label, getter] : kStages) {
    Click(Beside(label));
    EXPECT_NEAR(Get(PATCH_CUTOFF, getter), 0.5, 0.02) << label;
    // The volume must keep its initial stages, a sustain of 1 and 0 for the others, while the same
    // sliders edit the cutoff.
    EXPECT_EQ(Get(PATCH_VOLUME, getter), getter == patch_get_env_sustain ? 1 : 0) << label;
  }

  // The engine's amount of 1 is 48 semitones here: -0.5 shows as -24.0, and the 12 typed below
  // comes back as 0.25.
  InGtk([this] { patch_set_env_amt(patch_, PATCH_PITCH, -0.5); });
  Click(Find("Cut"));   // It stays down.
  Do("key Tab space");  // Res
  Do("key Tab Return");
  GtkWidget* const semitones = Find("-24.0");
  // The pitch's envelope is still off, and its amount takes no click until this switches it on.
  Click(Find("Envelope"));
  Click(semitones);
  Do("key 1 2 Return");
  EXPECT_EQ(Get(PATCH_PITCH, patch_get_env_amt), 0.25f);
  EXPECT_EQ(Get(PATCH_CUTOFF, patch_get_env_amt), 0);
}

TEST_F(Tabs, LfoRunsAtASpeedOrInBeats) {
  Place(lfo_tab_new, lfo_tab_set_patch);
  Click(Find("Pan"));
  Click(Find("LFO"));
  GtkWidget* const speed_button = Beside("Speed:");
  GtkWidget* const speed = Beside(speed_button);
  GtkWidget* const beats = Find("1.00");
  Click(speed);
  EXPECT_NEAR(Get(PATCH_PANNING, patch_get_lfo_freq), 10, 0.5);
  EXPECT_FALSE(IsSensitive(beats));
  Click(speed_button);
  // Arrow keys move the choice within a group of radio buttons, so this chooses beats without a
  // click.
  Do("key Down");  // the button below it
  EXPECT_FALSE(IsSensitive(speed));
  EXPECT_EQ(Get(PATCH_PANNING, patch_get_lfo_sync), 1);
  Click(beats);
  Do("key 4 Return");
  EXPECT_EQ(Get(PATCH_PANNING, patch_get_lfo_beats), 4);
  Choose("Saw");
  Click(Find("Global"));
  Click(Find("Positive"));
  EXPECT_EQ(Get(PATCH_PANNING, patch_get_lfo_shape), 2);
  EXPECT_EQ(Get(PATCH_PANNING, patch_get_lfo_global), 1);
  EXPECT_EQ(Get(PATCH_PANNING, patch_get_lfo_positive), 1);

  // Off and on again, with another parameter shown in between: the choice of beats belongs to Pan
  // and has to survive both, while Vol stays at a speed.
  Click(Find("LFO"));
  EXPECT_FALSE(IsSensitive(beats));
  Click(Find("Vol"));  // runs at a speed, as before
  Click(Find("Pan"));
  Click(Find("LFO"));
  EXPECT_TRUE(IsSensitive(beats));
  EXPECT_FALSE(IsSensitive(speed));
  EXPECT_EQ(Get(PATCH_VOLUME, patch_get_lfo_sync), 0);
  EXPECT_EQ(Get(PATCH_PANNING, patch_get_lfo_sync), 1);

  Click(Find("GtkOptionMenu"));
  GtkWidget* const sine = Find("Sine");  // shown by Vol while the LFO was off
  // This is the case that show_item() resets the text's state for: it turned grey along with the
  // button and would carry that back into the menu.
  EXPECT_NE(Ask([=] { return gtk_widget_get_state(sine); }), GTK_STATE_INSENSITIVE);
  Do("key Escape");
}

}  // namespace
