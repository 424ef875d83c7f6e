#pragma once

#include "pages/kit/operator_page.h"

/// Floats over the status pane: water, brushes and blades of the belt's washer.
class UI_PAGE_WasherOptions final : public OperatorPage {
 public:
  UI_PAGE_WasherOptions();
  bool OnCommand(const TWFcommand& command) override;

 private:
  void Declare(PageBuilder& page) override;
};
