/*
 * Drives the looper's screen, its keys and its mouse on an X display, and checks which loops get
 * clicked, which keys a renaming leaves over, what is printed and how names change. The fixture
 * lays out two places and listens to the event manager; events from the rig, or input that SDL
 * picks up, end in its vectors, which the tests compare. Two tests run the SDL event loop itself,
 * which blocks its thread until it is told to leave.
 */
#include "looper/ui/gyrel_videoio.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <thread>

#include "looper/core/gyrel_filestreamer.h"
#include "looper/ui/gyrel_sdlio.h"
#include "looper/ui/tests/screen_rig.h"
#include "looper/ui/tests/typing.h"
#include "support/command.h"
#include "support/wait_for.h"

extern "C" int XInitThreads();

namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

/// A screen with two places for loops, and what the musician does there.
class VideoTest : public testing::Test, EventListener {
 protected:
  // XInitThreads comes first because Xlib wants it before any other of its calls, and SDL_Init
  // makes some.
  VideoTest() {
    XInitThreads();
    SDL_Init(SDL_INIT_VIDEO | SDL_INIT_JOYSTICK);
    app.fs = app.rp->AddChild(std::make_unique<FileStreamer>(app), ProcessorKind::kOutput);
    auto layout = std::make_unique<GyrLayout>();
    for (int id : {0, 1}) {
      // Place 0 has the box from x 0 to 99, place 1 that from 100 to 199; a click at x 250 is
      // beside both.
      GyrLayoutElement& element = layout->elems.emplace_back();
      element.id = id;
      element.loopx = 50 + 100 * id;
      element.loopy = 50;
      element.loopsize = 90;
      GyrLayoutBox& box = element.geo.emplace_back();
      box.left = 100 * id;
      box.right = box.left + 99;
      box.bottom = 99;
    }
    layout->loopids = Range{0, 1};
    rig.screen.layouts.push_back(std::move(layout));
    rig.screen.help.assign(50, {"F1", "help"});
    for (const EventType type : kEvents) app.emg->ListenEvent(this, nullptr, type);
  }
  ~VideoTest() override {
    for (const EventType type : kEvents) app.emg->UnlistenEvent(this, nullptr, type);
    SDL_Quit();
  }

  void Click(int x, int y) {
    MouseButtonInputEvent ev;
    ev.button = ev.down = 1;
    ev.x = x;
    ev.y = y;
    rig.Send(ev);
  }
  std::string GetName(int slot) {
    LoopView view;
    rig.loopmgr->GetLoopView(slot, view);
    return view.name;
  }

  ScreenRig rig;
  Gyrel& app = rig.app;
  std::vector<int> clicked;  ///< loops
  std::vector<int> keys;     ///< pressed ones that no renaming has used up

 private:
  static constexpr EventType kEvents[] = {T_EV_LoopClicked, T_EV_Input_Key,
                                          T_EV_Input_JoystickButton};

  // The rig sends with no producer, so a key that comes from the matrix is one that it has passed
  // on. The last branch casts what is left to a KeyInputEvent: a new type in kEvents needs a
  // branch of its own before it.
  void ReceiveEvent(Event& ev, EventProducer* from) override {
    if (ev.GetType() == T_EV_Input_JoystickButton) {
      SDLIO::Leave();
    } else if (ev.GetType() == T_EV_LoopClicked) {
      const auto& click = static_cast<LoopClickedEvent&>(ev);
      if (click.down && !click.echo) clicked.push_back(click.loopid);
    } else if (from == &rig.im && static_cast<KeyInputEvent&>(ev).down) {
      keys.push_back(static_cast<KeyInputEvent&>(ev).keysym);
    }
  }
};

TEST_F(VideoTest, TheMusicianClicksTypesANameAndLeaves) {
  rig.AddLoop(1);
  SDLIO sdlio(app);
  VideoIO vid(app, rig.im, rig.screen);
  ASSERT_EQ(vid.activate(), 0);
  rig.im.Start();
  app.running = true;
  std::thread musician([&] {
    // The point (130, 40) lies in the box of place 1. The mouse stays there, and Type sends its
    // keys to the window under it.
    house::Run("xdotool search --sync --name Gyrelle mousemove 130 40 click 1");
    EXPECT_TRUE(house::WaitFor([&] { return !clicked.empty(); }));
    RenameLoopEvent rename;
    rename.loopid = 1;
    rig.Send(rename);
    // "Low & slow" loses its last letter to BackSpace, Up adds nothing, and Return stores the
    // name, for which the next line waits.
    Type("L o w space ampersand space s l o w BackSpace Up Return");
    EXPECT_TRUE(house::WaitFor([&] { return !GetName(1).empty(); }));
    rig.Send(ExitSessionEvent());
  });
  sdlio.run_sdl_thread();
  musician.join();
  vid.close();
  EXPECT_THAT(clicked, ElementsAre(1));
  EXPECT_EQ(GetName(1), "Low & slo");
}

TEST_F(VideoTest, ARenamingTakesTheKeysThatItNeeds) {
  rig.im.Start();
  const auto press = [&](int keysym, int unicode) {
    KeyInputEvent ev;
    ev.keysym = keysym;
    ev.unicode = unicode;
    ev.down = 1;
    rig.Send(ev);
    ev.down = ev.unicode = 0;
    rig.Send(ev);
  };
  std::string newname;
  const auto rename = [&](const std::string& name) { newname = name; };
  ItemRenamer& renamer = rig.screen.renamer;
  const ItemRenamer::Item item = uint64_t{5};

  // BackSpace removes both bytes of the last character, not one; the characters 0xe4 and 0x20ac
  // then go in as two and three bytes of UTF-8.
  renamer.Start(rig.im, item, "x\xc3\xa9", rename);
  press(SDLK_BACKSPACE, '\b');
  press('a', 0xe4);
  press(SDLK_SPACE, ' ');
  press(SDLK_UP, 0);
  press('b', 0x20ac);
  EXPECT_EQ(renamer.GetText(item), "x\xc3\xa4 \xe2\x82\xac");
  // A renaming that is under way isn't replaced: this start has no effect, and Return still ends
  // the first one.
  renamer.Start(rig.im, "another", "", rename);
  EXPECT_EQ(renamer.GetText("another"), std::nullopt);
  press(SDLK_RETURN, '\r');
  EXPECT_EQ(newname, "x\xc3\xa4 \xe2\x82\xac");
  // Space is part of the name and still reaches the listeners; Up only does the latter.
  EXPECT_THAT(keys, ElementsAre(SDLK_SPACE, SDLK_UP));

  // A name takes at most 511 bytes: of three y one fits, and the other two aren't passed on as
  // keys either.
  renamer.Start(rig.im, item, std::string(510, 'x'), rename);
  for (int i = 0; i < 3; ++i) press('y', 'y');
  EXPECT_EQ(renamer.GetText(item), std::string(510, 'x') + "y");
  press(SDLK_ESCAPE, 27);
  press('z', 'z');
  EXPECT_THAT(keys, ElementsAre(SDLK_SPACE, SDLK_UP, 'z'));
}

// The renaming hangs on the loop's serial, not on its slot: it survives the move from 1 to 3, with
// nothing typed yet, and ends when slot 3 is erased.
TEST_F(VideoTest, ANameThatIsTypedGoesWithItsLoop) {
  VideoIO vid(app, rig.im, rig.screen);
  ASSERT_EQ(vid.activate(), 0);
  const uint64_t serial = rig.AddLoop(1);
  RenameLoopEvent rename;
  rename.loopid = 1;
  rig.Send(rename);
  MoveLoopEvent move;
  move.oldloopid = 1;
  move.newloopid = 3;
  rig.Send(move);
  EXPECT_EQ(rig.screen.renamer.GetText(serial), "");
  EraseLoopEvent erase;
  erase.index = 3;
  rig.Send(erase);
  EXPECT_FALSE(rig.screen.renamer.GetItem());
}

// Place 1 shows loop 1, then loop 9 with the range 8 to 9, then nothing with 15 to 15, when place
// 0 shows 15. The hidden layout at the end gives no click.
TEST_F(VideoTest, CommandsSayWhatIsShown) {
  VideoIO vid(app, rig.im, rig.screen);
  ASSERT_EQ(vid.activate(), 0);
  EXPECT_EQ(vid.numhelppages, 2);
  Click(150, 50);
  VideoShowLoopEvent range;
  range.loopid = {8, 9};
  rig.Send(range);
  Click(150, 50);
  Click(250, 50);
  range.loopid = {15, 15};  // the second place is empty
  rig.Send(range);
  Click(150, 50);
  Click(50, 50);

  testing::internal::CaptureStdout();
  // With 16 triggers, 15 is the last loop. Each refused range leaves 15 to 15 in force, so the
  // click after the help pages still hits 15.
  for (const Range wrong : {Range{-1, 3}, Range{4, 3}, Range{15, 16}}) {
    range.loopid = wrong;
    rig.Send(range);
  }
  VideoShowHelpEvent help;
  for (const int page : {2, 3, -1, 0}) {
    help.page = page;
    rig.Send(help);
  }
  const std::string said = testing::internal::GetCapturedStdout();
  for (const char* const refused : {"-1>3", "4>3", "15>16", "help page - 3", "help page - -1"}) {
    EXPECT_THAT(said, HasSubstr(refused));
  }
  EXPECT_THAT(said, Not(HasSubstr("help page - 2")));
  Click(50, 50);

  VideoShowLayoutEvent hide;
  rig.Send(hide);
  Click(50, 50);
  EXPECT_THAT(clicked, ElementsAre(1, 9, 15, 15));
}

TEST_F(VideoTest, MissingFontsAreNamed) {
  rig.screen.fonts[2]->filename = "missing.ttf";
  testing::internal::CaptureStdout();
  EXPECT_EQ(VideoIO(app, rig.im, rig.screen).activate(), 1);
  EXPECT_THAT(testing::internal::GetCapturedStdout(), HasSubstr("share/gyrel/missing.ttf"));
  rig.screen.fonts.pop_back();
  testing::internal::CaptureStdout();
  EXPECT_EQ(VideoIO(app, rig.im, rig.screen).activate(), 1);
  EXPECT_THAT(testing::internal::GetCapturedStdout(), HasSubstr("no 'small' font"));
}

TEST_F(VideoTest, SomeKeysWorkWithoutBinding) {
  // Repeated presses add up, so F3 three times gives 9, while another key in between starts
  // afresh. F11 and the symbol 400 change nothing. F4 without Shift keeps the 10 of the case
  // before, so the order of the cases matters.
  const struct {
    std::vector<int> pressed;
    int mod, subdivide;
  } cases[] = {{{SDLK_F3}, KMOD_LSHIFT, 3},
               {{SDLK_F3, SDLK_F3, SDLK_F3}, KMOD_RSHIFT, 9},
               {{SDLK_F3, SDLK_F4, SDLK_F3}, KMOD_LSHIFT, 3},
               {{SDLK_F10, SDLK_F11}, KMOD_LSHIFT, 10},
               {{SDLK_F4}, 0, 10},
               {{400, SDLK_F5}, KMOD_LSHIFT, 5}};
  for (const auto& test : cases) {
    for (const int key : test.pressed) {
      SDL_Event event = {};
      event.type = SDL_KEYDOWN;
      event.key.keysym.sym = static_cast<SDLKey>(key);
      event.key.keysym.mod = static_cast<SDLMod>(test.mod);
      SDL_PushEvent(&event);
    }
    // Last in the queue, this button makes ReceiveEvent call SDLIO::Leave once the keys are
    // handled.
    SDL_Event last = {};
    last.type = SDL_JOYBUTTONDOWN;
    SDL_PushEvent(&last);
    SDLIO(app).run_sdl_thread();
    EXPECT_EQ(rig.loopmgr->subdivide, test.subdivide) << test.pressed[0];
  }
}

TEST(KeyNamesTest, AreThoseOfTheConfiguration) {
  const std::pair<const char*, int> keys[] = {{"", 0},           {"A", 0},
                                              {"nothing", 0},    {"a", SDLK_a},
                                              {"KP5", SDLK_KP5}, {"space", SDLK_SPACE},
                                              {"backquote", 39}, {"world95", 255},
                                              {"f15", SDLK_F15}, {"undo", SDLK_UNDO},
                                              {"nine", SDLK_9},  {"numlock", SDLK_NUMLOCK}};
  for (const auto& [name, symbol] : keys) {
    EXPECT_EQ(GetSDLKey(name), symbol) << name;
    // Several names lead to 0, so 0 has no name to give back.
    EXPECT_EQ(GetSDLName(symbol), symbol ? name : "");
  }
  EXPECT_EQ(GetSDLName(-1), "");
  EXPECT_EQ(GetSDLName(323), "");
}

}  // namespace
