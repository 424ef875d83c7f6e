#pragma once

#include "pages/kit/operator_page.h"

/// Who is logged in, the accounts, and what needs a login.
class UI_PAGE_Passwords2 final : public OperatorPage {
 public:
  UI_PAGE_Passwords2() : OperatorPage("Passwords2") {}
  void OnEnter() override;
  void Refresh(bool timerTick) override;
  /// The main panel adds the accounts.
  bool OnCommand(const TWFcommand& command) override;

 private:
  void Declare(PageBuilder& page) override;
};
