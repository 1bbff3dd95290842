/*
 * Drives the browsers and the loop tray through a rig that has an event manager and a screen but
 * no window. Events are addressed to browser 7, and the result is read back from outside: by
 * starting a rename to learn the current file, or by comparing pixels with a text drawn
 * separately. The fixture also listens for clicks on loops, which the tray test collects.
 */
#include "looper/ui/gyrel_browsers.h"

#include <SDL/SDL_ttf.h>
#include <gtest/gtest.h>

#include <cstring>

#include "looper/ui/tests/screen_rig.h"

namespace {

using Surface = std::unique_ptr<SDL_Surface, decltype(&SDL_FreeSurface)>;

Surface MakeSurface() {
  return {SDL_CreateRGBSurface(SDL_SWSURFACE, 640, 480, 32, 0xff0000, 0xff00, 0xff, 0),
          SDL_FreeSurface};
}

class BrowserTest : public testing::Test, EventListener {
 protected:
  BrowserTest() {
    TTF_Init();
    font->Open(480);
    app.emg->ListenEvent(this, nullptr, T_EV_LoopClicked);
  }
  ~BrowserTest() override {
    app.emg->UnlistenEvent(this, nullptr, T_EV_LoopClicked);
    // The fonts must be closed while SDL_ttf is still running, so this comes before TTF_Quit.
    for (const auto& its : rig.screen.fonts) its->Close();
    TTF_Quit();
  }

  void Move(int adjust, int jumpadjust = 0) {
    BrowserMoveToItemEvent move;
    move.browserid = 7;
    move.adjust = adjust;
    move.jumpadjust = jumpadjust;
    rig.Send(move);
  }
  /// The file at the cursor: the one that a rename would begin with.
  std::string GetCurrent() {
    // The renamer is cancelled after each look, so that an open rename doesn't remain for the next
    // step. Without a current file no rename begins, and the answer is empty.
    BrowserRenameItemEvent rename;
    rename.browserid = 7;
    rig.Send(rename);
    const auto item = rig.screen.renamer.GetItem();
    rig.screen.renamer.Cancel();
    return item ? std::get<std::string>(*item) : "";
  }
  bool Shows(GyrDisplay& display, const std::string& text) {
    const Surface shown = MakeSurface(), expected = MakeSurface();
    display.Draw(shown.get());
    font->Draw(expected.get(), text, display.xpos, display.ypos, kLabelColour);
    // The whole surface is compared, so anything drawn beside the expected text fails too. At four
    // bytes a pixel a row has no padding, which makes this size exact.
    return std::memcmp(shown->pixels, expected->pixels, 640 * 480 * 4) == 0;
  }

  // The two members below point into the rig, so it has to be declared before them.
  ScreenRig rig;
  Gyrel& app = rig.app;
  GyrFont* const font = rig.screen.fonts[0].get();
  std::vector<int> clicked;

 private:
  void ReceiveEvent(Event& ev, EventProducer*) override {
    clicked.push_back(static_cast<LoopClickedEvent&>(ev).loopid);
  }
};

TEST_F(BrowserTest, MovesByFilesAndByGroups) {
  Browser browser(B_Loop);
  browser.id = 7;
  browser.font = font;
  browser.Setup(app, rig.im, rig.screen);
  EXPECT_EQ(GetCurrent(), "");
  // Moving in an empty browser has to be harmless.
  Move(1);

  // Three groups: a and b, made within an hour; c, which has a name; d and e.
  browser.SetFiles({{"e", 1000, "", true},
                    {"a", 90000, "", true},
                    {"c", 89000, "chorus", false},
                    {"b", 89900, "", true},
                    {"d", 1100, "", true}});
  // The newest file comes first, so the order is a, b, c, d, e. A jump goes to the first file of a
  // group and stops at the outer groups. It is done before the single steps: from c, a jump of -1
  // and a step of 1 go to a and then b, while the other order would end at c. The largest and
  // smallest integers stop at the ends and must not overflow.
  const struct {
    int adjust, jumpadjust;
    const char* current;
  } moves[] = {{0, 0, "a"}, {-1, 0, "a"},        {2, 0, "c"},        {-1, 0, "b"}, {0, 1, "c"},
               {0, 5, "d"}, {0, 1, "d"},         {1, 0, "e"},        {9, 0, "e"},  {0, 0, "e"},
               {0, 1, "e"}, {0, -1, "c"},        {1, -1, "b"},       {0, -1, "a"}, {0, -9, "a"},
               {1, 2, "e"}, {INT32_MIN, 0, "a"}, {INT32_MAX, 0, "e"}};
  for (const auto& move : moves) {
    Move(move.adjust, move.jumpadjust);
    EXPECT_EQ(GetCurrent(), move.current) << move.adjust << " " << move.jumpadjust;
  }

  // The cursor stays on its file, and one that is saved again between its neighbours.
  browser.AddFile({"f", 95000, "", true});
  // Although e is now the newest, it keeps its place after d, as the step back below shows. The
  // new f stands at the front, so index 1 is a.
  browser.AddFile({"e", 96000, "today", true});
  EXPECT_EQ(GetCurrent(), "e");
  EXPECT_TRUE(Shows(browser, "loop-today"));
  Move(-1);
  EXPECT_EQ(GetCurrent(), "d");
  BrowserMoveToItemAbsoluteEvent absolute;
  absolute.browserid = 7;
  absolute.idx = 1;
  rig.Send(absolute);
  EXPECT_EQ(GetCurrent(), "a");

  // A name that nobody gave isn't offered for editing; one that the user gave is.
  Move(2);
  browser.ItemRenamedOnDisk("c", {"c2", 89000, "the chorus", false});
  // It must not open the renamer, and the next event, with the right id, must.
  rig.Send(BrowserRenameItemEvent());  // of another browser
  BrowserRenameItemEvent rename;
  rename.browserid = 7;
  rig.Send(rename);
  EXPECT_EQ(rig.screen.renamer.GetText("c2"), "the chorus");
  rig.screen.renamer.Cancel();
}

TEST_F(BrowserTest, EachPatchBankKeepsItsPlace) {
  PatchBrowser browser;
  browser.id = 7;
  browser.font = font;
  const auto make_bank = [](const std::string& name) {
    PatchBank bank;
    for (int i = 0; i < 3; ++i) {
      PatchItem& patch = bank.items.emplace_back();
      patch.name = name;
      patch.id = i;
    }
    return bank;
  };
  // A bank that is added at the end becomes the current one, before Setup as well as after it.
  browser.PB_Add(make_bank("first"));  // before it is set up
  browser.Setup(app, rig.im, rig.screen);
  browser.PB_Add(make_bank("second"));
  EXPECT_EQ(browser.num_pb, 2);
  EXPECT_TRUE(Shows(browser, "00: second"));
  Move(2);
  EXPECT_TRUE(Shows(browser, "02: second"));

  PatchBrowserMoveToBankEvent next;
  rig.Send(next);  // there is none
  EXPECT_TRUE(Shows(browser, "02: second"));
  // The second bank was left at its third patch, while the first one still stands at 0.
  next.direction = -1;
  rig.Send(next);
  EXPECT_TRUE(Shows(browser, "00: first"));
  browser.PB_AddBegin(make_bank("zeroth"));
  EXPECT_TRUE(Shows(browser, "00: zeroth"));

  // The new front bank moves the others up by one. The second bank, now at index 2, still
  // remembers patch 2, and an index outside of 0 to 2 shows bank 0.
  const std::pair<int, const char*> shown[] = {
      {1, "00: first"}, {2, "02: second"}, {3, "00: zeroth"}, {-1, "00: zeroth"}};
  for (const auto& [index, text] : shown) {
    PatchBrowserMoveToBankByIndexEvent by_index;
    by_index.index = index;
    rig.Send(by_index);
    EXPECT_TRUE(Shows(browser, text)) << index;
  }
}

TEST_F(BrowserTest, TheTrayIsMovedResizedAndClicked) {
  LoopTray tray;
  tray.font = font;
  tray.loopsize = 64;
  tray.xpand = true;
  tray.xpos = 600;
  tray.Setup(app, rig.im, rig.screen);  // with a border of 10 pixels
  rig.AddLoop(2);
  rig.AddLoop(5);

  // Answers whether the tray took the press, which is how a caller knows if the click is still
  // free for others.
  const auto press = [&](int x, int y, bool down = true) {
    MouseButtonInputEvent ev;
    ev.button = 1;
    ev.down = down;
    ev.x = x;
    ev.y = y;
    return tray.MouseButton(ev);
  };
  const auto move = [&](int x, int y) {
    MouseMotionInputEvent ev;
    ev.x = x;
    ev.y = y;
    return tray.MouseMotion(ev);
  };
  // Each drag starts from the rectangle 100, 100, 400, 300. An edge moves in one direction, so the
  // top ignores dx, while a corner moves in both: the press at x 130 still counts as the corner,
  // the one at 140 doesn't. Pulling the right side by -400 would turn the tray inside out, so it
  // stays at 400.
  const struct {
    int x, y, dx, dy;
    std::vector<int> rectangle;
  } drags[] = {
      {300, 250, -50, 20, {50, 120, 350, 320}},   // the empty middle
      {140, 102, 9, 30, {100, 130, 400, 300}},    // the top
      {130, 102, 9, 30, {109, 130, 400, 300}},    // near a corner
      {395, 200, -400, 9, {100, 100, 400, 300}},  // never smaller than its border
      {395, 299, 10, -20, {100, 100, 410, 280}}, {102, 200, 20, 0, {120, 100, 400, 300}},
  };
  for (const auto& drag : drags) {
    tray.xpand_x1 = 100, tray.xpand_y1 = 100, tray.xpand_x2 = 400, tray.xpand_y2 = 300;
    tray.Draw(MakeSurface().get());
    EXPECT_TRUE(press(drag.x, drag.y));
    EXPECT_TRUE(move(drag.x + drag.dx, drag.y + drag.dy));
    EXPECT_TRUE(press(0, 0, false));
    // After the release a motion is no longer taken, and the rectangle must stay as it is.
    EXPECT_FALSE(move(0, 0));
    EXPECT_EQ((std::vector{tray.xpand_x1, tray.xpand_y1, tray.xpand_x2, tray.xpand_y2}),
              drag.rectangle)
        << drag.x << " " << drag.y;
  }

  // The highest slot comes first.
  tray.xpand_x1 = 100, tray.xpand_x2 = 400;
  // The last drag changed just the x values, so y is at 100 to 300 already. The first loop's
  // middle is 100 + 10 for the border + 32, half a loop, which is 142.
  tray.Draw(MakeSurface().get());
  EXPECT_TRUE(press(142, 142));
  EXPECT_TRUE(press(142, 142, false));
  // This press is never released and still gives its click, so the press alone is what counts.
  EXPECT_TRUE(press(216, 142));
  EXPECT_EQ(clicked, (std::vector{5, 2}));

  EXPECT_TRUE(press(605, 5));  // closes it
  // A closed tray must let the press through, though it lies where a loop was shown.
  EXPECT_FALSE(press(142, 142));
  EXPECT_EQ(clicked.size(), 2u);
}

}  // namespace
