#pragma once

#include "pages/kit/operator_page.h"

/// The page for settings that an operator seldom changes, such as the carriage's speed limit, the time-outs
/// of the units, and the information that the main page shows at its top.
class UI_PAGE_GeneralSettings final : public OperatorPage {
 public:
  UI_PAGE_GeneralSettings() : OperatorPage("GeneralSettings") {}
  void OnEnter() override;

 private:
  void Declare(PageBuilder& page) override;
};
