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

/// A control on the screen: a label, button, field, scroll bar or lamp. Its id serves three purposes: it is
/// the widget's index among the widgets of the panel, the command that the widget gives, and the id of the
/// parameter that the widget shows and edits.
///
/// An operation that changes what the widget shows also draws the widget at once, unless its comment says
/// otherwise. It draws under the window's drawing lock, so commands on other threads may call it too. While
/// the GUI thread builds a window, the changes that this thread makes are not drawn before the window's
/// RedrawWidgets. A widget with the id 0 is blank: nothing changes it, and it gives no command.
class TWFwidget {
 public:
  TWFwidget() = default;
  TWFwidget(const TWFwidget&) = delete;
  TWFwidget& operator=(const TWFwidget&) = delete;

  // The window that shows the widget calls these.
  /// Turns the widget into the given control, which stays hidden until the window calls Show. The panel calls
  /// Create anew each time a page is shown.
  void Create(TWFwnd& window, const TWFcontrol& control);
  /// Turns the widget into the given control, except for its place, caption and icon. Create begins with this
  /// call. For a page that is built out of sight, Attach alone is enough: browsers read the values and states
  /// of its widgets, but the page is not drawn.
  void Attach(TWFwnd& window, const TWFcontrol& control);
  /// Gives a widget of the panel its window for good, and the word that is 1 while the widget is pressed. The
  /// word lies outside the widget, so that drivers can be bound to it (UI_PressedState). To be called before
  /// other threads see the widget.
  void Install(TWFwnd& window, plat::Shared<std::uint8_t>& pressed);
  /// Hides the widget without drawing. The screen keeps its picture until something else is drawn there.
  void ClearVisible();
  /// Brings the state up to date with the widget's parameter, without drawing. SetState tells which widgets
  /// take their state from a parameter.
  void SyncState();

  // What the widget shows.
  /// Shows a text that is formatted as by printf. A text of more than 1023 bytes is cut. Returns the length
  /// of the text in bytes, or -1 when it can't be formatted. In a field that is bound to a parameter the text
  /// also becomes the parameter's value. All widgets but fields translate the text.
  int SetText(const char* format, ...) __attribute__((format(printf, 2, 3)));
  /// Shows the text like SetText, but without formatting it, and never changes the parameter. Meant for
  /// values that a control with a parameter only displays.
  void ShowText(std::string_view text);
  /// Changes the caption of a field or scroll bar. The other widgets get their captions by SetText, and this
  /// function changes them only with `force`. The change shows when the widget is drawn next. Nothing
  /// in the program calls this function.
  void SetCaption(std::string_view text, bool force);
  /// Reads the parameter with the widget's id anew, and shows its value. Does nothing for a widget
  /// that does not belong to what its window shows now (`listed`).
  void RefreshValue();
  // Enable and Show change only widgets of the page or box that is on the screen. While the panel builds or
  // refreshes hidden pages for browsers, the two functions also change the widgets of those pages.
  void Enable(bool enable);
  void Show(bool show);
  /// Sets the state: 0 off, 1 on, 2 the second lamp too. For a widget in the state 1, any `state` but 0 means
  /// that it stays on as it is, so use SetStateEx to go from 1 to 2. A widget with a parameter ignores
  /// `state` and takes the parameter's value as its state, unless it is a field or has a list of choices.
  void SetState(int state);
  /// Sets the state, the colour of the lamp, and whether the widget blinks. `ledColour` is a colour of
  /// UI_LED_COLOUR_MASK; 0 keeps the present colour.
  void SetStateEx(int state, int ledColour, bool blink);
  /// Shows the picture of that name as the icon, or none when the name is empty. Also sets whether the widget
  /// blinks.
  void SetIcon(std::string_view name, bool blink);
  void ModifyStyle(std::uint32_t set, std::uint32_t clear);
  void SetTextColor(int red, int green, int blue);
  /// Fills the ground behind the widget. A `red` below 0 takes the filling away.
  void SetFillColor(int red, int green, int blue, int alpha);
  /// A column of a caption whose parts are separated by '|'.
  struct Column {
    int width = 0;      ///< pixels; 0: the rest of the widget's width
    int alignment = 0;  ///< 0 left, 1 centre, 2 right
    bool operator==(const Column&) const = default;
  };
  void SetColumns(std::vector<Column> columns);
  /// Sets how far the caption stays away from the left and right edges, and from the upper and lower ones, in
  /// pixels.
  void SetMargins(int x, int y);
  /// Gives the widget faces of its own in place of the skin's: the pictures "NAME_disabled", "NAME_enabled",
  /// "NAME_pressed" and "NAME_hilight". They show when the widget is drawn next.
  void LoadStateImages(std::string_view name);

  /// Returns the state, as SetState describes it.
  [[nodiscard]] int State() const;
  [[nodiscard]] bool IsPressed() const { return *pressed_ != 0; }
  [[nodiscard]] bool IsVisible() const;
  [[nodiscard]] bool IsEnabled() const;
  /// True when the access level of the operator who is logged in is high enough for the widget.
  [[nodiscard]] bool IsAccessible() const;
  /// Returns the caption as it is shown, which is translated. GetRawCaption returns it untranslated.
  [[nodiscard]] std::string GetCaption() const;
  [[nodiscard]] std::string GetRawCaption() const;
  /// Returns the text in a field.
  [[nodiscard]] std::string GetValueText() const;
  [[nodiscard]] std::string GetIconName() const;
  /// True when the caption of a button or label was too wide even in the smallest font when it was drawn
  /// last. Captions in columns, or with UI_LEFT_FIT or UI_LEFT_ELLIPSIS, never count as too wide. To be asked
  /// under the drawing lock.
  [[nodiscard]] bool IsCaptionCut() const { return isCaptionCut_; }

  // Input. The widget's window calls these on the GUI thread. Places are in pixels of the window. `remote` is
  // true for a remote button, which is a press that another thread has posted (TWFpanelPost::Kind::button).
  void OnPress(int x, int y);
  /// Called when the pointer moves while it holds the widget. Scrolls if it holds the thumb of a scroll bar.
  /// In the layout editor the selected widget itself is dragged.
  void OnMouseMove(int x, int y);
  /// Ends a press. A control that acts while it is held (UI_MOMENTARY) gives its command once more, now with
  /// the cause `released`, so that the page ends what the press has begun.
  void OnRelease(bool remote);
  /// Called again and again while the widget is held, if it has asked for that by TWFwnd::StartRepeat. Each
  /// call does what a touch of the widget is for.
  void OnRepeat() { Activate(false); }
  /// Does what a touch of the widget is for: gives its command, edits its value, or scrolls.
  void Activate(bool remote);

  /// Calls OnPress, unless the layout editor is open. Nothing in the program calls this function.
  void PressUnlessEditing(int x, int y);

  // For the layout editor.
  enum Edge { bottomEdge = 1, topEdge = 2, rightEdge = 4, leftEdge = 8, allEdges = 15 };
  /// Returns the edges that the layout editor moves when the widget is dragged from this point: those near
  /// the point, or allEdges for a point further inside, which moves the whole widget. Returns 0 for a point
  /// outside.
  [[nodiscard]] int HitEdges(int x, int y) const;
  /// Returns how many pixels left of its declared place a widget begins. Only a lamp with its caption at the
  /// left does so, because the lamp itself stands at the declared place.
  [[nodiscard]] static int Overhang(std::uint32_t style, int width);

  /// Draws the widget and those that lie on it or below it, and shows them on the screen. A hidden widget is
  /// wiped off the screen.
  void Draw();

  // The window that shows the widget sets the members below. For a scroll bar, the page sets the four numbers
  // of rows.
  plat::Shared<int> id = 0;
  plat::Shared<std::uint32_t> style = 0;  ///< the bits of style.h
  std::string name;
  int x = 0, y = 0, width = 0, height = 0;  ///< pixels
  // These four count rows of the list that a scroll bar scrolls: the first visible row, the number of visible
  // rows, how many rows a touch beside the thumb scrolls (0: all visible ones), and the number of all rows.
  int scrollPosition = 0, rowsVisible = 0, pageStep = 0, rowsTotal = 0;
  TWFwnd* window = nullptr;
  plat::Shared<TWFparm*> parameter = nullptr;  ///< the parameter with the widget's id, or null
  plat::Shared<TWFpage*> ownerPage = nullptr;  ///< the page that declared the widget
  TWFwidget* linked = nullptr;                 ///< the widget that lies on this one
  plat::Shared<bool> listed = false;           ///< true while the widget belongs to what its window shows
  plat::Shared<bool> blinkOff = false;         ///< true in the dark phase of a widget that blinks
  /// How the widget looks while its long command runs: 1 pressed, 2 highlighted. The panel changes between
  /// both, so that the widget flashes. 0 while no such command runs.
  plat::Shared<int> busyLook = 0;
  /// The other programs that follow the widget. They are told when a button is pressed. If the button acts
  /// while it is held (UI_MOMENTARY), they are also told of its release. TWFpanel::SignalWidget can tell them
  /// the same without a press.
  TWFsubscriberList subscribers;

 private:
  /// How the widget looks now. That follows from whether it is enabled, pressed and on, and from the
  /// operator's access level.
  struct Look {
    TWFlook face;
    bool enabled;
    bool on;
    bool filled;  ///< true when the face of a button is to show that the button is on
    /// How much the icon, and the small mark in a button's corner (such as a lock), cover what lies below
    /// them. 255 covers everything. The number is lower for a disabled widget.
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
  /// The parts of a scroll bar from its start to its end: an arrow, the way to the thumb, the thumb, the way
  /// behind it, and another arrow.
  enum class ScrollPart { none, back, pageBack, thumb, pageForward, forward };
  /// The measures of a scroll bar, in pixels. `thumbPosition` counts from the start of the bar.
  struct ScrollBar {
    bool horizontal;
    int length, thickness;
    int hiddenRows;  ///< the number of rows of the list that are not visible
    int thumbPosition, thumbLength;
    int room;  ///< how far the thumb can move
  };

  /// A lamp stands at the right of its caption when its alignment has one of these bits. All alignments have
  /// such a bit, except for UI_BOTTOMLEFT, UI_BOTTOMRIGHT, UI_TOPRIGHT and UI_LEFT_FIT.
  static constexpr std::uint32_t lampAtRight = 0x140;

  [[nodiscard]] std::uint32_t Kind() const { return style & UI_KIND_MASK; }
  /// True when the caption is drawn. Only the font UI_FONT_NONE hides it.
  [[nodiscard]] bool ShowsCaption() const { return (style & UI_FONT_MASK) != UI_FONT_NONE; }
  /// Returns the width and height of a lamp, in pixels.
  [[nodiscard]] int LampSize() const { return (style & UI_SMALL) != 0 ? 13 : 17; }
  /// True when there is something to draw: a widget that blinks disappears in its dark phase, but a lamp only
  /// goes out.
  [[nodiscard]] bool IsShown() const { return visible_ && (!blinkOff || Kind() == UI_LED); }
  /// True while the panel builds or refreshes pages that are not on the screen.
  [[nodiscard]] bool IsBuiltOutOfSight() const;
  /// True when the GUI thread calls this while it builds the window, which is drawn as a whole afterwards.
  [[nodiscard]] bool IsBeingBuilt() const;
  /// True when the parameter offers a list of texts to choose from.
  [[nodiscard]] bool HasChoices() const;
  /// Takes the drawing lock of the window.
  [[nodiscard]] std::unique_lock<std::recursive_mutex> Lock() const;

  /// Translates the text and makes it the caption. A caption can have an upper and a lower line. With
  /// `withFirstLine` the text stands for both, and is split at its first line break. Otherwise the text
  /// replaces only the lower line, and the upper line stays.
  void Translate(std::string_view text, bool withFirstLine);
  /// Shows the text: in a field as its value, in any other widget as its caption. Also gives a field's text
  /// to the parameter if `writeParameter` says so.
  void PutText(std::string_view text, bool writeParameter);
  /// Sets the state, and returns true when the widget has to be drawn again. A widget with a parameter takes
  /// the parameter's value as its state instead, unless it is a field or has a list of choices. So
  /// TakeState(state_) brings the state up to date with the parameter.
  bool TakeState(int state);
  /// Has the panel start or end the blinking, if that is a change. The panel takes its own drawing lock for
  /// that. SetIcon and SetStateEx take the lock of the widget's window only afterwards, so that they do not
  /// hold this lock while they wait for that of the panel.
  void PutBlink(bool blink);
  /// Sets a member and draws the widget. Does nothing when the member has that value already, unless an
  /// earlier drawing was left out (`stale_`).
  template <class Field, class T>
  void Change(Field& field, const T& value);
  /// Draws the widget, unless it is hidden or its window is being built.
  void Redraw();

  // Input.
  /// Returns where the parts of the scroll bar lie at the present scroll position.
  [[nodiscard]] ScrollBar MeasureScrollBar() const;
  /// Returns how far the point lies from the start of the scroll bar, in pixels.
  [[nodiscard]] int AlongScrollBar(int px, int py) const;
  /// True when the widget acts only after it has been held for 3 s. That can depend on whether its parameter
  /// is on or off now.
  [[nodiscard]] bool NeedsLongPress() const;
  /// Notes which part of the scroll bar is pressed. The thumb then follows the pointer, and each other part
  /// scrolls at once and again while it is held.
  void PressScrollBar(int px, int py);
  /// Scrolls by one row, or by one page, as the pressed part of the scroll bar says.
  void StepScrollBar();
  /// Makes `position` the first visible row, as far as the list allows, and tells the page.
  void ScrollTo(int position);
  /// Gives the command of a button or label. Before that, its value changes: to the operator's choice from a
  /// list, or to the other state.
  void PressButton(bool remote);
  /// Opens the choice list or the keyboard for the value of a field, and gives the field's command when the
  /// value has changed. A field without a parameter, or with UI_READ_ONLY, only gives its command.
  void EditValue();
  /// Switches the parameter on or off. With UI_DOUBLE_LED it goes from 0 to 1, to 2, and back to 0.
  void ToggleValue();
  void ShowPressed(bool pressed);

  // Drawing.
  /// Returns how the widget has to be drawn now. A widget for which the operator's access level is too low
  /// looks disabled, unless it is a label.
  [[nodiscard]] Look CurrentLook() const;
  /// Returns the widgets that lie on one another, with this one among them. The lowest comes first.
  [[nodiscard]] std::vector<TWFwidget*> LinkedStack();
  /// Draws this widget alone into `dc`.
  void Paint(TWFdc& dc);
  /// Draws a button, or a label, which is a button without a face.
  void DrawButton(TWFdc& dc, const Look& look);
  /// Draws the face of a button. Mark, lamps, icon and caption are drawn onto it afterwards.
  void DrawFace(TWFdc& dc, const Look& look);
  /// Draws a mark in the top right corner of a button that is locked, opens a list, or needs a long press.
  /// `ground` is the colour of the face, which decides whether the mark is light or dark.
  void DrawMark(TWFdc& dc, const Look& look, TWFcolour ground);
  /// Draws the lamps inside a button or label.
  void DrawLamps(TWFdc& dc);
  /// Draws the icon, if there is one. `ground` is the colour behind the icon. The icon of a widget that is on
  /// can be recoloured to suit that ground, unless the icon's own colours mean something.
  void DrawIcon(TWFdc& dc, const Look& look, TWFcolour ground);
  /// Returns the place of an icon or round lamp inside the widget. An icon at a side also takes that place
  /// from the caption. An icon in the middle does not: the caption is written over it.
  [[nodiscard]] TWFpoint TakeIconPlace(const TWFimage& image);
  /// Notes that the picture is drawn at that place, so that the caption stays clear of it.
  void TakePlace(TWFpoint at, const TWFimage& image);
  /// Draws a control of the kind UI_LED: a round lamp with its caption beside it.
  void DrawLamp(TWFdc& dc, const Look& look);
  /// Draws a field with its value at the bottom, and its caption above the field.
  void DrawField(TWFdc& dc, const Look& look);
  void DrawScrollBar(TWFdc& dc, const Look& look);
  /// Returns the colour for a caption on `ground`, and an outline where the colour needs one to be readable.
  [[nodiscard]] TWFink Ink(const Look& look, TWFcolour ground) const;
  /// Draws the caption with its outline or shadow.
  void DrawCaption(TWFdc& dc, const TWFink& ink);
  /// Draws the letters of the caption alone. The widget's top left corner lies at `origin` in `dc`.
  void DrawPlainCaption(TWFdc& dc, TWFpoint origin, TWFcolour colour);
  /// Returns the room for the caption, in pixels from the widget's corner: inside the margins, and beside
  /// whatever the caption would run into. `format` is the caption's alignment as TWFdc::DrawText takes it.
  [[nodiscard]] TWFrect CaptionRoom(const TWFdc& dc, unsigned format) const;
  /// Draws a caption whose parts are separated by '|', each part in its column. The widget's top left corner
  /// lies at `origin` in `dc`.
  void DrawColumns(TWFdc& dc, TWFpoint origin);
  /// Draws the shadow of a button into the window's background and composition, when the button is made. The
  /// outline of the face never changes, so the shadow need not be drawn again.
  void DrawFaceShadow();

  std::string firstLine_, caption_;  ///< the caption's upper line if it has two, and its last line
  std::string rawCaption_;           ///< the caption before the translation
  std::string valueText_;            ///< the text in a field
  std::string iconName_;
  TWFimage icon_;
  std::array<TWFimage, 5> faces_;  ///< the faces of LoadStateImages, one for each TWFlook
  std::optional<TWFcolour> textColour_;
  std::optional<Fill> fill_;
  std::vector<Column> columns_;
  Margins margins_;
  std::vector<TWFrect> taken_;  ///< the places of mark, lamps and icon in the widget, as they were drawn last
  bool isCaptionCut_ = false;
  int state_ = 0;
  bool visible_ = false;
  bool enabled_ = false;
  plat::Shared<std::uint8_t> ownPressed_ = 0;  ///< the word behind `pressed_` until Install names another
  plat::Shared<std::uint8_t>* pressed_ = &ownPressed_;
  /// True when a drawing of the widget was left out because pages were being built out of sight. Until the
  /// widget is drawn again, even a call that changes nothing draws it.
  bool stale_ = false;
  bool owesRelease_ = false;    ///< true when a momentary press has acted, and its release is still to come
  TWFwidget* below_ = nullptr;  ///< the widget that this one lies on
  ScrollPart scrollPart_ = ScrollPart::none;  ///< the part of a scroll bar that is pressed
  /// Where the thumb was grabbed, in pixels from the start of the bar, and the first visible row at that
  /// moment.
  int grabPoint_ = 0, grabPosition_ = 0;
};
