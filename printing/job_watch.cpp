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

/// True also for an error whose box was closed at once.
bool HasError() {
  return ErrorEvent().is_set() || CurrentJob.firstError.get()[0] != 0;
}

/// True also in the state `halt`, as the halt key only pauses a job.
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
  // The drives may complain of an emergency stop before its input has been read.
  if (reason_ < Stop::error && HasError()) {
    plat::sleep_ms(pollMs);
    Note(Stop::error);
  }
  if (HadEmergency()) Note(Stop::emergency);
  if (JobState == JobStateCode::aborting) Note(Stop::abort);
  if (movesMachine_ && !MachineIsUp()) Fail("<Machine not ready>");
  if (reason_ == Stop::none && !isDry_ && !HeadsAreReady()) Fail("<Heads not ready>");
  return reason_ == Stop::none;
}

bool JobWatch::Enter(JobStateCode next) {
  if (!GoesOn()) return false;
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
  // A command tells its failure before the driver has raised the error.
  plat::sleep_ms(pollMs);
  if (GoesOn()) Fail(failure);
  return false;
}

bool JobWatch::TellFailureAtEnd(std::string_view text) {
  plat::sleep_ms(pollMs);
  GoesOn();
  return Fail(text);
}

void JobWatch::Note(Stop reason) {
  reason_ = std::max(reason_, reason);
}

bool JobWatch::Fail(std::string_view text) {
  if (reason_ >= Stop::error) return false;
  Note(Stop::error);
  NoteFirstErrorOfJob({errorPrintJobFailed, 0, 0});
  TheApp->RaiseErrorText(errorPrintJobFailed, text);
  return true;
}
