#pragma once

#include "model/words/job_state.h"
#include "pages/kit/operator_page.h"
#include "pages/kit/watches.h"
#include "pages/printing/warning_line.h"

/// The operator's main page: the machine is driven by hand, and a job waits until the play button is pressed.
class UI_PAGE_LocalModePage final : public OperatorPage {
 public:
  UI_PAGE_LocalModePage() : OperatorPage("LocalModePage") {}
  void Draw(TWFwndApi& window) override;
  void OnEnter() override;
  void OnLeave() override;
  void Refresh(bool timerTick) override;
  bool OnCommand(const TWFcommand& command) override;

 private:
  void Declare(PageBuilder& page) override;
  void ShowUnwinderTorque();
  void ShowStatusLine(bool timerTick);
  void AskToIgnoreWarning() const;

  ValueWatch<JobStateCode> job_{JobState};
  WarningLine warnings_;
};
