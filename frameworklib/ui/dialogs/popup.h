#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "frameworklib/ui/window/modal.h"

class TWFparm;
class TWFwidget;

/// The list of choices that opens under a control. A list that is too long for one column gets several
/// columns, and pages when there is no room for these. A touch beside the list closes the window. Its result
/// is what UI_ShowPopup returns. GUI thread.
class TWFpopup : public TWFmodal {
 public:
  TWFpopup(const TWFwidget& widget, std::string_view title, const std::vector<std::string>& choices,
           TWFparm* parameter, int rowHeight);

  void OnButtonDown(int kind, int x, int y) override;
  void OnCommand(const TWFcommand& /*command*/) override {}
  /// Chooses the entry `item`, as a touch of the entry would, and closes the window. The entry may be on any
  /// page of the list. Returns false when the list does not have the entry.
  bool Pick(std::string_view item);

 private:
  /// Works out how many columns and pages the list needs, and where the list stands on the screen.
  void Place(const TWFwidget& widget);
  void Draw();
  /// Draws the column at the right of the list with which the operator turns the pages: an arrow at the top
  /// and at the bottom, and between them a mark that shows which page is open.
  void DrawPager();
  /// Moves the list on by this number of entries; back when the number is negative. Does nothing at either
  /// end of the list.
  void TurnPage(int rows);
  /// Writes the choice into the parameter, if there is one. Returns what UI_ShowPopup returns for this
  /// choice.
  [[nodiscard]] int Choose(int index);
  [[nodiscard]] int Count() const { return static_cast<int>(choices_.size()); }

  TWFparm* const parameter_;  ///< gets the choice; may be null
  const std::vector<std::string> choices_;
  std::string title_;                ///< translated; may be empty
  std::vector<std::string> items_;   ///< the choices, translated
  int first_ = 0;                    ///< the number of the first entry on the open page
  int rows_ = 1, columns_ = 1;       ///< of one page
  int rowHeight_, columnWidth_ = 0;  ///< in pixels
  int pages_ = 1;
  TWFrect list_;  ///< where the entries stand, without the title and the arrows
};
