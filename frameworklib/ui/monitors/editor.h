#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "frameworklib/ui/monitors/hud_wnd.h"

class TWFpanel;
class TWFwidget;

/// The layout editor. With it a service engineer moves, sizes and restyles the controls of the running panel,
/// and saves the result as the layouts of their pages. While the editor is open, a touch on a widget of the
/// panel selects that widget, and does not press it.
///
/// Only the GUI thread may call these functions, unless a comment says otherwise.
class UIeditor final : public HUDwnd {
 public:
  explicit UIeditor(TWFpanel& panel) : panel_(panel) {}

  /// Opens the editor, or closes it when it is open.
  void Open();
  void Close() override;
  /// Closes the editor and switches all its options off. The panel calls this when it loads a skin, because
  /// it then also replaces the layouts that the editor has been changing.
  void Reset();

  /// Returns the selected widget. Returns null while the editor is closed, no widget is selected, or the
  /// selected widget is not on the page.
  [[nodiscard]] TWFwidget* Selected() const;

  // While the editor is open, the panel calls these when the pointer presses a widget, moves and is released.
  /// Selects the widget. If the widget is selected already, the pointer takes hold of its edges: of those
  /// near `point`, or of all when the point lies further inside. Drag then moves the held edges.
  void Press(TWFwidget& widget, TWFpoint point);
  /// Moves the held edges along with the pointer.
  void Drag(TWFpoint point);
  void EndDrag() { drag_.reset(); }

  // These move and size the selected widget by so many pixels.
  void MoveSelected(int dx, int dy);
  void SizeSelected(int dx, int dy);

  // The functions below are for any thread.
  [[nodiscard]] bool IsActive() const { return isActive_; }
  /// Returns true when the option SHOW_ALL_WIDGETS is on. No widget may be hidden then, even while the editor
  /// is closed.
  [[nodiscard]] bool ShowsAllWidgets() const { return showAllWidgets_; }
  /// Draws over a widget what the options ask for, such as its border or id. Draws nothing while the editor
  /// is closed.
  void Decorate(TWFdc& dc, const TWFwidget& widget) const;

 private:
  /// A switch in the editor's window, with its name and the member that holds its state.
  struct Option;
  static const Option options[];

  /// What the pointer holds during a drag.
  struct Grip {
    int edges = 0;   ///< the held edges, as bits of TWFwidget::Edge
    TWFpoint point;  ///< where the drag began
    TWFrect rect;    ///< the widget's place when the drag began
  };

  void DrawFrame(TWFdc& dc) override;
  /// Draws the rows that tell of the selected widget.
  void DrawSelection(TWFdc& dc, const TWFwidget& widget);
  /// Draws the text of a row in white. The text of a switch that is off is nearly black.
  void DrawRow(TWFdc& dc, int row, const std::string& text, bool isOn = true);
  /// Answers a click on a row of the editor's window. The click switches an option, changes the style of the
  /// selected widget, gives the widget back its declared place, or saves the layouts.
  void OnClick(bool withControlKey, TWFpoint point) override;

  /// Moves the given edges of the selected widget by `dx` and `dy` pixels from where they are in `from`. The
  /// edges are bits of TWFwidget::Edge.
  void Shift(const TWFrect& from, int edges, int dx, int dy);
  /// Gives a widget another place and style than its page declares. `rect` is in pixels of the panel. The
  /// page uses the new place and style each time it is shown.
  static void Override(const TWFwidget& widget, const TWFrect& rect, std::uint32_t style);
  /// Writes the layout of the page that the panel shows, and those of the pages that are embedded in it, each
  /// into its file.
  void SaveLayouts();
  /// Builds the current page anew, so that a change of its widgets shows, and draws the editor's own window.
  void ShowChange();

  TWFpanel& panel_;
  plat::Shared<bool> isActive_ = false;  ///< true while the editor is open
  plat::Shared<int> selectedId_ = 0;     ///< the id of the selected widget, or 0

  // The states of the options; `options` has their names.
  plat::Shared<bool> showIds_ = false, showBorders_ = false, showAuthLevel_ = false;
  plat::Shared<bool> checkTranslation_ = false, showAllWidgets_ = false;
  std::optional<Grip> drag_;  ///< none while nothing is dragged
};
