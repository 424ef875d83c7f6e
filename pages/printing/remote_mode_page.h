#pragma once

#include "pages/kit/watches.h"
#include "pages/printing/job_page.h"

/// Shown in remote mode, but for test prints. It ends that mode when a warning forbids printing.
class UI_PAGE_RemoteModePage final : public JobPage {
 public:
  UI_PAGE_RemoteModePage() : JobPage("RemoteModePage", ID_LOCAL, ID_REMOTE) {}
  void OnEnter() override;
  void OnLeave() override;
  void Refresh(bool timerTick) override;

 private:
  void DeclareJobFields(PageBuilder& page) override;
  void ShowActivity();

  ValueWatch<JobStateCode> jobState_{JobState};
  bool isBlinkDark_ = false;
};
