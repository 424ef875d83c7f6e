#pragma once

#include "pages/printing/job_page.h"

/// Shown while a test print runs, also through its pauses. At its end the page returns to where it was
/// started.
class UI_PAGE_TestPrintPage final : public JobPage {
 public:
  UI_PAGE_TestPrintPage() : JobPage("TestPrintPage", ID_TEST_LOCAL, ID_TEST_REMOTE) {}
  void Refresh(bool timerTick) override;
  bool OnCommand(const TWFcommand& command) override;

 private:
  void DeclareJobFields(PageBuilder& page) override;
};
