#pragma once

#include "pages/kit/operator_page.h"

/// The page from which a service engineer prints test patterns. It also holds the settings of all test
/// prints.
class UI_PAGE_AdvancedTests final : public OperatorPage {
 public:
  UI_PAGE_AdvancedTests() : OperatorPage("AdvancedTests") {}
  void OnEnter() override;
  void Refresh(bool timerTick) override;
  bool OnCommand(const TWFcommand& command) override;

 private:
  void Declare(PageBuilder& page) override;
};
