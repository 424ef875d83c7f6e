#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "frameworklib/ui/window/modal.h"

class TWFparm;
class TWFwidget;

/// The list of choices that opens under a control. Long lists stand in columns; those that do not fit are
/// paged. A touch beside it closes it. Its answer is that of UI_ShowPopup. GUI thread.
class TWFpopup : public TWFmodal {
 public:
  TWFpopup(const TWFwidget& widget, std::string_view title, const std::vector<std::string>& choices,
           TWFparm* parameter, int rowHeight);

  void OnButtonDown(int kind, int x, int y) override;
  void OnCommand(const TWFcommand& /*command*/) override {}
  /// Does what a touch on the entry `item` does, on whatever page of the list it stands. False when there is
  /// no such entry.
  bool Pick(std::string_view item);

 private:
  void Place(const TWFwidget& widget);
  void Draw();
  void DrawPager();
  void TurnPage(int rows);
  [[nodiscard]] int Choose(int index);
  [[nodiscard]] int Count() const { return static_cast<int>(choices_.size()); }

  TWFparm* const parameter_;
  const std::vector<std::string> choices_;
  std::string title_;               ///< translated; may be empty
  std::vector<std::string> items_;  ///< the choices, translated
  int first_ = 0;                   ///< the first entry shown
  int rows_ = 1, columns_ = 1;
  int rowHeight_, columnWidth_ = 0;
  int pages_ = 1;
  TWFrect list_;
};
