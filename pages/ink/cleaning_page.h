#pragma once

#include "pages/kit/operator_page.h"

/// Where the operator chooses colours and cleans their heads, and sets the cleaning during a job. The main
/// panel answers the buttons that move the machine.
class UI_PAGE_Cleaning final : public OperatorPage {
 public:
  UI_PAGE_Cleaning() : OperatorPage("Cleaning") {}

  void OnEnter() override;
  void Refresh(bool timerTick) override;
  bool OnCommand(const TWFcommand& command) override;

 private:
  void Declare(PageBuilder& page) override;
  void Select(int colour, bool selected);
  void TakeSelection(int colour);
};
