// Reads the encoders, keeps the media counter, which follows the encoder of the belt, and checks the two
// encoders of the carriage.

#include <fmt/format.h>

#include <mutex>

#include "frameworklib/ui/window/gui_thread.h"
#include "heads/heads.h"
#include "machine/commands/apply.h"
#include "machine/commands/background/background.h"
#include "machine/commands/commands.h"
#include "machine/commands/long_functions.h"
#include "machine/commands/measuring/encoder_tracker.h"
#include "machine/commands/parking.h"
#include "machine/commands/status.h"
#include "machine/commands/waits.h"
#include "machine/inside/machine_axis.h"
#include "machine/log_channels.h"
#include "machine/measures.h"
#include "machine/plotter.h"
#include "model/parameters.h"
#include "model/records/counters.h"
#include "model/words/head_state.h"
#include "model/words/machine_state.h"
#include "platform/files/file_stream.h"

TWFflag DualXCheckRunning;

namespace {

ExchangeLock encoderLock;  ///< held while a legacy motion unit is asked for its encoders
std::mutex trackerMutex;   ///< guards `beltTracker`
EncoderTracker beltTracker;
Background dualXCheck;  ///< the thread that checks the carriage's encoders

/// Moves the carriage in small steps, and writes what its encoders read at each step. Returns false when a
/// move or the file has failed. Clearing DualXCheckRunning ends the check, and also the move that runs.
[[nodiscard]] bool RecordEncoders(plat::FileStream& file) {
  constexpr double firstMm = 400, stepMm = 0.5;
  // The carriage moves slowly, at 2 % of its highest speed, and with gentle ramps, in the drive's own unit.
  constexpr int speedPercent = 2, ramp = 1000;
  constexpr int settleMs = 1000;  // the carriage rests so long before each reading
  const auto goesOn = [] { return DualXCheckRunning != 0 && !LongSequence::IsToEnd(); };
  const TWFmandate::Scope scope(TWFmandate::Current().While(goesOn));
  const double width = Parm("Motion.Carriage.PrintingWidth").GetDouble();
  for (double mm = firstMm; mm < width; mm += stepMm) {
    const bool isThere = CTRL_Execute(CMD_X_POSITION | commandWait, XCounts(mm), moveAbsolute,
                                      XSpeed(speedPercent), ramp, ramp);
    if (isThere) (void)WaitForAny({&ThePlotter->StoppedEvent()}, settleMs);
    // A check that was ended has not failed, although its last move has.
    if (!goesOn()) return true;
    if (!isThere) return false;
    // The head controllers report their readings of the carriage's encoders in HeadDiagnosticValues.
    const std::string line = fmt::format("{},{},{}\n", CTRL_GetStatus(StatusCode::xPosition),
                                         HeadDiagnosticValues[0].load(), HeadDiagnosticValues[1].load());
    if (file.write(line.data(), line.size()) != line.size() || !file.flush()) return false;
  }
  return true;
}

/// Takes the heads out of the capping, records the encoders, and caps the heads again. Returns false when any
/// of that has failed.
[[nodiscard]] bool CheckEncoders() {
  // With this diagnostic value the head controllers tell what they read of the carriage's encoders.
  constexpr int reportsEncoders = 25;
  if (!CTRL_LeaveCapping()) {
    DualXCheckRunning = 0;
    return false;
  }
  const auto file = plat::FileStream::open("dual_x_enc_check.txt", "wt");
  CTRL_SetOutput(OutputCode::xPower, 1);  // the drive keeps its power between the many small moves
  TWHC_SetDiagnosticValue(reportsEncoders);
  const bool isRecorded = file != nullptr && RecordEncoders(*file);
  TWHC_SetDiagnosticValue(0);
  DualXCheckRunning = 0;  // from now on a touch of the button asks for another check

  const bool isCapped =
      CTRL_Execute(CMD_X_POSITION | commandWait, Parm("Motion.Carriage.CappingPosition").GetInt(),
                   moveAbsolute, XJogSpeed()) &&
      CTRL_SetCapping(cappingClose);
  CTRL_SetOutput(OutputCode::xPower, 0);
  return isRecorded && isCapped;
}

/// Carries out the check that DualXCheckRunning asks for. Moves nothing when this flag is cleared before the
/// check has begun. Returns false when the check has failed.
[[nodiscard]] bool RunCheck() {
  // The check takes more than an hour. As a LongSequence it is called off when somebody else needs the
  // carriage. This line may wait for another long function to end.
  const LongSequence sequence(LongSequence::AtEnd::capsHeads);
  if (DualXCheckRunning == 0) return true;
  const bool hasSucceeded = CheckEncoders();
  // A check that was called off leaves the carriage to somebody else, which is no failure.
  return hasSucceeded || LongSequence::IsCalledOff();
}

/// Carries out the checks that the button asks for, on the thread of `dualXCheck`. The button can ask for the
/// next one while the last one still waits for its beginning or caps the heads.
void RunChecks() {
  while (DualXCheckRunning != 0) {
    // The check also fails when its file cannot be written. If the heads are capped then, the operator is
    // told nothing.
    if (!RunCheck()) CTRL_TellOfUncappedHeads();
  }
}

}  // namespace

void CTRL_UpdateEncoders() {
  // Only a legacy motion unit has to be asked for the positions of its axes. On other machines the positions
  // arrive in every cycle.
  const TWFdrvPtr unit = ThePlotter->MotionDrv.Get();
  if (unit == nullptr || ControlSimulation || MotionOff || !CycleRuns()) return;
  const std::scoped_lock lock(encoderLock);
  // WriteCommands gives the unit the command to read its encoders, and takes over their positions.
  if (!unit->WriteCommands()) TWFlogger::Printf(ControlLog(), "UpdateEncoders Failed!");
}

void CTRL_StartBeltTracker() {
  const std::scoped_lock lock(trackerMutex);
  beltTracker.Start(MediaCounter, Plotter.YEncoderPosition);
}

void CTRL_StopBeltTracker() {
  const std::scoped_lock lock(trackerMutex);
  beltTracker.Stop();
}

void CTRL_ResetMediaCounter() {
  const std::scoped_lock lock(trackerMutex);
  beltTracker.Reset();
  MediaCounter = 0;  // while the tracker is stopped, Reset leaves the counter alone
}

void CTRL_UpdateBeltTracker() {
  const std::scoped_lock lock(trackerMutex);
  beltTracker.Update(Plotter.YEncoderPosition);
}

bool CTRL_CheckDualXEncoders() {
  DualXCheckRunning = 1;
  return RunCheck();
}

void CTRL_ToggleDualXCheck() {
  // The flag is set before the thread starts. So the page shows at once that the check runs, and a touch that
  // ends the check counts from now on.
  if (dualXCheck.Begin(
          "encoder check", [] { DualXCheckRunning = 1; }, RunChecks))
    return;
  DualXCheckRunning = DualXCheckRunning == 0;  // the thread still runs, and looks at the flag again
}

void CTRL_AwaitDualXCheck() {
  // Clearing the flag ends the check. But a touch of the button may still ask for another check, so the flag
  // is cleared again and again.
  constexpr int pollMs = 50;
  while (dualXCheck.Runs()) {
    DualXCheckRunning = 0;
    UI_Sleep(pollMs);
  }
}
