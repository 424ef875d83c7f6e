#include "printing/job_watch.h"

#include <algorithm>

#include "frameworklib/core/app.h"
#include "machine/commands/events.h"
#include "machine/commands/stops.h"
#include "model/words/head_state.h"
#include "model/words/machine_state.h"
#include "model/words/plotter_words.h"
#include "platform/clock.h"

namespace {

/// Returns true when an error has come since the job began, even if the operator has closed its box already.
bool HasError() {
  return ErrorEvent().is_set() || CurrentJob.firstError.get()[0] != 0;
}

/// Returns false when a job has to end because the machine is not ready. The halt key only pauses a job. An
/// emergency does end the job, but GoesOn notes that as a reason of its own.
bool MachineIsUp() {
  using enum MachineStateCode;
  const MachineStateCode state = MachineState;
  return state == ready || state == maintenance || state == halt || state == emergency;
}

}  // namespace

JobWatch::JobWatch(bool movesMachine)
    : movesMachine_(movesMachine),
      isDry_(HeadsInitState == HeadsStateCode::simulation),
      emergencies_(CTRL_EmergencyCount()) {}

bool JobWatch::HadEmergency() const {
  return Plotter.emergencyHalt != 0 || MachineState == MachineStateCode::emergency ||
         CTRL_EmergencyCount() != emergencies_;
}

bool JobWatch::GoesOn() {
  // The drives may report an emergency as an error before the program has read the input of the emergency
  // button. So the job waits a moment, and then notes an emergency below if there is one.
  if (reason_ < Stop::error && HasError()) {
    plat::sleep_ms(pollMs);
    Note(Stop::error);
  }
  if (HadEmergency()) Note(Stop::emergency);
  if (JobState == JobStateCode::aborting) Note(Stop::abort);
  // An aborted job prints no more, so it does not matter whether its heads are ready to print. But the
  // machine still has to bring them home.
  if (movesMachine_ && !MachineIsUp()) Fail("<Machine not ready>");
  if (reason_ == Stop::none && !isDry_ && !HeadsAreReady()) Fail("<Heads not ready>");
  return reason_ == Stop::none;
}

bool JobWatch::Enter(JobStateCode next) {
  if (!GoesOn()) return false;
  // JobState has changed when somebody has just aborted the job, and then it must stay as it is.
  JobStateCode expected = state_;
  if (!JobState.compare_exchange(expected, next)) {
    Note(Stop::abort);
    return false;
  }
  state_ = next;
  return true;
}

bool JobWatch::Require(bool hasSucceeded, std::string_view failure) {
  if (hasSucceeded) return true;
  // A command can fail before its driver has raised the error that explains the failure. So the job waits a
  // moment for that error.
  plat::sleep_ms(pollMs);
  if (GoesOn()) Fail(failure);
  return false;
}

bool JobWatch::TellFailureAtEnd(std::string_view text) {
  plat::sleep_ms(pollMs);  // the error that explains the failure may come a moment later
  GoesOn();                // notes an error or an emergency
  return Fail(text);
}

void JobWatch::Note(Stop reason) {
  reason_ = std::max(reason_, reason);
}

bool JobWatch::Fail(std::string_view text) {
  if (reason_ >= Stop::error) return false;
  Note(Stop::error);
  NoteFirstErrorOfJob({errorPrintJobFailed, 0, 0});  // for the job's record, without sub-codes
  TheApp->RaiseErrorText(errorPrintJobFailed, text);
  return true;
}
