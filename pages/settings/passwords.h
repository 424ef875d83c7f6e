#pragma once

#include "frameworklib/ui/panel/page.h"

/// Who is logged in, the accounts, and what needs a login.
class UI_PAGE_Passwords2 final : public TWFpage {
 public:
  UI_PAGE_Passwords2() : TWFpage("Passwords2") {}
  void DeclareControls(TWFpage& target, bool embedded) override;
  void OnEnter() override;
  void Refresh(bool timerTick) override;
  /// The main panel adds the accounts.
  bool OnCommand(const TWFcommand& command) override;
};
