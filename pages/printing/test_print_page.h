#pragma once

#include "pages/printing/job_page.h"
#include "pages/printing/warning_line.h"

/// Shown while a test print runs, also through its pauses. At its end the page returns to where it was
/// started.
class UI_PAGE_TestPrintPage final : public JobPage {
 public:
  UI_PAGE_TestPrintPage() : JobPage("TestPrintPage", ID_TEST_LOCAL, ID_TEST_REMOTE) {}
  void Refresh(bool timerTick) override;
  bool OnCommand(const TWFcommand& command) override;

 private:
  void DeclareJobFields(PageBuilder& page) override;
  void ShowStatus();

  WarningLine warnings_;  ///< those that have paused it, or keep it from going on
};
