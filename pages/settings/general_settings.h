#pragma once

#include "frameworklib/ui/panel/page.h"

/// What the operator sets once for a machine and its place: speeds, time-outs, overruns, information panes.
class UI_PAGE_GeneralSettings final : public TWFpage {
 public:
  UI_PAGE_GeneralSettings() : TWFpage("GeneralSettings") {}
  void DeclareControls(TWFpage& target, bool embedded) override;
  void OnEnter() override;
};
