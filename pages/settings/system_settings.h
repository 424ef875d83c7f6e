#pragma once

#include "pages/kit/operator_page.h"

/// The page for the settings of the panel computer and its program: language, the printer's name, network,
/// clock, and the look of the panel.
class UI_PAGE_SystemSettings final : public OperatorPage {
 public:
  UI_PAGE_SystemSettings() : OperatorPage("SystemSettings") {}

  void Refresh(bool timerTick) override;
  bool OnCommand(const TWFcommand& command) override;

 private:
  void Declare(PageBuilder& page) override;
};
