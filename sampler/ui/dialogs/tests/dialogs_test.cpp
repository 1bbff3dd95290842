// The waveform, and what can be done to a sample in the windows around it.

#include <gmock/gmock.h>

#include <array>
#include <atomic>
#include <filesystem>
#include <utility>

#include "sampler/driver/driver.h"
#include "sampler/ui/sections.h"
#include "sampler/ui/widgets.h"
#include "sound_desk.h"

namespace {

using testing::ElementsAre;
using testing::HasSubstr;

/// Sample start and stop, loop start and stop.
std::vector<int> Points(int id) {
  const PatchPoints points = Ask([=] { return patch_get_points(id); });
  return {points.sample_start, points.sample_stop, points.loop_start, points.loop_stop};
}

// Shows one waveform of 250 by 64 pixels in a window of its own. The sample has 1000 frames, so a
// pixel stands for four of them.
class Waveform : public SoundDesk {
 protected:
  Waveform() {
    std::vector<float> values(2 * 1000, 0.5f);
    // The values are interleaved in pairs, so value 1000 belongs to frame 500, which lies at pixel
    // 125.
    std::fill(values.begin() + 1000, values.end(), -0.5f);  // the second half
    const std::string file = WriteSound(folder_.path("step.wav"), values);
    InGtk([&] {
      patch_ = patch_create("p");
      patch_sample_load(patch_, file);
      window_ = gtk_window_new(GTK_WINDOW_TOPLEVEL);
      waveform_ = waveform_new(patch_, 250, 64, true);
      gtk_container_add(GTK_CONTAINER(window_), waveform_);
    });
    Show(window_);
  }
  ~Waveform() override {
    InGtk([this] { gtk_widget_destroy(window_); });
  }

  /// 0xRRGGBB.
  int PixelAt(int x, int y) {
    // Reads the pixel back from the window itself, so the tests see what was really painted,
    // clipping included.
    return Ask([=, this] {
      GdkPixbuf* const picture =
          gdk_pixbuf_get_from_drawable(nullptr, waveform_->window, nullptr, x, y, 0, 0, 1, 1);
      const guchar* const rgb = gdk_pixbuf_get_pixels(picture);
      const int pixel = rgb[0] << 16 | rgb[1] << 8 | rgb[2];
      g_object_unref(picture);
      return pixel;
    });
  }

  int patch_ = -1;
  GtkWidget *window_ = nullptr, *waveform_ = nullptr;
};

// These are the high bytes of the 16-bit colours in waveform.cpp: 40000 / 256 is 156, or 0x9c, and
// 60000 / 256 is 234, or 0xea.
constexpr int kPlayed = 0x009cea, kLeftOut = 0x004e75, kMarker = 0xc3754e;

TEST_F(Waveform, ShowsWhatIsPlayed) {
  InGtk([this] {
    patch_set_points(patch_, {200, 999, 400, 800});
    gtk_widget_queue_draw(waveform_);
  });
  // Level 0.5 is drawn at row (0.5 + 1) / 2 * 64 = 48, and -0.5 at row 16. Pixel 25 stands for
  // frame 100, before the play start at 200; pixel 75 stands for frame 300, after it.
  EXPECT_EQ(PixelAt(25, 48), kLeftOut);
  EXPECT_EQ(PixelAt(75, 48), kPlayed);
  EXPECT_EQ(PixelAt(225, 16), kPlayed);
  // The loop points 400 and 800 fall on pixels 100 and 200. Row 5 is far from both levels, so only
  // a marker can have this colour there.
  EXPECT_EQ(PixelAt(100, 5), kMarker);
  EXPECT_EQ(PixelAt(200, 5), kMarker);
  EXPECT_EQ(PixelAt(20, 32), 0x003a75);  // the line in the middle

  InGtk([this] {
    waveform_set_range(waveform_, 0.4f, 0.41f);
  });  // a few frames, before the loop's end
  EXPECT_EQ(PixelAt(120, 48), kPlayed);
  // The loop starts right at the first frame shown, which gets no marker. Its end would lie
  // thousands of pixels to the right and must be left out, not drawn somewhere inside.
  for (int x = 0; x < 250; x += 5) EXPECT_NE(PixelAt(x, 5), kMarker) << x;
}

TEST_F(Waveform, ShowsAllOfANewSample) {
  const std::string file = Sound("low.wav");
  // The old sample is at row 16 here. The new one has level 0.5 throughout and will be at row 48.
  EXPECT_NE(PixelAt(225, 48), kPlayed);
  InGtk([&] {
    patch_sample_load(patch_, file);
    // A dialog that closes has covered only a part.
    const GdkRectangle covered{0, 0, 200, 64};
    // The exposed part ends at pixel 200, so pixel 225 changes only if the widget asks for another
    // redraw of its whole area.
    gdk_window_invalidate_rect(waveform_->window, &covered, false);
    gdk_window_process_updates(waveform_->window, false);
  });
  EXPECT_TRUE(house::WaitFor([this] { return PixelAt(225, 48) == kPlayed; }));
}

TEST_F(Waveform, KeepsItsRangeInOrder) {
  // Each case has the start and stop that are set, then those expected. A reversed pair, or a
  // start above 1, gives the whole sample; a negative start alone is replaced by 0 and the stop is
  // kept.
  const std::array<std::array<float, 4>, 4> kCases{
      {{0.2f, 0.8f, 0.2f, 0.8f}, {0.8f, 0.2f, 0, 1}, {-0.1f, 0.5f, 0, 0.5f}, {1.1f, 1.2f, 0, 1}}};
  for (const auto& [start, stop, expected_start, expected_stop] : kCases) {
    float shown_start = 0, shown_stop = 0;
    InGtk([&, start = start, stop = stop] {
      waveform_set_range(waveform_, start, stop);
      waveform_get_range(waveform_, &shown_start, &shown_stop);
    });
    EXPECT_EQ(shown_start, expected_start);
    EXPECT_EQ(shown_stop, expected_stop);
  }
}

TEST_F(Waveform, NamesWhatIsNone) {
  std::vector<std::string> warnings;
  // GLib takes a plain function pointer, so the lambda can't capture anything and gets the vector
  // as its user data.
  const auto note = [](const char*, GLogLevelFlags, const char* message, gpointer to) {
    static_cast<std::vector<std::string>*>(to)->push_back(message);
  };
  InGtk([&] {
    // The default handler belongs to the whole process. It has to be put back before the vector
    // that it writes to is gone.
    const GLogFunc before = g_log_set_default_handler(note, &warnings);
    waveform_set_patch(nullptr, 1);
    EXPECT_EQ(waveform_get_patch(window_), -1);
    g_log_set_default_handler(before, nullptr);
  });
  EXPECT_THAT(warnings, ElementsAre("waveform_set_patch: assertion 'wf != NULL' failed",
                                    "waveform_get_patch: assertion 'IS_WAVEFORM (wf)' failed"));
}

TEST_F(Waveform, MovesThePoints) {
  // Four frames to a pixel.
  const auto click = [this](int frame, const char* button) {
    Do(To(waveform_, frame / 4) + button);
  };
  constexpr char kLeft[] = "click 1", kRight[] = "click 3";
  constexpr char kControlLeft[] = "keydown ctrl click 1 keyup ctrl",
                 kControlRight[] = "keydown ctrl click 3 keyup ctrl";
  // Both clicks lie inside of the play points, so they move the loop alone.
  click(200, kLeft);
  click(800, kRight);
  EXPECT_THAT(Points(patch_), ElementsAre(0, 999, 200, 800));
  click(300, kControlLeft);  // drags the loop along
  click(700, kControlRight);
  EXPECT_THAT(Points(patch_), ElementsAre(300, 700, 300, 700));
  // All four are refused: 100 is before the play start at 300, 900 after the stop at 700, and the
  // new start at 800 and stop at 200 would each pass the opposite play point.
  click(100, kLeft);  // outside of what is played
  click(900, kRight);
  click(800, kControlLeft);
  click(200, kControlRight);
  EXPECT_THAT(Points(patch_), ElementsAre(300, 700, 300, 700));
  // Frames 500 to 750 now fill the 250 pixels, one to each, so pixel 100 is frame 600.
  InGtk([this] { waveform_set_range(waveform_, 0.5f, 0.75f); });
  Do(To(waveform_, 100) + "click 1");
  EXPECT_THAT(Points(patch_), ElementsAre(300, 700, 600, 700));
}

/// The windows above the main one, for which a button stands here.
class Dialogs : public SoundDesk {
 protected:
  Dialogs() {
    // The editor keeps its widgets in variables of its file, so the windows are built once for the
    // whole process. Tests share them, and only the patch and the button are new for each.
    static GtkWidget* main_window = nullptr;
    if (!main_window) {
      InGtk([] {
        driver_init();
        main_window = gtk_window_new(GTK_WINDOW_TOPLEVEL);
        gtk_widget_set_size_request(main_window, 400, 300);
        sample_editor_new(main_window);
        audio_settings_new(main_window);
      });
    }
    InGtk([this] {
      patch_ = patch_create("p");
      // A looped note goes on by itself, so silence after the editor closes shows that it was
      // stopped.
      patch_set_play_mode(patch_, PATCH_PLAY_FORWARD | PATCH_PLAY_LOOP);
      button_ = gtk_button_new_with_label("Open");
      gtk_container_add(GTK_CONTAINER(main_window), button_);
    });
    Show(main_window);
  }
  ~Dialogs() override {
    // A window holds a single child, so the button must make room for that of the next test.
    InGtk([this] { gtk_widget_destroy(button_); });
  }

  // Goes through a click instead of a direct call, because sample_editor_open takes the time of
  // the current event. The handler stays connected, so a later click on "Open" runs it again.
  void Open(Handler open) {
    InGtk([&] { on(button_, "clicked", std::move(open)); });
    Click(button_);
  }
  static void ClickOn(const std::string& text) { Click(Find(text)); }
  void Load(const std::string& file) {
    InGtk([&] { patch_sample_load(patch_, file); });
  }
  std::string sample() {
    return Ask([this] { return patch_get_sample_name(patch_); });
  }
  /// Waits while the file is loaded: until then, the windows answer us but take no input.
  bool Gets(const std::string& file) {
    return house::WaitFor([&] { return sample() == file; });
  }

  int patch_ = -1;
  GtkWidget* button_ = nullptr;
};

TEST_F(Dialogs, CancelBringsTheSampleBack) {
  const std::string old = Sound("old.wav"), other = Sound("new.wav");
  Load(old);
  InGtk([this] { patch_set_points(patch_, {100, 900, 200, 800}); });
  const auto type = [](const std::string& file) {
    Find("Load Sample");
    Do("key ctrl+a type " + file);
  };

  Open([this] { sample_selector_run(patch_, button_); });
  type(other);
  ClickOn("Preview");
  EXPECT_TRUE(Sounds());
  // A preview plays the chosen file without putting it into the patch.
  EXPECT_EQ(sample(), old);
  // Load answers the dialog with 0, for which sample_selector_run keeps it open, so Cancel can
  // still follow. OK ends it.
  ClickOn("Load");
  EXPECT_TRUE(Gets(other));
  ClickOn("Cancel");
  EXPECT_EQ(sample(), old);
  // The first mixdown of 1024 frames may still hold the end of the preview, so its result isn't
  // looked at.
  IsLoud();
  EXPECT_FALSE(IsLoud());  // The preview has ended, too.
  EXPECT_THAT(Points(patch_), ElementsAre(100, 900, 200, 800));

  ClickOn("Open");
  type(folder_.path("none.wav"));
  // OK closes the selector even though the load fails, which is why it is opened anew below.
  ClickOn("OK");
  Find("Failed to load sample " + folder_.path("none.wav"));
  ClickOn("Close");
  EXPECT_EQ(sample(), old);

  // The old file is gone: the bank must go on naming it.
  ClickOn("Open");
  type(other);
  ClickOn("Load");
  EXPECT_TRUE(Gets(other));
  std::filesystem::remove(old);
  // Escape reaches the dialog's "close" handler, which clicks Cancel, so the sample is restored as
  // well as the dialog closed.
  Do("key Escape");
  EXPECT_EQ(sample(), old);
  EXPECT_THAT(Points(patch_), ElementsAre(100, 900, 200, 800));
}

TEST_F(Dialogs, TheChosenFolderStaysOpen) {
  const std::string file = Sound("a.wav");
  Open([this] { sample_selector_run(patch_, button_); });
  Find("Load Sample");
  Do("key ctrl+a type " + folder_.path());
  ClickOn("Cancel");
  ClickOn("Open");
  Find("Load Sample");
  // The bare name is enough: a dialog that was built before starts from its last choice, here the
  // folder typed before Cancel.
  Do("type a.wav");
  ClickOn("OK");
  EXPECT_TRUE(Gets(file));
}

TEST_F(Dialogs, AMissingSampleIsFoundElsewhere) {
  const std::string file = Sound("a.wav", 1000);
  InGtk([this] { patch_sample_load_later(patch_, "/gone/a.wav", {100, 900, 200, 800}); });
  EXPECT_TRUE(house::WaitFor([] { return !Ask(patch_take_samples); }));
  Open([this] { sample_selector_run(patch_, button_); });
  Find("Load Sample");
  Do("key ctrl+a type " + file);
  ClickOn("OK");
  EXPECT_TRUE(Gets(file));
  // These points were given along with the missing file, and they must hold for the file found in
  // another folder.
  EXPECT_THAT(Points(patch_), ElementsAre(100, 900, 200, 800));
}

TEST_F(Dialogs, AnEditedFileIsLoadedAgain) {
  const std::string file = Sound("a.wav", 1000), other = Sound("b.wav");
  // The first value of the sample tells which version of the file the patch holds, as each version
  // has one level throughout.
  const auto has_level = [this](float level) {
    return house::WaitFor(
        [=, this] { return Ask([=, this] { return *patch_get_sample(patch_); }) == level; });
  };
  Load(file);
  InGtk([this] { patch_set_points(patch_, {100, 900, 200, 800}); });
  Sound("a.wav", 1000, 0.25f);
  std::filesystem::last_write_time(file, {});  // surely not that of the others
  Open([this] { sample_selector_run(patch_, button_); });
  Find("Load Sample");
  Do("key ctrl+a type " + file);
  ClickOn("Load");
  EXPECT_TRUE(has_level(0.25f));
  EXPECT_THAT(Points(patch_), ElementsAre(100, 900, 200, 800));
  // The dialog is still open and goes on holding the points from its opening, so Cancel can
  // restore them after these loads.
  Load(other);
  Load(file);
  Sound("a.wav", 1000, 0.75f);
  ClickOn("Load");
  EXPECT_TRUE(has_level(0.75f));
  ClickOn("Cancel");
  EXPECT_THAT(Points(patch_), ElementsAre(100, 900, 200, 800));

  // With another length Cancel brings back what was set by hand, and nothing else.
  const auto edit_load_and_cancel = [&](int frames) {
    Sound("a.wav", frames);
    // The length serves as the file's time in seconds, too, so each edit gets a time different
    // from the one before.
    std::filesystem::last_write_time(file,
                                     std::filesystem::file_time_type(std::chrono::seconds(frames)));
    ClickOn("Open");
    Find("Load Sample");
    ClickOn("Load");
    EXPECT_TRUE(
        house::WaitFor([&] { return Ask([this] { return patch_get_frames(patch_); }) == frames; }));
    ClickOn("Cancel");
  };
  edit_load_and_cancel(2000);
  EXPECT_THAT(Points(patch_), ElementsAre(100, 900, 200, 800));
  edit_load_and_cancel(850);
  // The last frame is now 849, so the play stop of 900 is cut to it. The loop ends at 800 and
  // still fits.
  EXPECT_THAT(Points(patch_), ElementsAre(100, 849, 200, 800));
  edit_load_and_cancel(150);
  // The loop start of 200 lies beyond the last frame, 149, so it falls back to the play start,
  // 100. The loop stop leaves revert as 800 and must come back from the patch as 149.
  EXPECT_THAT(Points(patch_), ElementsAre(100, 149, 100, 149));
  InGtk([this] { patch_set_points(patch_, {0, 149, 0, 149}); });
  edit_load_and_cancel(3000);
  // Points that covered all 150 frames cover all 3000 after the load, and Cancel keeps that.
  EXPECT_THAT(Points(patch_), ElementsAre(0, 2999, 0, 2999));
}

TEST_F(Dialogs, WindowsGoOnWhileASampleLoads) {
  const std::string file = Sound("a.wav");
  std::atomic<bool> goes_on = true;  // The windows' events don't end until we say so.
  const auto is_an_event = [](gpointer data) -> gboolean {
    return *static_cast<std::atomic<bool>*>(data);
  };
  // The source is removed once it returns false. That has to happen before the test ends, because
  // it points to a local variable.
  InGtk([&] { g_idle_add_full(G_PRIORITY_LOW, is_an_event, &goes_on, nullptr); });
  Open([this] { sample_selector_run(patch_, button_); });
  Find("OK");
  Do("key ctrl+a type " + file);
  ClickOn("Load");
  Do("key Escape");  // can't take back what isn't there yet
  EXPECT_EQ(sample(), "");
  goes_on = false;
  EXPECT_TRUE(Gets(file));
  // The file is loaded and unchanged by now, so cb_load has nothing to do and OK only closes the
  // dialog.
  ClickOn("OK");
  EXPECT_EQ(sample(), file);
}

TEST_F(Dialogs, TheEditorClearsAndResetsPoints) {
  Load(Sound("a.wav", 10000));
  InGtk([this] { patch_set_points(patch_, {100, 900, 200, 800}); });
  Open([this] { sample_editor_open(patch_); });
  ClickOn("Play");
  EXPECT_THAT(Points(patch_), ElementsAre(0, 9999, 200, 800));
  ClickOn("Loop");
  EXPECT_THAT(Points(patch_), ElementsAre(0, 9999, 0, 9999));
  // Set past the window's buttons: Reset must bring back what was there at the opening, whatever
  // came since.
  InGtk([this] { patch_set_points(patch_, {5000, 6000, 5000, 6000}); });
  ClickOn("Reset");
  EXPECT_THAT(Points(patch_), ElementsAre(100, 900, 200, 800));

  // Closing the window ends the note.
  GtkWidget* const editor = Find("Edit Sample");
  // The play button has only a picture and no text to find it by, so it is clicked by its place at
  // the window's upper left.
  Do(To(editor, 20, 20) + "click 1");
  EXPECT_TRUE(Sounds());
  Do("key Escape");
  EXPECT_TRUE(FallsSilent());
  // The pointer is still good after Escape, since the window is hidden and not destroyed.
  EXPECT_FALSE(Ask([=] { return gtk_widget_get_visible(editor); }));
}

TEST_F(Dialogs, ADoubleClickOpensTheEditorOnly) {
  Load(Sound("a.wav", 10000));
  guint32 opened_at = 0;
  Open([&] {
    opened_at = gtk_get_current_event_time();
    sample_editor_open(patch_);
  });
  GtkWidget* const waveform = Find("Waveform");
  // The event is made by hand so that its time is exact. Position 256 is the middle of a waveform
  // 512 wide, which is frame 5000 of 10000.
  const auto loop_start_after_click = [&](guint32 milliseconds) {
    GdkEventButton click{};
    click.type = GDK_BUTTON_PRESS;
    click.window = waveform->window;
    click.time = opened_at + milliseconds;
    click.x = 256;
    click.button = 1;
    InGtk([&] { gtk_widget_event(waveform, reinterpret_cast<GdkEvent*>(&click)); });
    return Points(patch_)[2];
  };
  // After 200 ms the press still counts as half of the double click and changes nothing; after a
  // second it is a click of its own.
  EXPECT_EQ(loop_start_after_click(200), 0);
  EXPECT_EQ(loop_start_after_click(1000), 5000);
  Do("key Escape");
}

TEST_F(Dialogs, TheEditorZooms) {
  Load(Sound("a.wav", 10000));
  Open([this] { sample_editor_open(patch_); });
  GtkWidget* const zoom = Beside("Zoom:");
  GtkWidget* const scrollbar = Find("GtkHScrollbar");
  GtkWidget* const waveform = Find("Waveform");
  const auto range = [=](const char* typed) {
    Click(zoom, 10);
    Do(std::string("key ctrl+a type ") + typed);
    Do("key Return");
    std::pair<float, float> range;
    InGtk([&] { waveform_get_range(waveform, &range.first, &range.second); });
    return range;
  };
  EXPECT_EQ(range("4"), std::pair(0.0f, 0.25f));
  // The scrollbar limits 1 to its end less the visible quarter, 0.75.
  InGtk([=] { gtk_range_set_value(GTK_RANGE(scrollbar), 1); });
  EXPECT_EQ(range("4"), std::pair(0.75f, 1.0f));
  // The zoom is cut to 2, which shows half, so the start has to go back from 0.75 to 0.5. At zoom
  // 8 it can stay there.
  EXPECT_EQ(range("2.75"), std::pair(0.5f, 1.0f));
  EXPECT_EQ(range("8"), std::pair(0.5f, 0.625f));
  // The field stops at 100, so a hundredth is visible from 0.5 on. 0.51 has no exact float, hence
  // the tolerance.
  EXPECT_NEAR(range("250").second, 0.51, 1e-6);
  EXPECT_EQ(range("0"), std::pair(0.0f, 1.0f));
  Do("key Escape");
}

TEST_F(Dialogs, ChoosesADriver) {
  Open(audio_settings_open);
  Find("Reconnect");
  ClickOn("ALSA");
  Find("Device:");
  ClickOn("Close");
  Open(audio_settings_open);
  EXPECT_EQ(Ask([] {
              // A widget that wasn't realized yet has no window and counts as not mapped.
              return driver_get_widget(0)->window && gtk_widget_get_mapped(driver_get_widget(0));
            }),
            false);
  ClickOn("JACK");
  Find("Reconnect");
  ClickOn("Close");
}

}  // namespace
