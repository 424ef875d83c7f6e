#include "machine/commands/background/timed_events.h"

#include <mutex>

#include "frameworklib/core/app.h"
#include "frameworklib/ui/panel/panel_api.h"
#include "machine/commands/actions/actions.h"
#include "machine/commands/apply.h"
#include "machine/commands/background/chores.h"
#include "machine/commands/background/idle_care.h"
#include "machine/commands/modes.h"
#include "machine/commands/startup.h"
#include "machine/commands/status.h"
#include "machine/log_channels.h"
#include "model/machine_model.h"
#include "model/parameters.h"
#include "model/records/climate_log.h"
#include "model/records/events.h"
#include "model/words/head_state.h"
#include "model/words/job_state.h"
#include "model/words/machine_state.h"
#include "model/words/plotter_words.h"
#include "model/words/shared_variables.h"
#include "model/words/warnings.h"
#include "platform/clock.h"
#include "platform/threads/thread.h"

namespace {

constexpr int secondsPerMinute = 60;

plat::Event stopEvent(plat::Event::Reset::manual);
plat::Shared<std::uint8_t> signalCountdown;  ///< ticks

void Pause(const char* reason) {
  TWFlogger::Printf(ControlLog(), "EnterLocalMode due to %s", reason);
  CTRL_EnterLocalMode();
}

/// Before homing the start-up page shows the covers, and nothing moves that they would have to stop.
[[nodiscard]] bool IsBeforeHoming() {
  return MachineState == MachineStateCode::booting ||
         MachineState == MachineStateCode::initializationRequired;
}

void RedrawPage() {
  if (ThePanel != nullptr) ThePanel->ShowPage({});
}

/// The VXK family has a task for this.
void WatchCovers() {
  if (SetMachineWarning(warningCarriageCover, Plotter.carriageHalt != 0)) {
    if (IsBeforeHoming()) {
      RedrawPage();
    } else if (RemoteMode) {
      Pause("Cover Open status changed");
    }
  }

  const bool isStoppedFromOutside = CTRL_GetStatus(StatusCode::externalStop) != 0;
  SetMachineWarning(warningExternalUnit, isStoppedFromOutside);
  if (isStoppedFromOutside && JobIsPrinting() && RemoteMode) Pause("External Stop");

  if (!SetMachineWarning(warningMediaCover, Plotter.media.halt != 0)) return;
  if (IsBeforeHoming()) return RedrawPage();
  TWFlogger::Printf(ControlLog(), "Media Feed STOP due to rear_cover_open change");
  CTRL_Execute(CMD_MEDIA_FEED, feedingStopped);
  if (JobRuns()) CTRL_SetOutput(OutputCode::yKeepPosition, 0);
}

void WatchFold() {
  const bool isDetected = CTRL_GetStatus(StatusCode::foldDetected) != 0;
  SetMachineWarning(warningFold, isDetected);
  if (!isDetected || !JobRuns() || FoldDetectedLatch.exchange(true)) return;
  const int folds = CurrentJobRecord.with([](PrintJobRecord& job) { return ++job.foldDetections; });
  TWFlogger::Printf(ControlLog(), "Fold detected (%d)", folds);
  CTRL_EnterLocalMode();
}

/// A bus error has ended the cycle: nothing but a restart makes the machine ready again. Looked at in every
/// tick, since a homing or an emergency may come to its end meanwhile.
void WatchCycle() {
  using enum MachineStateCode;
  if (!CTRL_HasLostBus()) return;
  for (MachineStateCode state : {initializationRequired, initializing, ready, halt}) {
    if (MachineState.compare_exchange(state, error)) Pause("bus failure");
  }
}

void WatchIdleRemoteMode() {
  const std::int64_t start = RemoteIdleStartTime;
  const int minutes = Parm("Settings.EventLog.RemoteModeTimeout").GetInt();
  if (JobRuns() || !RemoteMode || !Parm("Settings.EventLog.EnableLog").IsOn() || minutes == 0 || start == 0 ||
      plat::now().seconds - start < minutes * secondsPerMinute) {
    return;
  }
  CTRL_EnterLocalMode();
  AddEvent(eventRemoteModeTimeout);
}

void CountSignalDown() {
  const std::uint8_t left = signalCountdown;
  if (left != 0) signalCountdown.fetch_add(static_cast<std::uint8_t>(-1));
  Plotter.inkUnit.startupSignal = left != 0;
}

/// What is due by time, or by a change of an input.
class TimedEvents {
 public:
  static constexpr int tickMs = 1000 / IdleCare::ticksPerSecond;

  void Tick() {
    if (++ticks_ == IdleCare::ticksPerSecond) {
      ticks_ = 0;
      CTRL_UpdateEnvironment();
      CTRL_UpdateInkStatus();
      RecordHeadTemperatures();
    }
    LogAdministratorOut();
    care_.FollowRecirculation();
    if (!ModelIs(models::vxkFamily)) WatchCovers();
    WatchFold();
    WatchCycle();
    WatchIdleRemoteMode();
    CountSignalDown();
    care_.DoWhatIsDue();
    CTRL_UpdateBeltTracker();
  }

 private:
  /// In the second half of each minute.
  void RecordHeadTemperatures() {
    const std::int64_t now = plat::now().seconds, minute = now / secondsPerMinute;
    if (!HeadsAreReady() || now % secondsPerMinute < secondsPerMinute / 2 || minute == recordedMinute_)
      return;
    recordedMinute_ = minute;
    AppendHeadTemp();
  }

  void LogAdministratorOut() {
    const int level = TheApp->login.with([](const TWFlogin& login) { return login.userLevel; });
    const bool counts = Parm("Options.AutomaticLogout").IsOn() && level > levelPowerUser;
    const int seconds = Parm("Options.AutomaticLogoutTimeout").GetInt() * secondsPerMinute;
    if (!login_.TickIfEnabled(counts, seconds * 1000)) return;
    TWFlogger::Printf(ControlLog(), "Automatic admin logout!");
    if (ThePanel != nullptr) ThePanel->Login(TWFpanelApi::logoutAndShow);
    login_.Reset();
  }

  int ticks_ = 0;
  std::int64_t recordedMinute_ = 0;
  IntervalTimer login_;
  IdleCare care_;
};

void CheckTimedEventsThread() {
  TimedEvents events;
  while (!stopEvent.wait(TimedEvents::tickMs)) events.Tick();
  TWFlogger::Printf(ControlLog(), "CheckTimedEventsThread thread ended");
}

void CheckPendingCommands() {
  constexpr std::size_t byStop = 0, byPoll = 2;
  TWFlogger::Printf(ControlLog(), "CheckPendingCommands thread started");
  actions::CappingWatch capping;
  plat::PeriodicTimer poll(actions::CappingWatch::periodMs * 1000L);
  while (true) {
    const auto woken = plat::wait_any({&stopEvent, &ChorePosted(), &poll});
    if (woken == byStop) break;
    DoPostedChores();
    actions::EndFailedFeed();
    if (woken == byPoll) capping.Poll();
  }
  TWFlogger::Printf(ControlLog(), "CheckPendingCommands thread ended");
}

std::mutex threadsMutex;
plat::Thread pendingCommandsThread, timedEventsThread;

}  // namespace

void CTRL_StartThreads() {
  CTRL_StopThreads();
  const std::scoped_lock lock(threadsMutex);
  stopEvent.reset();
  CTRL_ForgetInkLevels();
  pendingCommandsThread = plat::Thread("pending", plat::Priority::normal, CheckPendingCommands);
  timedEventsThread = plat::Thread("timed events", plat::Priority::normal, CheckTimedEventsThread);
}

void CTRL_StopThreads() {
  const std::scoped_lock lock(threadsMutex);
  if (!timedEventsThread.joinable()) return;
  stopEvent.set();
  pendingCommandsThread.join();
  timedEventsThread.join();
  DropPostedChores();
  // The next drive of the belt may count from elsewhere.
  CTRL_StopBeltTracker();
}

void CTRL_SignalStartup() {
  signalCountdown = 12;
}
