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
/// The text of the error that JobWatch::Require raises when the heads have failed.
constexpr std::string_view headFailure = "<Head failure!>";

/// Returns true when carriage and heads know their positions, or when the program runs without motion
/// ("-no_ctrl", "-no_motion").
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
  // A dry job runs on a machine without heads ("-no_heads"), so it may begin although no heads are ready.
  if (!HeadsAreReady() && !watch_.IsDry()) return "<Heads not ready>";
  if (!MovesMachine()) return std::nullopt;  // a connection test needs only the heads
  // Test prints are possible in maintenance too.
  const bool isUp = MachineState == MachineStateCode::ready || MachineState == MachineStateCode::maintenance;
  if (!isUp || Plotter.emergencyHalt != 0 || ErrorEvent().is_set()) return "<Machine not ready>";
  if (!AxesAreReferenced() || CTRL_NeedsHoming() || CTRL_HasLostWiper()) return "<Initialization required>";
  if (ThePlotter->ink.cleaningRunning != 0) return "<Heads cleaning in progress>";
  // After a fault the pressure unit keeps the inlets of the heads shut, so the heads would run dry.
  if (ThePlotter->pmu.fault != 0 && !watch_.IsDry())
    return "<PMU unit fault>|<Page> \"Ink supply\": \"Reset fault\"";
  return std::nullopt;
}

// A print

void Job::Print() {
  account_.Open(order_, plan_);
  // A fold from before the job must not keep the heads from the capping at the job's end.
  FoldDetectedLatch = false;
  // The tasks that control the rolls read these two words during the job. The second one is how far the belt
  // moves for an advance, with the feeding compensation of the media profile.
  CurrentJob.mediaPresentAtStart = Plotter.media.present != 0;
  CurrentJob.firstAdvance = YCounts(CompensatedAdvance(plan_.advance));
  PRINT_ComputeAutoCleaningInterval();  // reads how often `care_` has to clean the heads

  // The job heats the heads only once there is a swathe to print.
  const bool isPrinted = StartHeads() && AwaitSwathe() && WarmHeads() && AwaitRemoteMode() && PrintSwathes();

  // RunOut feeds the finished print on. The job ends here, whether this feed succeeds or not.
  if (isPrinted) (void)motion_.RunOut();
  // The job does not print any more. So belt and rolls go back to the operator even before the heads are
  // capped.
  motion_.GiveBack();
  StopHeads();
  motion_.Park();
  motion_.SwitchOff();  // switches off what the job has switched on, such as the UV lamps
  // After an error or an emergency the operator owns the machine until he presses "play" again.
  if (watch_.Reason() >= JobWatch::Stop::error) CTRL_EnterLocalMode();
  account_.Close(Status(isPrinted));
}

bool Job::StartHeads() {
  const HeadJob job = {.mode = order_.mode.code,
                       .dotSize = order_.dotSize,
                       .colours = order_.colours,
                       .bidirectionalAlignment = CurrentMedia.bidirectionalAlignment[order_.mode.speedClass]};
  // When the heads refuse the job, Require ends the job with an error.
  if (!watch_.Require(watch_.IsDry() || HEAD_StartJob(job), headFailure)) return false;
  if (!watch_.Enter(JobStateCode::receiving)) return false;
  // From here on whoever has ordered the job can send its swathes.
  feed_.Open(plan_.swathes, {.width = plan_.width, .height = plan_.advance}, watch_.IsDry());
  return true;
}

bool Job::AwaitSwathe() {
  // A pause can begin while a job that prints waits here. Proceed then gives the machine to the operator
  // until the pause is over. Before the print the job has not taken the machine yet, so it only looks whether
  // it may go on.
  while (JobIsPrinting() ? motion_.Proceed() : watch_.GoesOn()) {
    // The semaphore counts the swathes that are ready to be printed.
    if (ReadySwathes().wait(JobWatch::pollMs)) return true;
    if (!watch_.Require(!feed_.HasFailed(), headFailure)) break;
  }
  return false;
}

bool Job::WarmHeads() {
  if (!watch_.Enter(JobStateCode::heating)) return false;
  if (watch_.IsDry()) return true;  // there are no heads to warm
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
  // Remote mode alone is not enough: while a cover is open, for instance, the job may not move the machine.
  // HasTurn then returns false and ends remote mode, so the operator has to press "play" again.
  while (watch_.GoesOn() && !motion_.HasTurn()) RemoteModeEvent().wait(JobWatch::pollMs);
  // The wait above also ends when the job has to end. Enter then returns false.
  return watch_.Enter(JobStateCode::printing);
}

bool Job::PrintSwathes() {
  // With the button "Step back" on the page of the heads' alignment, a test print begins one advance further
  // back on the media.
  const bool isTest = order_.kind == PrintOrder::Kind::testPrint;
  if (!motion_.MakeReady(isTest ? Parm("TestStepBack").GetInt() : 0) || !PrintSwathe()) return false;
  // Print has awaited the first swathe before it had the heads warmed. The others are awaited here.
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
  // A unidirectional job prints only on the way out, so the carriage goes back before the next pass.
  if (!plan_.isBidirectional && !motion_.Return()) return false;

  const std::optional<double> advance = motion_.Advance();
  if (advance) account_.CountSwathe(*advance);
  return advance.has_value();
}

std::optional<std::array<double, inkChannelLimit>> Job::EndPass() {
  const auto ink = watch_.IsDry() ? std::array<double, inkChannelLimit>{} : HEAD_EndPass();
  // The swathe is printed, so another one can be sent.
  if (watch_.Require(ink.has_value(), headFailure)) feed_.MakeRoom();
  return ink;
}

void Job::StopHeads() {
  feed_.Close();
  HEAD_SetIdleMode(true);
  HEAD_StopPrinting();
}

PrintJobRecord::Status Job::Status(bool isPrinted) const {
  using enum PrintJobRecord::Status;
  if (watch_.Reason() == JobWatch::Stop::error) return error;
  // An abort after the last swathe only cuts the feed at the end short. So the job counts as completed.
  return isPrinted && watch_.Reason() != JobWatch::Stop::emergency ? completed : terminatedFromPrinter;
}

// The heads' connection

void Job::TestConnection() {
  const auto swatheMs = plat::clamp_to_integer<std::int64_t>(plan_.swatheSeconds * 1000);
  bool goesOn = StartHeads();
  // Job control has set PrintedSwathes to 0 before the job.
  while (goesOn && PrintedSwathes < plan_.swathes && AwaitSwathe()) {
    // The carriage would take this time to print the swathe.
    const std::int64_t end = plat::ticks_ms() + swatheMs;
    while (watch_.GoesOn() && plat::ticks_ms() < end) plat::sleep_ms(JobWatch::pollMs);
    goesOn = watch_.GoesOn() && EndPass().has_value();
    // A connection test keeps no record, so the swathes are counted here and not by `account_`.
    if (goesOn) PrintedSwathes.fetch_add(1);
  }
  StopHeads();
}
