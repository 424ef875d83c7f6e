#pragma once

#include <optional>

#include "pages/kit/operator_page.h"
#include "pages/kit/watches.h"

/// The page on which operators log in and out, change their passwords and add accounts. It also has the
/// settings that decide what needs a login.
class UI_PAGE_Passwords2 final : public OperatorPage {
 public:
  UI_PAGE_Passwords2() : OperatorPage("Passwords2") {}
  void OnEnter() override;
  void Refresh(bool timerTick) override;
  /// Answers the buttons of the page. The main panel answers those that add accounts. Buttons that only
  /// change a parameter need no answer.
  bool OnCommand(const TWFcommand& command) override;

 private:
  void Declare(PageBuilder& page) override;

  std::optional<LoginWatch> login_;  ///< made when the page is declared
};
