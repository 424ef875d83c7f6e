#pragma once

#include "pages/kit/operator_page.h"

/// Each head's alignment for the two directions of the carriage, and the test prints that show it.
class UI_PAGE_HeadsAlignment2 final : public OperatorPage {
 public:
  UI_PAGE_HeadsAlignment2() : OperatorPage("HeadsAlignment2") {}
  void Refresh(bool timerTick) override;
  bool OnCommand(const TWFcommand& command) override;

 private:
  void Declare(PageBuilder& page) override;
  void SelectOnly(int colour);
};
