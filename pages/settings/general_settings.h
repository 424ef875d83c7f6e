#pragma once

#include "pages/kit/operator_page.h"

/// What the operator sets once for a machine and its place: speeds, time-outs, overruns, information panes.
class UI_PAGE_GeneralSettings final : public OperatorPage {
 public:
  UI_PAGE_GeneralSettings() : OperatorPage("GeneralSettings") {}
  void OnEnter() override;

 private:
  void Declare(PageBuilder& page) override;
};
