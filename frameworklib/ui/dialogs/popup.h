#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "frameworklib/ui/window/modal.h"

class TWFparm;
class TWFwidget;

/// The list of choices that opens at the place of a control. A list that is too long for one column gets
/// several columns, and pages when there is no room for these. A touch beside the list closes the window,
/// whose result is then 0. When the operator has chosen an entry, the result is what Choose returns. GUI
/// thread.
class TWFpopup : public TWFmodal {
 public:
  /// Draws the list at the place of `widget`. `parameter` gets the choice, and may be null. `rowHeight` is in
  /// pixels; below 1 the rows have their usual height.
  TWFpopup(const TWFwidget& widget, std::string_view title, const std::vector<std::string>& choices,
           TWFparm* parameter, int rowHeight);

  /// Chooses the entry at the place of the touch, or turns the pages when an arrow is touched. A touch on the
  /// title, beside the list or behind its last entry closes the window without a choice.
  void OnButtonDown(int kind, int x, int y) override;
  /// Does nothing, because the entries are no widgets and so give no commands.
  void OnCommand(const TWFcommand& /*command*/) override {}
  /// Chooses the entry with the translated text `item`, as a touch of the entry would, and closes the window.
  /// The entry may be on any page of the list. Returns false when the list does not have the entry. Only
  /// tests call this function.
  bool Pick(std::string_view item);

 private:
  /// Works out how many columns and pages the list needs, and where the list stands on the screen.
  void Place(const TWFwidget& widget);
  /// Draws the open page of the list, with the title and the arrows.
  void Draw();
  /// Draws the column at the right of the list with which the operator turns the pages: an arrow at the top
  /// and at the bottom, and between them a mark that shows which page is open.
  void DrawPager();
  /// Moves the list on by this number of entries; back when the number is negative. Does nothing at either
  /// end of the list.
  void TurnPage(int rows);
  /// Takes the choice, whose `index` is counted from 0. With a parameter, writes the choice into the
  /// parameter and returns 1 when its value has changed, else 0. Without a parameter, returns the number of
  /// the choice, counted from 1.
  [[nodiscard]] int Choose(int index);
  [[nodiscard]] int Count() const { return static_cast<int>(choices_.size()); }

  TWFparm* const parameter_;  ///< gets the choice; may be null
  const std::vector<std::string> choices_;
  std::string title_;                ///< translated; may be empty
  std::vector<std::string> items_;   ///< the choices, translated
  int first_ = 0;                    ///< the number of the first entry on the open page
  int rows_ = 1, columns_ = 1;       ///< the rows and columns of one page
  int rowHeight_, columnWidth_ = 0;  ///< in pixels
  int pages_ = 1;
  TWFrect list_;  ///< where the entries stand, without the title and the arrows
};
