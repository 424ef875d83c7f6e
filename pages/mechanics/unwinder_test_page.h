#pragma once

#include "pages/kit/operator_page.h"

/// A column of buttons beside the rolls' parameters, to try them with. The main panel answers those that
/// feed.
class UI_PAGE_UnWinderTestPage final : public OperatorPage {
 public:
  /// Where the column ends, in cells.
  static constexpr double bottom = 4.5;

  UI_PAGE_UnWinderTestPage() : OperatorPage("UnWinderTestPage") {}

  void Refresh(bool timerTick) override;
  bool OnCommand(const TWFcommand& command) override;

 private:
  void Declare(PageBuilder& page) override;
};
