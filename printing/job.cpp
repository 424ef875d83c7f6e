#include "printing/job.h"

#include "frameworklib/core/app.h"
#include "frameworklib/core/log/logger.h"
#include "heads/heads.h"
#include "machine/commands/commands.h"
#include "machine/commands/events.h"
#include "machine/commands/modes.h"
#include "machine/commands/status.h"
#include "machine/commands/stops.h"
#include "machine/measures.h"
#include "machine/plotter.h"
#include "model/app_log.h"
#include "model/media_profile.h"
#include "model/parameters.h"
#include "model/words/machine_state.h"
#include "platform/clock.h"
#include "platform/number.h"
#include "printing/job_control.h"

namespace {

constexpr std::int64_t longestWarmingMs = 10 * 60'000;
constexpr std::string_view headFailure = "<Head failure!>";

bool AxesAreReferenced() {
  return ControlSimulation || MotionOff ||
         (CTRL_GetStatus(StatusCode::xReferenced) != 0 && CTRL_GetStatus(StatusCode::zReferenced) != 0);
}

}  // namespace

void Job::Run() {
  if (const auto refusal = Refusal()) {
    TheApp->RaiseErrorText(errorPrintJobFailed, *refusal);
    return;
  }
  TWFlogger::Printf(MainAppLog(), "Job '%s' started: %d swathes", order_.name.c_str(), plan_.swathes);
  JobSwathes = plan_.swathes;
  MovesMachine() ? Print() : TestConnection();
  TWFlogger::Printf(MainAppLog(), "Job '%s' ended after %d swathes", order_.name.c_str(),
                    PrintedSwathes.load());
}

std::optional<std::string_view> Job::Refusal() const {
  if (!HeadsAreReady() && !watch_.IsDry()) return "<Heads not ready>";
  if (!MovesMachine()) return std::nullopt;
  const bool isUp = MachineState == MachineStateCode::ready || MachineState == MachineStateCode::maintenance;
  if (!isUp || Plotter.emergencyHalt != 0 || ErrorEvent().is_set()) return "<Machine not ready>";
  if (!AxesAreReferenced() || CTRL_NeedsHoming() || CTRL_HasLostWiper()) return "<Initialization required>";
  if (ThePlotter->ink.cleaningRunning != 0) return "<Heads cleaning in progress>";
  return std::nullopt;
}

// A print

void Job::Print() {
  account_.Open(order_, plan_);
  FoldDetectedLatch = false;
  CurrentJob.mediaPresentAtStart = Plotter.media.present != 0;
  CurrentJob.firstAdvance = YCounts(CompensatedAdvance(plan_.advance));
  PRINT_ComputeAutoCleaningInterval();

  const bool isPrinted = StartHeads() && AwaitSwathe() && WarmHeads() && AwaitRemoteMode() && PrintSwathes();

  if (isPrinted) (void)motion_.RunOut();
  // From here on nothing resumes the job.
  motion_.GiveBack();
  StopHeads();
  motion_.Park();
  motion_.SwitchOff();
  if (watch_.Reason() >= JobWatch::Stop::error) CTRL_EnterLocalMode();
  account_.Close(Status(isPrinted));
}

bool Job::StartHeads() {
  const HeadJob job = {.mode = order_.mode.code,
                       .dotSize = order_.dotSize,
                       .colours = order_.colours,
                       .bidirectionalAlignment = CurrentMedia.bidirectionalAlignment[order_.mode.speedClass]};
  if (!watch_.Require(watch_.IsDry() || HEAD_StartJob(job), headFailure)) return false;
  if (!watch_.Enter(JobStateCode::receiving)) return false;
  feed_.Open(plan_.swathes, {.width = plan_.width, .height = plan_.advance}, watch_.IsDry());
  return true;
}

bool Job::AwaitSwathe() {
  // A job that prints also takes its pauses while it waits for a swathe, so that the operator can move the
  // carriage.
  while (JobIsPrinting() ? motion_.Proceed() : watch_.GoesOn()) {
    if (PassSemaphore().wait(JobWatch::pollMs)) return true;
    if (!watch_.Require(!feed_.HasFailed(), headFailure)) break;
  }
  return false;
}

bool Job::WarmHeads() {
  if (!watch_.Enter(JobStateCode::heating)) return false;
  if (watch_.IsDry()) return true;
  if (!watch_.Require(HEAD_ApplyHeaterSetpoints(true), headFailure)) return false;
  const std::int64_t end = plat::ticks_ms() + longestWarmingMs;
  while (!HEAD_AreWarm()) {
    plat::sleep_ms(JobWatch::pollMs);
    if (!watch_.GoesOn() || !watch_.Require(plat::ticks_ms() < end, "<Heads too cold>")) return false;
  }
  return true;
}

bool Job::AwaitRemoteMode() {
  if (!watch_.Enter(JobStateCode::awaitingRemoteMode)) return false;
  while (watch_.GoesOn() && !motion_.HasTurn()) RemoteModeEvent().wait(JobWatch::pollMs);
  return watch_.Enter(JobStateCode::printing);
}

/// The first swathe has been received already.
bool Job::PrintSwathes() {
  const bool isTest = order_.kind == PrintOrder::Kind::testPrint;
  if (!motion_.MakeReady(isTest ? Parm("TestStepBack").GetInt() : 0) || !PrintSwathe()) return false;
  for (int swathe = 1; swathe < plan_.swathes; ++swathe) {
    if (!care_.DoWhatIsDue(account_.PrintedLength()) || !AwaitSwathe() || !PrintSwathe()) return false;
  }
  return true;
}

bool Job::PrintSwathe() {
  if (!motion_.Pass()) return false;
  const auto ink = EndPass();
  if (!ink) return false;
  account_.CountPass(*ink);
  if (!plan_.isBidirectional && !motion_.Return()) return false;

  const std::optional<double> advance = motion_.Advance();
  if (advance) account_.CountSwathe(*advance);
  return advance.has_value();
}

std::optional<std::array<double, inkChannelLimit>> Job::EndPass() {
  const auto ink = watch_.IsDry() ? std::array<double, inkChannelLimit>{} : HEAD_EndPass();
  if (watch_.Require(ink.has_value(), headFailure)) feed_.MakeRoom();
  return ink;
}

void Job::StopHeads() {
  feed_.Close();
  HEAD_SetIdleMode(true);
  HEAD_StopPrinting();
}

/// A job that is aborted when all is printed still counts as completed: only its last feed is cut short.
PrintJobRecord::Status Job::Status(bool isPrinted) const {
  using enum PrintJobRecord::Status;
  if (watch_.Reason() == JobWatch::Stop::error) return error;
  return isPrinted && watch_.Reason() != JobWatch::Stop::emergency ? completed : terminatedFromPrinter;
}

// The heads' connection

/// Sends the heads their swathes at the pace of a print, and moves nothing.
void Job::TestConnection() {
  const auto swatheMs = plat::clamp_to_integer<std::int64_t>(plan_.swatheSeconds * 1000);
  bool goesOn = StartHeads();
  while (goesOn && PrintedSwathes < plan_.swathes && AwaitSwathe()) {
    const std::int64_t end = plat::ticks_ms() + swatheMs;
    while (watch_.GoesOn() && plat::ticks_ms() < end) plat::sleep_ms(JobWatch::pollMs);
    goesOn = watch_.GoesOn() && EndPass().has_value();
    if (goesOn) PrintedSwathes.fetch_add(1);
  }
  StopHeads();
}
