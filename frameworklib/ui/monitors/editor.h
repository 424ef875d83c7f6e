#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "frameworklib/ui/monitors/hud_wnd.h"

class TWFpanel;
class TWFwidget;

/// Moves, sizes and restyles the controls of the running panel, and saves that as the pages' layouts. While
/// it is open, a touch selects a widget of the panel and does not press it. GUI thread, unless an operation
/// says otherwise.
class UIeditor final : public HUDwnd {
 public:
  explicit UIeditor(TWFpanel& panel) : panel_(panel) {}

  /// Closes it when it is open.
  void Open();
  void Close() override;
  /// Closes the editor and switches all its options off, for a new skin.
  void Reset();

  /// The selected widget; null while there is none, or it is not on the page.
  [[nodiscard]] TWFwidget* Selected() const;

  // The pointer on a widget, while the editor is open.
  /// Selects the widget, or takes hold of its edges when it is selected already.
  void Press(TWFwidget& widget, TWFpoint point);
  void Drag(TWFpoint point);
  void EndDrag() { drag_.reset(); }

  // By so many pixels.
  void MoveSelected(int dx, int dy);
  void SizeSelected(int dx, int dy);

  // Any thread.
  [[nodiscard]] bool IsActive() const { return isActive_; }
  /// True when no widget may be hidden, also while the editor is closed.
  [[nodiscard]] bool ShowsAllWidgets() const { return showAllWidgets_; }
  /// Draws what the options ask for over a widget.
  void Decorate(TWFdc& dc, const TWFwidget& widget) const;

 private:
  struct Option;
  static const Option options[];

  struct Grip {
    int edges = 0;
    TWFpoint point;
    TWFrect rect;  ///< the widget's place when the drag began
  };

  void DrawFrame(TWFdc& dc) override;
  void DrawSelection(TWFdc& dc, const TWFwidget& widget);
  void DrawRow(TWFdc& dc, int row, const std::string& text, bool isOn = true);
  void OnClick(bool withControlKey, TWFpoint point) override;

  void Shift(const TWFrect& from, int edges, int dx, int dy);
  static void Override(const TWFwidget& widget, const TWFrect& rect, std::uint32_t style);
  void SaveLayouts();
  /// Builds the page anew with its overrides, and draws the editor's own window.
  void ShowChange();

  TWFpanel& panel_;
  plat::Shared<bool> isActive_ = false;
  plat::Shared<int> selectedId_ = 0;
  plat::Shared<bool> showIds_ = false, showBorders_ = false, showAuthLevel_ = false;
  plat::Shared<bool> checkTranslation_ = false, showAllWidgets_ = false;
  std::optional<Grip> drag_;
};
