#pragma once

#include "pages/kit/operator_page.h"

/// The page that shows the program's log within the panel. Its buttons copy all logs to the USB stick, have
/// the heads' controllers write their state into the log, and open the graph of belt and rolls.
class UI_PAGE_LogsPage final : public OperatorPage {
 public:
  UI_PAGE_LogsPage() : OperatorPage("LogsPage") {}
  void Draw(TWFwndApi& window) override;
  void OnEnter() override;
  void OnLeave() override;
  void Refresh(bool timerTick) override;
  bool OnCommand(const TWFcommand& command) override;

 private:
  void Declare(PageBuilder& page) override;
};
