// What the configuration puts on the screen: layouts of loops, displays, fonts and help.
#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "basics/relaxed.h"
#include "looper/events/gyrel_datatypes.h"
#include "looper/ui/gyrel_drawing.h"
#include "looper/ui/gyrel_expression.h"
#include "looper/ui/gyrel_renamer.h"

struct _TTF_Font;

class Browser;
class LoopTray;
class PatchBrowser;

// All positions and sizes are pixels. Flags and ranges that are atomic can be changed by events
// while the display draws.

enum Justify { J_Start, J_Centre, J_End };  ///< which part of a text lies at its position

class GyrFont {
 public:
  GyrFont() = default;
  ~GyrFont() { Close(); }
  GyrFont(const GyrFont&) = delete;
  GyrFont& operator=(const GyrFont&) = delete;

  std::string name;
  std::string filename;  ///< within the shared folder
  int size = 0;          ///< points, on a screen of kLines; it grows with the screen

  /// False when that is impossible, and says why. `lines` is the screen's height.
  bool Open(int lines);
  void Close();

  // In the display's thread. A font that isn't open draws nothing.

  int GetHeight() const;
  int GetWidth(std::string_view text) const;
  /// Draws one line and answers its width. What is wider than `maxwidth` is shortened, with an
  /// ellipsis.
  int Draw(SDL_Surface* surface, std::string_view text, int x, int y, Colour colour,
           Justify justifyx = J_Start, Justify justifyy = J_Start, int maxwidth = kNoLimit) const;
  /// A text that is being typed, with a blinking cursor behind it. When it is too long, its
  /// beginning is left out.
  void DrawTyped(SDL_Surface* surface, std::string_view text, int x, int y, Colour colour,
                 Colour cursor, int maxwidth) const;

  static constexpr int kLines = 480;
  static constexpr int kNoLimit = 1 << 20;

 private:
  struct FreeSurface {
    void operator()(SDL_Surface* surface) const;
  };
  using Picture = std::unique_ptr<SDL_Surface, FreeSurface>;

  SDL_Surface* GetPicture(std::string_view text, Colour colour, int maxwidth, bool keepend) const;

  _TTF_Font* font_ = nullptr;
  /// Most texts are the same in every frame.
  mutable std::unordered_map<std::string, Picture> pictures_;
};

/// Something that is drawn in each frame in which it is shown. The reader of the configuration
/// fills the fields in.
class GyrDisplay {
 public:
  virtual ~GyrDisplay() = default;

  /// In the display's thread.
  virtual void Draw(SDL_Surface* screen) = 0;

  int id = -1;
  ParsedExpression exp;
  const GyrFont* font = nullptr;
  std::string title;
  int xpos = 0, ypos = 0;
  Relaxed<bool> show = true;
};

class GyrDisplayText : public GyrDisplay {
 public:
  void Draw(SDL_Surface* screen) override;
};

/// The title, bright or dark.
class GyrDisplaySwitch : public GyrDisplay {
 public:
  void Draw(SDL_Surface* screen) override;
};

class GyrDisplayTextSwitch : public GyrDisplay {
 public:
  void Draw(SDL_Surface* screen) override;

  std::string text1, text0;
};

class GyrDisplayCircleSwitch : public GyrDisplay {
 public:
  void Draw(SDL_Surface* screen) override;

  int rad1 = 0, rad0 = 0;
  bool flash = false;

 private:
  bool prevnonz_ = false;
  double nonztime_ = 0;
};

enum CfgOrientation { O_Horizontal, O_Vertical };

class GyrDisplayBar : public GyrDisplay {
 public:
  void Draw(SDL_Surface* screen) override;

  CfgOrientation orient = O_Vertical;
  float barscale = 1;  ///< the length of a value of 1
  int thickness = 10;
};

class GyrDisplayBarSwitch : public GyrDisplayBar {
 public:
  void Draw(SDL_Surface* screen) override;

  ParsedExpression switchexp;
  int color = 1;
  bool calibrate = false;  ///< a mark at the value below
  float cval = 0;
};

/// A box of a loop's place, with the sides that have a line.
struct GyrLayoutBox {
  bool lineleft = false, linetop = false, lineright = false, linebottom = false;
  int left = 0, top = 0, right = 0, bottom = 0;

  bool Inside(int x, int y) const { return left <= x && x <= right && top <= y && y <= bottom; }
};

/// The place of a loop: the slot is the layout's first one plus `id`.
struct GyrLayoutElement {
  int id = 0;
  std::string name;
  int nxpos = 0, nypos = 0;
  int loopx = 0, loopy = 0;  ///< the centre of its picture
  int loopsize = 0;
  std::vector<GyrLayoutBox> geo;
};

struct GyrLayout {
  int id = 0;
  std::string name;
  int nxpos = 0, nypos = 0;
  Relaxed<Range> loopids = Range{0, -1};  ///< the slots shown; at first as many as it has places
  Relaxed<bool> show = true;
  bool showlabel = true, showelabel = true;
  std::vector<GyrLayoutElement> elems;

  /// Calls use(element, slot) for each place that is shown.
  template <typename Use>
  void ForPlaces(Use use) const {
    const Range range = loopids;
    for (size_t i = 0; i < elems.size() && static_cast<int>(i) <= range.hi - range.lo; ++i) {
      use(elems[i], range.lo + elems[i].id);
    }
  }
};

struct GyrHelpLine {
  std::string str, str2;  ///< left and right column
};

/// Read in by the main thread before the display starts. Everything on the screen shares it.
struct GyrScreen {
  int vsize[2] = {640, 480};
  int vdelay = 50000;  ///< microseconds between frames

  std::vector<std::unique_ptr<GyrFont>> fonts;
  std::vector<std::unique_ptr<GyrLayout>> layouts;
  std::vector<std::unique_ptr<GyrDisplay>> displays;
  std::vector<GyrHelpLine> help;

  ItemRenamer renamer;

  /// The name of the slot's place; empty when none of the layouts has it.
  std::string_view GetPlaceName(int slot) const;

  // Among the displays; null when there is none.
  Browser* loop_browser = nullptr;
  Browser* scene_browser = nullptr;
  LoopTray* loop_tray = nullptr;
  PatchBrowser* patch_browser = nullptr;
};
