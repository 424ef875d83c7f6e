#pragma once

#include "model/words/head_state.h"
#include "pages/kit/operator_page.h"
#include "pages/kit/watches.h"

/// The voltage offset of each head and its trims, which go to the head as they are edited, and the test
/// prints for them.
class UI_PAGE_HeadsVoltages final : public OperatorPage {
 public:
  UI_PAGE_HeadsVoltages() : OperatorPage("HeadsVoltages") {}
  void OnEnter() override;
  void Refresh(bool timerTick) override;
  bool OnCommand(const TWFcommand& command) override;

 private:
  void Declare(PageBuilder& page) override;
  void Scroll();

  int HeadsVoltages_Scroll_Pos = 0;  ///< the lowest row that is shown
  ValueWatch<HeadsStateCode> heads_{HeadsInitState};
};
