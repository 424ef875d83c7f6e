#pragma once

#include <array>
#include <cstdint>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "frameworklib/core/exchange/subscribers.h"
#include "frameworklib/ui/controls/control.h"
#include "frameworklib/ui/drawing/dc.h"
#include "platform/threads/shared.h"

class TWFpage;
class TWFparm;
class TWFwnd;
struct TWFink;
enum class TWFlook;

/// A control on the screen: a label, button, field, scroll bar or lamp. Its id is at once its place among the
/// panel's widgets, the command that it sends, and the parameter that it shows and edits.
///
/// Every operation redraws the widget where that changes what it shows, under its window's drawing lock, so
/// that commands on other threads may call them too. While a window is being built (not ready) the GUI
/// thread's changes wait for its RedrawWidgets. A widget with id 0 answers to nothing.
class TWFwidget {
 public:
  TWFwidget() = default;
  TWFwidget(const TWFwidget&) = delete;
  TWFwidget& operator=(const TWFwidget&) = delete;

  // Called by the window that shows it.
  void Create(TWFwnd& window, const TWFcontrol& control);
  /// Like Create, but without place, caption and icon: for a page that is built out of sight.
  void Attach(TWFwnd& window, const TWFcontrol& control);
  /// Gives the widget its window for good, and the word that tells that it is pressed. Called before other
  /// threads see the widget.
  void Install(TWFwnd& window, plat::Shared<std::uint8_t>& pressed);
  /// Hides the widget without drawing: the screen keeps it until something else is drawn there.
  void ClearVisible();
  void SyncState();

  // What it shows.
  /// Formats as printf does. A field that is bound to a parameter also writes the parameter; other kinds
  /// translate the text.
  int SetText(const char* format, ...) __attribute__((format(printf, 2, 3)));
  /// Shows the text without formatting it, and leaves the parameter alone: for read-outs whose control has
  /// one.
  void ShowText(std::string_view text);
  void SetCaption(std::string_view text, bool force);
  void RefreshValue();
  void Enable(bool enable);
  void Show(bool show);
  void SetState(int state);
  void SetStateEx(int state, int ledColour, bool blink);
  void SetIcon(std::string_view name, bool blink);  ///< empty: none
  void ModifyStyle(std::uint32_t set, std::uint32_t clear);
  void SetTextColor(int red, int green, int blue);
  void SetFillColor(int red, int green, int blue, int alpha);  ///< red below 0: none
  /// Columns for the parts of a caption that '|' separates.
  struct Column {
    int width = 0;      ///< 0: the rest
    int alignment = 0;  ///< 0 left, 1 centre, 2 right
    bool operator==(const Column&) const = default;
  };
  void SetColumns(std::vector<Column> columns);
  void SetMargins(int x, int y);
  /// Faces of its own: the pictures "NAME_disabled", "NAME_enabled", "NAME_pressed" and "NAME_hilight".
  void LoadStateImages(std::string_view name);

  [[nodiscard]] int State() const;
  [[nodiscard]] bool IsPressed() const { return *pressed_ != 0; }
  [[nodiscard]] bool IsVisible() const;
  [[nodiscard]] bool IsEnabled() const;
  [[nodiscard]] bool IsAccessible() const;  ///< to the operator who is logged in
  [[nodiscard]] std::string GetCaption() const;
  [[nodiscard]] std::string GetRawCaption() const;
  [[nodiscard]] std::string GetValueText() const;
  [[nodiscard]] std::string GetIconName() const;
  /// True when the caption, as last drawn, was too wide even in the smallest font. Under the drawing lock.
  [[nodiscard]] bool IsCaptionCut() const { return isCaptionCut_; }

  // Input, from its window. GUI thread.
  void OnPress(int x, int y);
  void OnMouseMove(int x, int y);
  void OnRelease(bool remote);
  void OnRepeat() { Activate(false); }
  void Activate(bool remote);

  // For the layout editor.
  /// OnPress, unless the editor is open.
  void PressUnlessEditing(int x, int y);
  enum Edge { bottomEdge = 1, topEdge = 2, rightEdge = 4, leftEdge = 8, allEdges = 15 };
  /// The edges near the point; allEdges for a point further inside, 0 for one outside.
  [[nodiscard]] int HitEdges(int x, int y) const;
  /// How many pixels a widget begins left of its declared place. Only a lamp with its caption at the left
  /// does: its declared place is that of the lamp itself.
  [[nodiscard]] static int Overhang(std::uint32_t style, int width);

  void Draw();

  // Set by the window that lists it, and by pages for scroll bars.
  plat::Shared<int> id = 0;
  plat::Shared<std::uint32_t> style = 0;
  std::string name;
  int x = 0, y = 0, width = 0, height = 0;  ///< pixels
  int scrollPosition = 0, rowsVisible = 0, pageStep = 0, rowsTotal = 0;
  TWFwnd* window = nullptr;
  plat::Shared<TWFparm*> parameter = nullptr;
  plat::Shared<TWFpage*> ownerPage = nullptr;  ///< the page that declared it
  TWFwidget* linked = nullptr;                 ///< the widget that lies on this one
  plat::Shared<bool> listed = false;
  plat::Shared<bool> blinkOff = false;
  plat::Shared<int> busyLook = 0;  ///< 0 none, 1 pressed, 2 highlight
  TWFsubscriberList subscribers;

 private:
  /// The appearance that follows from enabled, access level, press and state.
  struct Look {
    TWFlook face;
    bool enabled;
    bool on;
    bool filled;  ///< a button that is on, and shows it by its face
    int alpha;
  };
  struct Fill {
    int red, green, blue, alpha;
    bool operator==(const Fill&) const = default;
  };
  struct Margins {
    int x = 0, y = 0;
    bool operator==(const Margins&) const = default;
  };
  enum class ScrollPart { none, back, pageBack, thumb, pageForward, forward };
  /// The measures of a scroll bar along its length, in pixels from its start.
  struct ScrollBar {
    bool horizontal;
    int length, thickness;
    int hiddenRows;
    int thumbPosition, thumbLength;
    int room;  ///< the length in which the thumb moves
  };

  /// The alignments of a lamp whose caption stands at its left.
  static constexpr std::uint32_t lampAtRight = 0x140;

  [[nodiscard]] std::uint32_t Kind() const { return style & UI_KIND_MASK; }
  /// False for UI_FONT_NONE alone: where the skin names no font, the caption is drawn in a plain one.
  [[nodiscard]] bool ShowsCaption() const { return (style & UI_FONT_MASK) != UI_FONT_NONE; }
  [[nodiscard]] int LampSize() const { return (style & UI_SMALL) != 0 ? 13 : 17; }
  [[nodiscard]] bool IsShown() const { return visible_ && (!blinkOff || Kind() == UI_LED); }
  [[nodiscard]] bool IsBuiltOutOfSight() const;
  [[nodiscard]] bool IsBeingBuilt() const;
  [[nodiscard]] bool HasChoices() const;
  [[nodiscard]] std::unique_lock<std::recursive_mutex> Lock() const;

  void Translate(std::string_view text, bool withFirstLine);
  void PutText(std::string_view text, bool writeParameter);
  /// True when the widget has to be drawn again.
  bool TakeState(int state);
  void PutBlink(bool blink);
  template <class Field, class T>
  void Change(Field& field, const T& value);
  void Redraw();

  // Input.
  [[nodiscard]] ScrollBar MeasureScrollBar() const;
  [[nodiscard]] int AlongScrollBar(int px, int py) const;
  [[nodiscard]] bool NeedsLongPress() const;
  void PressScrollBar(int px, int py);
  void StepScrollBar();
  void ScrollTo(int position);
  void PressButton(bool remote);
  void EditValue();
  void ToggleValue();
  void ShowPressed(bool pressed);

  // Drawing.
  [[nodiscard]] Look CurrentLook() const;
  [[nodiscard]] std::vector<TWFwidget*> LinkedStack();
  void Paint(TWFdc& dc);
  void DrawButton(TWFdc& dc, const Look& look);
  void DrawFace(TWFdc& dc, const Look& look);
  void DrawMark(TWFdc& dc, const Look& look, TWFcolour ground);
  void DrawLamps(TWFdc& dc);
  void DrawIcon(TWFdc& dc, const Look& look, TWFcolour ground);
  [[nodiscard]] TWFpoint TakeIconPlace(const TWFimage& image);
  void TakePlace(TWFpoint at, const TWFimage& image);
  void DrawLamp(TWFdc& dc, const Look& look);
  void DrawField(TWFdc& dc, const Look& look);
  void DrawScrollBar(TWFdc& dc, const Look& look);
  [[nodiscard]] TWFink Ink(const Look& look, TWFcolour ground) const;
  void DrawCaption(TWFdc& dc, const TWFink& ink);
  void DrawPlainCaption(TWFdc& dc, TWFpoint origin, TWFcolour colour);
  [[nodiscard]] TWFrect CaptionRoom(const TWFdc& dc, unsigned format) const;
  void DrawColumns(TWFdc& dc, TWFpoint origin);
  void DrawFaceShadow();

  std::string firstLine_, caption_;  ///< translated
  std::string rawCaption_;
  std::string valueText_;
  std::string iconName_;
  TWFimage icon_;
  std::array<TWFimage, 5> faces_;  ///< of its own, by look
  std::optional<TWFcolour> textColour_;
  std::optional<Fill> fill_;
  std::vector<Column> columns_;
  Margins margins_;
  std::vector<TWFrect> taken_;  ///< places of mark, lamps and icon, as last drawn
  bool isCaptionCut_ = false;
  int state_ = 0;
  bool visible_ = false;
  bool enabled_ = false;
  plat::Shared<std::uint8_t> ownPressed_ = 0;
  plat::Shared<std::uint8_t>* pressed_ = &ownPressed_;
  bool stale_ = false;          ///< changed while nothing could be drawn
  bool owesRelease_ = false;    ///< a momentary press has acted, and its release is still to come
  TWFwidget* below_ = nullptr;  ///< the widget that this one lies on
  ScrollPart scrollPart_ = ScrollPart::none;
  int grabPoint_ = 0, grabPosition_ = 0;  ///< where the thumb of a scroll bar was taken, and its row then
};
