#pragma once

#include "pages/kit/operator_page.h"

/// One picture over the whole panel. A touch leads back to the main page.
class UI_PAGE_Standby final : public OperatorPage {
 public:
  UI_PAGE_Standby() : OperatorPage("Standby") {}
  bool OnCommand(const TWFcommand& command) override;

 private:
  void Declare(PageBuilder& page) override;
};
