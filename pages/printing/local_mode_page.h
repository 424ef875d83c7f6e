#pragma once

#include "model/words/job_state.h"
#include "pages/kit/operator_page.h"
#include "pages/kit/watches.h"
#include "pages/printing/warning_line.h"

/// The operator's main page, which shows in local mode. The operator then moves the machine by hand, and a
/// job waits until he presses "play".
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
  /// Shows the torque that the operator has set for the unwinder, and behind it in brackets the torque that
  /// is asked of the unwinder now. Hides the field while the unwinder does not work by its torque.
  void ShowUnwinderTorque();
  /// Shows the machine's warnings in the status line, one after the other. Without a warning the line tells
  /// what the job or the machine is doing.
  void ShowStatusLine(bool timerTick);
  /// Answers a touch of the status line. Asks the operator whether he wants to ignore the warning that the
  /// line shows, if that is allowed. A warning that he ignores does not forbid printing. With "No" a warning
  /// that he has ignored before counts again.
  void AskToIgnoreWarning() const;

  ValueWatch<JobStateCode> job_{JobState};  ///< the buttons in the top row depend on the job's state
  WarningLine warnings_;
};
