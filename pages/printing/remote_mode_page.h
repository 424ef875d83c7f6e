#pragma once

#include "pages/kit/watches.h"
#include "pages/printing/job_page.h"

/// The page that shows in remote mode, while jobs are printed or awaited. A test print has a page of its own.
/// This page also ends remote mode when a warning forbids printing.
class UI_PAGE_RemoteModePage final : public JobPage {
 public:
  UI_PAGE_RemoteModePage() : JobPage("RemoteModePage", ID_LOCAL, ID_REMOTE) {}
  void OnEnter() override;
  void OnLeave() override;
  void Refresh(bool timerTick) override;

 private:
  void DeclareJobFields(PageBuilder& page) override;
  /// Shows in the status line the state of the job. While the heads are spitting, which keeps their nozzles
  /// wet, or are cleaned during a job, shows that instead.
  void ShowActivity();

  ValueWatch<JobStateCode> jobState_{JobState};
  bool isBlinkDark_ = false;  ///< changes at each timer tick; a text that blinks is hidden while this is true
};
