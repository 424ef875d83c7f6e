#pragma once

#include "pages/kit/operator_page.h"

/// The test patterns that a technician prints, with their settings.
class UI_PAGE_AdvancedTests final : public OperatorPage {
 public:
  UI_PAGE_AdvancedTests() : OperatorPage("AdvancedTests") {}
  void OnEnter() override;
  void Refresh(bool timerTick) override;
  bool OnCommand(const TWFcommand& command) override;

 private:
  void Declare(PageBuilder& page) override;
};
