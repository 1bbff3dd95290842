/*
 * Turns the video section into the screen's settings, fonts, displays and layouts, and prints what
 * it takes over. The nodes are read once, in the order of the file, and each result goes straight
 * into the screen. Fractions are multiplied by vsize on the spot, so a resolution has to stand
 * before the displays and layouts that it should apply to. A font likewise has to stand before the
 * displays that name it. Displays truncate their positions to pixels, while layouts round them
 * through a Frame.
 */
#include <algorithm>
#include <array>
#include <cmath>
#include <cstdio>

#include "basics/number_text.h"
#include "looper/ui/gyrel_browsers.h"
#include "looper/ui/gyrel_configfile.h"
#include "looper/ui/gyrel_configreader.h"

namespace {

std::string GetText(const xmlNode& element, const char* name) {
  return GetAttribute(element, name).value_or("");
}

/// Prints the text when the flag is set.
bool GetFlag(const xmlNode& element, const char* name, bool missing, const char* text) {
  // `missing` counts only when the attribute is absent. One that is there but begins with no
  // number, such as "yes", reads as 0 and clears the flag.
  const bool flag = GetNumber<int>(element, name).value_or(missing) != 0;
  if (flag) std::printf("%s", text);
  return flag;
}

/// The attribute's first numbers; nothing when it has fewer.
template <size_t count>
std::optional<std::array<double, count>> GetNumbers(const xmlNode& element, const char* name) {
  // An absent attribute becomes one empty part and thus a single 0, which is too few for the pairs
  // and fours asked for here. Surplus numbers are ignored: "1,2,3" read as a pair gives 1 and 2.
  const std::vector<double> numbers = ExtractArray<double>(GetText(element, name));
  if (numbers.size() < count) return {};
  std::array<double, count> first;
  std::copy_n(numbers.begin(), count, first.begin());
  return first;
}

/// Toward zero. SDL's coordinates have 16 bits.
int Cut(double pixels) { return static_cast<int>(std::clamp(pixels, -32768.0, 32767.0)); }
// Edges that two boxes share come out on the same pixel when they are computed from the same
// fraction. The rounding comes first, because Cut alone would drop the fraction of a pixel.
int Round(double pixels) { return Cut(std::round(pixels)); }

/// Where the fractions of an element's attributes lie on the screen.
struct Frame {
  // Starts as the whole screen. The size is copied, so a later change of vsize doesn't reach an
  // existing frame.
  explicit Frame(const GyrScreen& screen) : width(screen.vsize[0]), height(screen.vsize[1]) {}

  // With x at 64 and a width of 320, a fraction of 0.5 gives 224. Fractions below 0 or above 1 are
  // allowed and lie outside of the frame.
  int X(double fraction) const { return Round(x + fraction * width); }
  int Y(double fraction) const { return Round(y + fraction * height); }

  double x = 0, y = 0;   ///< of 0,0
  double width, height;  ///< of 1,1
};

/// Of a loop's picture: none is larger than the screen.
int LimitSize(int size, const GyrScreen& screen) {
  // A circle has to fit both ways, hence the shorter side. A negative size becomes 0.
  return std::clamp(size, 0, std::min(screen.vsize[0], screen.vsize[1]));
}

void ReadVar(const xmlNode& var, GyrScreen& screen) {
  if (const auto size = GetNumbers<2>(var, "resolution")) {
    const int width = Cut((*size)[0]), height = Cut((*size)[1]);
    constexpr int kMin = 64, kMax = 16384;
    // Both sides have to lie from 64 to 16384. Otherwise neither is taken over, and the line
    // printed below shows the resolution that stays in force.
    if (std::min(width, height) < kMin || std::max(width, height) > kMax) {
      PrintWarning("*** INIT: WARNING: Invalid resolution: (%d,%d)\n", width, height);
    } else {
      screen.vsize[0] = width;
      screen.vsize[1] = height;
    }
    std::printf("CONFIG: Starting with (%d,%d) resolution.\n", screen.vsize[0], screen.vsize[1]);
  }
  if (const auto delay = GetNumber<int>(var, "videodelay")) {
    // Limited before the multiplication, so that the microseconds fit an int: at most 10,000,000.
    const int milliseconds = std::clamp(*delay, 0, 10000);
    std::printf("CONFIG: Video delay: %d ms\n", milliseconds);
    screen.vdelay = milliseconds * 1000;
  }
}

void ReadFont(const xmlNode& element, GyrScreen& screen) {
  auto font = std::make_unique<GyrFont>();
  font->name = GetText(element, "name");
  font->filename = GetText(element, "file");
  font->size = GetNumber<int>(element, "size").value_or(0);
  std::printf("CONFIG: New onscreen font: %s: %s (%d pt)\n", font->name.c_str(),
              font->filename.c_str(), font->size);
  // The vector owns the fonts through pointers, so a font stays at its address when the vector
  // grows. Displays rely on that, as they keep the plain pointer that FindFont gives them.
  screen.fonts.push_back(std::move(font));
}

// Only "horizontal" changes the orientation; otherwise the bar keeps the one it was made with. The
// orientation has to be settled first, since it decides which side of the screen each measure
// refers to.
void ReadBar(const xmlNode& element, GyrDisplayBar& bar, const GyrScreen& screen) {
  const auto orientation = GetAttribute(element, "orientation");
  if (orientation == "horizontal") {
    bar.orient = O_Horizontal;
    std::printf("(horizontal) ");
  } else if (orientation == "vertical") {
    std::printf("(vertical) ");
  } else if (orientation) {
    std::printf("(invalid bar orient: '%s') ", orientation->c_str());
  }
  // Index of the screen's side that the bar runs along; 1 - along is the other one. On 640x480, a
  // horizontal bar with a barscale of 0.5 and a thickness of 0.25 gets 320 and 120, a vertical one
  // 240 and 160.
  const int along = bar.orient == O_Horizontal ? 0 : 1;
  // Without the attribute, the bar's initial scale is still a fraction and is multiplied as well.
  // A thickness that isn't given stays as it was.
  bar.barscale = GetNumber<float>(element, "barscale").value_or(bar.barscale) * screen.vsize[along];
  std::printf("barscale %s ", NumberText(bar.barscale, 2).c_str());
  if (const auto thickness = GetNumber<double>(element, "thickness")) {
    bar.thickness = Cut(*thickness * screen.vsize[1 - along]);
    std::printf("thickness %d ", bar.thickness);
  }
}

void ReadBarSwitch(const xmlNode& element, GyrDisplayBarSwitch& bar, InputMatrix& im) {
  if (const auto color = GetNumber<int>(element, "color")) {
    bar.color = *color;
    std::printf(" color %d ", bar.color);
  }
  if (const auto value = GetNumber<float>(element, "calibrate")) {
    bar.calibrate = true;
    bar.cval = *value;
    std::printf(" calibrate %s ", NumberText(bar.cval, 2).c_str());
  }
  if (const auto text = GetAttribute(element, "switchvar")) {
    // Kept as an expression and not evaluated here, unlike a display's id.
    bar.switchexp = im.ParseExpression(*text);
    std::printf(" switch-expression: %s", bar.switchexp.GetText().c_str());
  }
}

/// Null when there is one already.
template <typename Class, typename... Arguments>
std::unique_ptr<BrowserDisplay> Create(Class*& place, Arguments... arguments) {
  // `place` is the screen's own pointer to its one browser of this kind. The caller gets the
  // ownership, and `place` keeps a borrowed pointer to the same object, which holds as long as the
  // display does. If it is already set, nothing is created and the first browser stays.
  if (place) return {};
  auto browser = std::make_unique<Class>(arguments...);
  place = browser.get();
  return browser;
}

std::unique_ptr<GyrDisplay> CreateBrowser(const xmlNode& element, ConfigFile& config) {
  GyrScreen& screen = config.screen;
  // The type is an expression, so it may be written with variables. It is evaluated once, without
  // an event.
  const auto type = static_cast<int32_t>(
      config.im.ParseExpression(GetText(element, "browsetype")).Evaluate(nullptr));
  const char* const name = GetTypeName(static_cast<BrowserItemType>(type));
  std::printf("(browser) type: %s ", name);

  std::unique_ptr<BrowserDisplay> browser;
  switch (type) {
    case B_Loop_Tray:
      browser = Create(screen.loop_tray);
      break;
    case B_Loop:
      browser = Create(screen.loop_browser, B_Loop);
      break;
    case B_Scene:
      browser = Create(screen.scene_browser, B_Scene);
      break;
    case B_Patch:
      browser = Create(screen.patch_browser);
      break;
    case B_Scene_Tray:  // nothing to show yet
      std::puts("");
      return {};
    default:
      std::printf("BROWSER: Invalid browsetype %d!\n", type);
      return {};
  }
  // The invalid types have returned above, so null can only mean that Create found the place
  // taken.
  if (!browser) {
    PrintWarning("\n*** INIT: WARNING: Duplicate browser of type: '%s'\n", name);
    return {};
  }

  browser->xpand = GetNumber<int>(element, "xpand").value_or(0) != 0;
  browser->xpand_delay = GetNumber<float>(element, "xdelay").value_or(browser->xpand_delay);
  const Frame frame(screen);
  // The corners are set together or not at all: with fewer than four numbers the browser keeps its
  // initial box.
  if (const auto box = GetNumbers<4>(element, "xbox")) {
    browser->xpand_x1 = frame.X((*box)[0]);
    browser->xpand_y1 = frame.Y((*box)[1]);
    browser->xpand_x2 = frame.X((*box)[2]);
    browser->xpand_y2 = frame.Y((*box)[3]);
  }
  std::printf("xpand: %d xdelay: %s xpand_box: (%d,%d)-(%d,%d) ", browser->xpand,
              NumberText(browser->xpand_delay, 6).c_str(), browser->xpand_x1, browser->xpand_y1,
              browser->xpand_x2, browser->xpand_y2);
  if (type == B_Loop_Tray) {
    const double size = GetNumber<double>(element, "loopsize").value_or(0);
    // The frame begins at 0, so X works as a plain length here: a fraction of the width, limited
    // by the shorter side. On 640x480, 0.1 gives 64, and 0.9 gives 576, cut to 480.
    screen.loop_tray->loopsize = LimitSize(frame.X(size), screen);
  }
  if (type == B_Patch) {
    // screen.patch_browser is the browser just created, under its own type; `browser` knows it
    // only as a BrowserDisplay.
    for (PatchBank& bank : ReadPatchBanks(element)) screen.patch_browser->PB_Add(std::move(bank));
  }
  return browser;
}

/// Null when the display is left out, which has been said.
std::unique_ptr<GyrDisplay> CreateDisplay(const xmlNode& element, ConfigFile& config) {
  // Sets just what is particular to the type; ReadDisplay then adds the attributes that the types
  // have in common. The printed pieces continue the line that ReadDisplay began, so the order of
  // the calls is also the order of the text.
  const GyrScreen& screen = config.screen;
  const std::string type = GetText(element, "type");
  if (type == "browser") return CreateBrowser(element, config);
  if (type == "text") {
    std::printf("(text) ");
    return std::make_unique<GyrDisplayText>();
  }
  if (type == "switch") {
    std::printf("(switch) ");
    return std::make_unique<GyrDisplaySwitch>();
  }
  if (type == "circle-switch") {
    auto display = std::make_unique<GyrDisplayCircleSwitch>();
    // Both radii are fractions of the screen's width, whatever its height: 0.05 of 640 gives 32.
    display->rad1 = Cut(GetNumber<double>(element, "size1").value_or(0) * screen.vsize[0]);
    display->rad0 = Cut(GetNumber<double>(element, "size0").value_or(0) * screen.vsize[0]);
    std::printf("(circle-switch) size1 %d size0 %d ", display->rad1, display->rad0);
    display->flash = GetFlag(element, "flash", false, "(flashing) ");
    return display;
  }
  if (type == "text-switch") {
    auto display = std::make_unique<GyrDisplayTextSwitch>();
    display->text1 = GetText(element, "text1");
    display->text0 = GetText(element, "text0");
    std::printf("(text-switch) '%s' '%s' ", display->text1.c_str(), display->text0.c_str());
    return display;
  }
  if (type == "bar") {
    std::printf("(bar) ");
    auto display = std::make_unique<GyrDisplayBar>();
    ReadBar(element, *display, screen);
    return display;
  }
  if (type == "bar-switch") {
    std::printf("(bar-switch) ");
    auto display = std::make_unique<GyrDisplayBarSwitch>();
    // A bar-switch takes the attributes of a plain bar first and then its own.
    ReadBar(element, *display, screen);
    ReadBarSwitch(element, *display, config.im);
    return display;
  }
  std::printf("(invalid display type: '%s')\n", type.c_str());
  return {};
}

// The first font of that name wins. Fonts further down in the file aren't known yet and give null.
const GyrFont* FindFont(const GyrScreen& screen, const std::string& name) {
  for (const auto& font : screen.fonts) {
    if (font->name == name) return font.get();
  }
  return nullptr;
}

void ReadDisplay(const xmlNode& element, ConfigFile& config) {
  GyrScreen& screen = config.screen;
  std::printf("CONFIG: New onscreen display: ");
  std::unique_ptr<GyrDisplay> display = CreateDisplay(element, config);
  // Nothing has been added to the screen's displays at this point, so a display that is left out
  // needs no cleaning up.
  if (!display) return;
  if (const auto title = GetAttribute(element, "title")) {
    display->title = *title;
    std::printf("'%s' ", title->c_str());
  }
  if (const auto pos = GetNumbers<2>(element, "pos")) {
    display->xpos = Cut((*pos)[0] * screen.vsize[0]);
    display->ypos = Cut((*pos)[1] * screen.vsize[1]);
    std::printf("@ (%d,%d) ", display->xpos, display->ypos);
  }
  display->show = GetFlag(element, "show", true, "(show) ");
  if (const auto font = GetAttribute(element, "font")) {
    display->font = FindFont(screen, *font);
    // A display with an unknown font is kept, with a null font. Both formats take the name as
    // their one argument.
    std::printf(display->font ? "(font: %s) " : "(ERR: no font named '%s'!) ", font->c_str());
  }
  if (const auto id = GetAttribute(element, "id")) {
    // The id is fixed now, from the values that its variables have at this moment. The expression
    // of "var" below is stored instead, so that it can be evaluated again later.
    display->id = static_cast<int32_t>(config.im.ParseExpression(*id).Evaluate(nullptr));
    std::printf("(id: %d) ", display->id);
  }
  if (const auto text = GetAttribute(element, "var")) {
    display->exp = config.im.ParseExpression(*text);
    std::printf("\n   expression: %s", display->exp.GetText().c_str());
  }
  std::puts("");
  // Only the ownership moves, not the object, so the screen's borrowed browser pointers stay
  // valid.
  screen.displays.push_back(std::move(display));
}

GyrLayoutBox ReadBox(const xmlNode& element, const Frame& frame) {
  GyrLayoutBox box;
  const std::string outline = GetText(element, "outline");
  // The letters may come in any order but have to be capitals: "TL" draws the top and the left
  // side, and a missing outline draws none.
  const auto has = [&](char side) { return outline.find(side) != outline.npos; };
  box.lineleft = has('L');
  box.linetop = has('T');
  box.lineright = has('R');
  box.linebottom = has('B');
  if (const auto pos = GetNumbers<4>(element, "pos")) {
    box.left = frame.X((*pos)[0]);
    box.top = frame.Y((*pos)[1]);
    box.right = frame.X((*pos)[2]);
    box.bottom = frame.Y((*pos)[3]);
  }
  std::printf("    Box: outline (L%d,T%d,R%d,B%d) dim (%d,%d)-(%d,%d) \n", box.lineleft,
              box.linetop, box.lineright, box.linebottom, box.left, box.top, box.right, box.bottom);
  return box;
}

GyrLayoutElement ReadElement(const xmlNode& node, const Frame& layout, GyrScreen& screen) {
  GyrLayoutElement element;
  element.id = GetNumber<int>(node, "id").value_or(0);
  element.name = GetText(node, "name");
  // A copy, since the base shifts this element alone; the next one starts from the layout's frame
  // again.
  Frame frame = layout;
  if (const auto base = GetNumbers<2>(node, "base")) {
    // The base moves the origin by fractions of the layout and leaves the size alone. In a layout
    // at 64 that is 320 wide, a base of 0.5 puts the origin at 224, and an x of 0.25 then lies at
    // 304.
    frame.x += (*base)[0] * frame.width;
    frame.y += (*base)[1] * frame.height;
  }
  if (const auto pos = GetNumbers<2>(node, "namepos")) {
    element.nxpos = frame.X((*pos)[0]);
    element.nypos = frame.Y((*pos)[1]);
  }
  if (const auto pos = GetNumbers<2>(node, "looppos")) {
    element.loopx = frame.X((*pos)[0]);
    element.loopy = frame.Y((*pos)[1]);
  }
  // A loop is round, so it can't follow a layout that is scaled differently in width and height.
  // The smaller scale counts: with scales of 0.5 and 0.8 on 640x480, a loopsize of 0.25 gives 0.25
  // * 0.5 * 480 = 60 pixels.
  const double scale = std::min(frame.width / screen.vsize[0], frame.height / screen.vsize[1]);
  element.loopsize = LimitSize(Cut(GetNumber<double>(node, "loopsize").value_or(0) * scale *
                                   std::min(screen.vsize[0], screen.vsize[1])),
                               screen);
  std::printf("  Element: #%d '%s' @ (%d,%d) Name@ (%d,%d) looppos (%d,%d) loopsize %d \n",
              element.id, element.name.c_str(), frame.X(0), frame.Y(0), element.nxpos,
              element.nypos, element.loopx, element.loopy, element.loopsize);
  for (const xmlNode* child = node.children; child; child = child->next) {
    CheckForHelp(*child, screen);
    if (IsElement(*child, "box")) element.geo.push_back(ReadBox(*child, frame));
  }
  return element;
}

void ReadLayout(const xmlNode& node, GyrScreen& screen) {
  auto layout = std::make_unique<GyrLayout>();
  layout->id = GetNumber<int>(node, "id").value_or(0);
  std::printf("CONFIG: New onscreen loop layout: #%d ", layout->id);
  layout->show = GetFlag(node, "show", true, "(show) ");
  layout->showlabel = GetFlag(node, "label", true, "(label) ");
  layout->showelabel = GetFlag(node, "elabel", true, "(label elements) ");
  layout->name = GetText(node, "name");

  const auto scale = GetNumbers<2>(node, "scale").value_or(std::array{1.0, 1.0});
  const auto pos = GetNumbers<2>(node, "pos").value_or(std::array{0.0, 0.0});
  Frame frame(screen);
  // The position is a fraction of the whole screen, so it is computed while the frame still has
  // the screen's size.
  frame.x = pos[0] * frame.width;
  frame.y = pos[1] * frame.height;
  // Has to come before the scaling below: the name's place is measured from the layout's position
  // in fractions of the unscaled screen. On a width of 640, a pos of 0.1 and a namepos of 0.5 give
  // 384, also with a scale of 0.5.
  if (const auto namepos = GetNumbers<2>(node, "namepos")) {
    layout->nxpos = frame.X((*namepos)[0]);
    layout->nypos = frame.Y((*namepos)[1]);
  }
  frame.width *= scale[0];
  frame.height *= scale[1];
  std::printf("'%s' scale (%s,%s) @ (%d,%d) Name@ (%d,%d) \n", layout->name.c_str(),
              NumberText(scale[0], 2).c_str(), NumberText(scale[1], 2).c_str(), frame.X(0),
              frame.Y(0), layout->nxpos, layout->nypos);
  for (const xmlNode* child = node.children; child; child = child->next) {
    CheckForHelp(*child, screen);
    if (IsElement(*child, "element")) layout->elems.push_back(ReadElement(*child, frame, screen));
  }
  // The range includes both ends and counts the elements, whatever ids they have: three elements
  // give 0 to 2, and none gives 0 to -1.
  layout->loopids = Range{0, static_cast<int32_t>(layout->elems.size()) - 1};
  screen.layouts.push_back(std::move(layout));
}

}  // namespace

// Elements with other names are passed over without a message. Comments are nodes too, which is
// why CheckForHelp sees every child here.
void ConfigureVideo(const xmlNode& video, ConfigFile& config) {
  for (const xmlNode* node = video.children; node; node = node->next) {
    CheckForHelp(*node, config.screen);
    if (IsElement(*node, "var")) ReadVar(*node, config.screen);
    if (IsElement(*node, "font")) ReadFont(*node, config.screen);
    if (IsElement(*node, "display")) ReadDisplay(*node, config);
    if (IsElement(*node, "layout")) ReadLayout(*node, config.screen);
  }
}
