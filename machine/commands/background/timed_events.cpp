#include "machine/commands/background/timed_events.h"

#include <mutex>
#include <tuple>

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

/// Set when the threads "pending" and "timed events" have to end.
plat::Event stopEvent(plat::Event::Reset::manual);
/// CTRL_SignalStartup gives a legacy ink-supply unit a signal to save its configuration. This is how long the
/// signal still lasts, in ticks of 100 ms.
plat::Shared<std::uint8_t> signalCountdown;

/// Enters local mode, so that a job pauses, and logs the reason.
void Pause(const char* reason) {
  TWFlogger::Printf(ControlLog(), "EnterLocalMode due to %s", reason);
  CTRL_EnterLocalMode();
}

/// Returns true while the machine boots or waits for a homing. The start-up page then shows the covers, and
/// nothing moves that an open cover would have to stop.
[[nodiscard]] bool IsBeforeHoming() {
  return MachineState == MachineStateCode::booting ||
         MachineState == MachineStateCode::initializationRequired;
}

void RedrawPage() {
  if (ThePanel != nullptr) ThePanel->ShowPage({});
}

/// Keeps the warnings of open covers and of an external unit that has stopped up to date. Pauses a job when
/// the carriage's cover opens or closes, or when the external unit has stopped. Stops the media feed when the
/// media's cover opens or closes. When a cover closes, the job or the feed has usually stopped already. Not
/// for the VXK family, which has a task for all this.
void WatchCovers() {
  // SetMachineWarning returns true when the warning has changed. The cover has then just opened or closed.
  if (SetMachineWarning(warningCarriageCover, Plotter.carriageHalt != 0)) {
    if (IsBeforeHoming()) {
      RedrawPage();  // the start-up page, which shows the covers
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
  // A job makes the belt hold its position. Each change of this cover ends that, and takes the belt's power.
  if (JobRuns()) CTRL_SetOutput(OutputCode::yKeepPosition, 0);
}

/// Warns of a fold. The first fold in a job pauses the job, and no further fold counts until the job goes on.
void WatchFold() {
  const bool isDetected = CTRL_GetStatus(StatusCode::foldDetected) != 0;
  SetMachineWarning(warningFold, isDetected);
  if (!isDetected || !JobRuns() || FoldDetectedLatch.exchange(true)) return;
  const int folds = CurrentJobRecord.with([](PrintJobRecord& job) { return ++job.foldDetections; });
  TWFlogger::Printf(ControlLog(), "Fold detected (%d)", folds);
  CTRL_EnterLocalMode();
}

/// Puts the machine into the state "error" when a bus error has ended the cycle, because then only a restart
/// makes the machine ready again. Does so at every tick, since a homing or an emergency that ends meanwhile
/// changes the state as well.
void WatchCycle() {
  using enum MachineStateCode;
  if (!CTRL_HasLostBus()) return;
  for (MachineStateCode state : {initializationRequired, initializing, ready, halt}) {
    if (MachineState.compare_exchange(state, error)) Pause("bus failure");
  }
}

/// Ends remote mode when the machine has waited in it without a job for longer than the settings allow. Notes
/// that in the event log. The limit is a setting of the event log, and counts only while the log is switched
/// on. There is no limit when the setting is 0 minutes, or when remote mode was entered with a job.
void WatchIdleRemoteMode() {
  std::int64_t start = RemoteIdleStartTime;  // 0 when remote mode was entered with a job
  if (start == 0 || !RemoteMode) return;
  const std::int64_t now = plat::ticks_ms();
  if (JobRuns()) {
    // The time without a job begins anew when this job ends. This stores nothing if remote mode has just
    // ended on another thread, which has then set the time to 0.
    std::ignore = RemoteIdleStartTime.compare_exchange(start, now);
    return;
  }
  constexpr std::int64_t msPerMinute = 60'000;
  const int minutes = Parm("Settings.EventLog.RemoteModeTimeout").GetInt();
  if (!Parm("Settings.EventLog.EnableLog").IsOn() || minutes == 0 || now - start < minutes * msPerMinute)
    return;
  CTRL_EnterLocalMode();
  AddEvent(eventRemoteModeTimeout);
}

/// Gives a legacy ink-supply unit the signal to save its configuration, until the countdown that
/// CTRL_SignalStartup has started is over.
void CountSignalDown() {
  const std::uint8_t left = signalCountdown;
  // CTRL_SignalStartup may begin the countdown anew at this moment. So 1 is taken off here, because writing
  // `left - 1` would end the new countdown early.
  if (left != 0) signalCountdown.fetch_add(static_cast<std::uint8_t>(-1));
  Plotter.inkUnit.startupSignal = left != 0;
}

/// The work of the thread "timed events": all that is due by time, or by a change of an input.
class TimedEvents {
 public:
  static constexpr int tickMs = 1000 / IdleCare::ticksPerSecond;

  /// Does what is due now. To be called every `tickMs` milliseconds.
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
  /// Records the temperatures of the heads once a minute, in the minute's second half.
  void RecordHeadTemperatures() {
    const std::int64_t now = plat::now().seconds, minute = now / secondsPerMinute;
    if (!HeadsAreReady() || now % secondsPerMinute < secondsPerMinute / 2 || minute == recordedMinute_)
      return;
    recordedMinute_ = minute;
    AppendHeadTemp();
  }

  /// Logs an administrator out when the time is over that the settings allow for a login.
  void LogAdministratorOut() {
    const int level = TheApp->login.with([](const TWFlogin& login) { return login.userLevel; });
    const bool hasTimeLimit = Parm("Options.AutomaticLogout").IsOn() && level > levelPowerUser;
    const int timeoutSeconds = Parm("Options.AutomaticLogoutTimeout").GetInt() * secondsPerMinute;
    if (!login_.TickIfEnabled(hasTimeLimit, timeoutSeconds * 1000)) return;
    TWFlogger::Printf(ControlLog(), "Automatic admin logout!");
    if (ThePanel != nullptr) ThePanel->Login(TWFpanelApi::logoutAndShow);
    login_.Reset();
  }

  int ticks_ = 0;                    ///< calls of Tick since the last work that is due once a second
  std::int64_t recordedMinute_ = 0;  ///< the minute of the last record of temperatures, since 1970
  IntervalTimer login_;              ///< runs while an administrator is logged in
  IdleCare care_;
};

/// The thread "timed events".
void CheckTimedEventsThread() {
  TimedEvents events;
  while (!stopEvent.wait(TimedEvents::tickMs)) events.Tick();
  TWFlogger::Printf(ControlLog(), "CheckTimedEventsThread thread ended");
}

/// The thread "pending". Does chores as soon as they are posted. Looks at the feed and at the capping station
/// again and again, because no event tells of their changes.
void CheckPendingCommands() {
  constexpr std::size_t byStop = 0, byPoll = 2;  // places in the list of what is waited for
  TWFlogger::Printf(ControlLog(), "CheckPendingCommands thread started");
  actions::CappingWatch capping;
  plat::PeriodicTimer poll(actions::CappingWatch::periodMs * 1000L);  // in microseconds
  while (true) {
    const auto woken = plat::wait_any({&stopEvent, &ChorePosted(), &poll});
    if (woken == byStop) break;
    // A chore that could not be done yet stays posted, and is tried again at the next poll at the latest.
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
  CTRL_StopThreads();  // only a safeguard: the machine's start has ended the old threads already
  const std::scoped_lock lock(threadsMutex);
  stopEvent.reset();
  CTRL_ForgetInkLevels();  // so that a tank that is already low enters no event into the log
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
  // After the next start the belt's drive may count from another position. The media counter must not take
  // this for a movement of the belt.
  CTRL_StopBeltTracker();
}

void CTRL_SignalStartup() {
  signalCountdown = 12;  // ticks of 100 ms
}
