#pragma once

#include "pages/printing/job_page.h"
#include "pages/printing/warning_line.h"

/// The page that shows while a test print runs, also while the print is paused. When the print has ended, the
/// panel returns to the page on which it was started.
class UI_PAGE_TestPrintPage final : public JobPage {
 public:
  UI_PAGE_TestPrintPage() : JobPage("TestPrintPage", ID_TEST_LOCAL, ID_TEST_REMOTE) {}
  void Refresh(bool timerTick) override;
  bool OnCommand(const TWFcommand& command) override;

 private:
  void DeclareJobFields(PageBuilder& page) override;
  /// Shows in the status line why the print is paused, or else the state of the job.
  void ShowStatus();

  WarningLine warnings_;  ///< the warnings that have paused the print, or keep it from going on
};
