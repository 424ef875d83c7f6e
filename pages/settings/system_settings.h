#pragma once

#include "pages/kit/operator_page.h"

/// Language, name, network, clock and skin.
class UI_PAGE_SystemSettings final : public OperatorPage {
 public:
  UI_PAGE_SystemSettings() : OperatorPage("SystemSettings") {}

  void Refresh(bool timerTick) override;
  bool OnCommand(const TWFcommand& command) override;

 private:
  void Declare(PageBuilder& page) override;
};
