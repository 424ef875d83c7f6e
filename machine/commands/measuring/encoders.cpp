// Reading the encoders, the media counter that follows the belt's, and the check of the carriage's two.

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

ExchangeLock encoderLock;
std::mutex trackerMutex;
EncoderTracker beltTracker;
Background dualXCheck;

/// False when a move or the file has failed. Clearing DualXCheckRunning also ends the move that runs.
[[nodiscard]] bool RecordEncoders(plat::FileStream& file) {
  constexpr double firstMm = 400, stepMm = 0.5;
  constexpr int speedPercent = 2, ramp = 1000, settleMs = 1000;
  const auto goesOn = [] { return DualXCheckRunning != 0 && !LongSequence::IsToEnd(); };
  const TWFmandate::Scope scope(TWFmandate::Current().While(goesOn));
  const double width = Parm("Motion.Carriage.PrintingWidth").GetDouble();
  for (double mm = firstMm; mm < width; mm += stepMm) {
    const bool isThere = CTRL_Execute(CMD_X_POSITION | commandWait, XCounts(mm), moveAbsolute,
                                      XSpeed(speedPercent), ramp, ramp);
    if (isThere) (void)WaitForAny({&ThePlotter->StoppedEvent()}, settleMs);
    if (!goesOn()) return true;
    if (!isThere) return false;
    const std::string line = fmt::format("{},{},{}\n", CTRL_GetStatus(StatusCode::xPosition),
                                         HeadDiagnosticValues[0].load(), HeadDiagnosticValues[1].load());
    if (file.write(line.data(), line.size()) != line.size() || !file.flush()) return false;
  }
  return true;
}

[[nodiscard]] bool CheckEncoders() {
  constexpr int reportsEncoders = 25;
  if (!CTRL_LeaveCapping()) return false;
  const auto file = plat::FileStream::open("dual_x_enc_check.txt", "wt");
  CTRL_SetOutput(OutputCode::xPower, 1);
  TWHC_SetDiagnosticValue(reportsEncoders);
  const bool isRecorded = file != nullptr && RecordEncoders(*file);
  TWHC_SetDiagnosticValue(0);

  const bool isCapped =
      CTRL_Execute(CMD_X_POSITION | commandWait, Parm("Motion.Carriage.CappingPosition").GetInt(),
                   moveAbsolute, XJogSpeed()) &&
      CTRL_SetCapping(cappingClose);
  CTRL_SetOutput(OutputCode::xPower, 0);
  return isRecorded && isCapped;
}

}  // namespace

void CTRL_UpdateEncoders() {
  // Only a legacy unit has to be asked. The positions of other machines arrive in every cycle.
  const TWFdrvPtr unit = ThePlotter->MotionDrv.Get();
  if (unit == nullptr || ControlSimulation || MotionOff || !CycleRuns()) return;
  const std::scoped_lock lock(encoderLock);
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
  MediaCounter = 0;
}

void CTRL_UpdateBeltTracker() {
  const std::scoped_lock lock(trackerMutex);
  beltTracker.Update(Plotter.YEncoderPosition);
}

bool CTRL_CheckDualXEncoders() {
  const LongSequence sequence(LongSequence::AtEnd::capsHeads);
  DualXCheckRunning = 1;
  const bool hasSucceeded = CheckEncoders();
  DualXCheckRunning = 0;
  return hasSucceeded || LongSequence::IsCalledOff();
}

void CTRL_ToggleDualXCheck() {
  if (dualXCheck.Runs()) {
    DualXCheckRunning = 0;
    return;
  }
  dualXCheck.Begin(
      "encoder check", [] { DualXCheckRunning = 1; },
      [] {
        if (!CTRL_CheckDualXEncoders()) CTRL_TellOfUncappedHeads();
      });
}

void CTRL_AwaitDualXCheck() {
  constexpr int pollMs = 50;
  while (dualXCheck.Runs()) {
    DualXCheckRunning = 0;
    UI_Sleep(pollMs);
  }
}
