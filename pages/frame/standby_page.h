#pragma once

#include "pages/kit/operator_page.h"

/// Shows a picture over the whole panel. The command ID_STANDBY leads from the main page to this page, and a
/// touch leads back.
class UI_PAGE_Standby final : public OperatorPage {
 public:
  UI_PAGE_Standby() : OperatorPage("Standby") {}
  bool OnCommand(const TWFcommand& command) override;

 private:
  void Declare(PageBuilder& page) override;
};
