#pragma once

#include "pages/kit/operator_page.h"

/// A column of buttons with which the maker's engineers try the rolls. It stands beside the parameters of the
/// rolls while these are open. The main panel answers the four buttons that feed the media.
class UI_PAGE_UnWinderTestPage final : public OperatorPage {
 public:
  /// The lower end of the column, in cells of the panel's grid.
  static constexpr double bottom = 4.5;

  UI_PAGE_UnWinderTestPage() : OperatorPage("UnWinderTestPage") {}

  void Refresh(bool timerTick) override;
  bool OnCommand(const TWFcommand& command) override;

 private:
  void Declare(PageBuilder& page) override;
};
