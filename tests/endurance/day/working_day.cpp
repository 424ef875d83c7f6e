/*
 * Works a simulated machine through a day of random jobs, cleanings, media changes and feeds, and
 * lets troubles break in at random times. The waiting goes through one function, which looks at
 * the machine again and again and leaves the work by an exception when a trouble is due or a box
 * opens unasked. The day's loop catches these, and a recovery that copes with whatever state was
 * left brings the machine back to rest before the work goes on. A shared pair of members decides
 * what a box means: whether one is expected, and whether a next trouble is set. Failures that
 * cannot be recovered from are thrown as runtime errors and end the day.
 */
#include "endurance/day/working_day.h"

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cstdlib>
#include <stdexcept>
#include <utility>

#include "frameworklib/core/app.h"
#include "frameworklib/ui/panel/panel_api.h"
#include "frameworklib/ui/touch.h"
#include "machine/commands/modes.h"
#include "machine/commands/startup.h"
#include "machine/plotter.h"
#include "model/media_profile.h"
#include "model/records/printed_jobs.h"
#include "model/words/head_state.h"
#include "model/words/job_state.h"
#include "model/words/machine_state.h"
#include "model/words/shared_variables.h"
#include "model/words/warnings.h"
#include "pages/printing/operating.h"
#include "support/roll_keys.h"

using Status = PrintJobRecord::Status;

namespace {

constexpr std::int64_t second = 1000, minute = 60 * second, longestJob = 30 * minute;
/// Real seconds without a look, after which the process ends: a thread that hangs holds the test's too.
constexpr unsigned longestSilence = 280;

// GoThrough compares a trouble's cause with this text, so it has to stay the very line that the
// list of troubles builds for the emergency.
constexpr const char* emergency = "set emergency 1";
constexpr const char* webPages[] = {"pjlist", "eventlog", "inkusage", "heads"};
constexpr const char* mediaNames[] = {"Silk", "Cotton", "Linen", "Wool"};

bool JobIsOver() {
  return !JobRuns() && !CurrentJob.testDrawRunning;
}

}  // namespace

// The default serves only for a variable that is not set; one that is set but does not begin with
// a number makes std::stoll throw.
std::int64_t RunSetting(const char* name, std::int64_t otherwise) {
  const char* const value = std::getenv(name);
  return value ? std::stoll(value) : otherwise;
}

// The troubles are chosen by family_, so that member has to be declared before them in the class.
// morning_ is the zero of the times that Tell prints.
WorkingDay::WorkingDay(TestProgram& program, const sim::Build& build, std::uint32_t seed)
    : program_(program),
      family_(build.family()),
      troubles_(TroublesOf(family_)),
      random_(seed),
      morning_(plat::ticks_ms()) {
  Tell("begins", fmt::format("model {}, seed {}", build.model, seed));
}

void WorkingDay::Begin() {
  // What the machine does for its heads by itself, and the full log of events.
  Parm("Settings.EventLog.EnableLog").SetInt(1);
  Parm("AutoCleaning").SetInt(1);
  Parm("Color%dAutoCleaning", 0).SetInt(1);
  Parm("AutoCleaningInterval").SetInt(3);
  Parm("InkSupply.Spitting.OnPrintSpace").SetInt(2);
  Parm("Motion.Belt.JogSpeed").SetInt(50);
  Parm("Motion.Carriage.JogSpeed").SetInt(60);
  // Nothing has gone wrong yet, but this also homes a machine that is not ready and leaves it
  // capped on the local mode page.
  Recover(false);
}

void WorkingDay::AttachBrowser() {
  browser_.emplace(program_);
  OpenStatusPage();
}

/// As in a tab behind another: it follows the program, and nothing is drawn.
void WorkingDay::OpenStatusPage() {
  Require(browser_->Open("status"), "the status page");
  browser_->Run("document.documentElement.style.display = 'none'");
}

void WorkingDay::Detach() {
  // The count has to be told first, since the mirror it comes from goes with the peer.
  if (peer_) Tell("the peer leaves", fmt::format("{} messages", peer_->Seen().messages));
  peer_.reset();
  browser_.reset();
}

void WorkingDay::Work(std::int64_t ms) {
  const std::int64_t evening = plat::ticks_ms() + ms;
  while (plat::ticks_ms() < evening) {
    // Drawn anew after each recovery, 18 to 342 seconds ahead and 180 on average, so the time that
    // a recovery takes does not count.
    nextTrouble_ = plat::ticks_ms() + Between(18 * second, 342 * second);
    try {
      while (plat::ticks_ms() < evening) DoSomething();
    } catch (const Interruption&) {
      GoThrough(troubles_[Between(0, std::ssize(troubles_) - 1)]);
    } catch (const Surprise&) {
      // With no next trouble set, a further box that nobody expects ends the day instead of
      // throwing another Surprise out of this handler.
      nextTrouble_.reset();
      Recover(true);
    }
  }
  nextTrouble_.reset();
}

// Brings the trouble into a paused job: one swathe of three is printed, and it is left to Recover
// to resume the rest.
void WorkingDay::WorkBriefly(const Trouble& trouble) {
  ChangeMedia();
  StartJob(3);
  Await("a swathe", [] { return PrintedSwathes == 1; });
  Pause(false);
  GoThrough(trouble);
}

void WorkingDay::CleanBriefly(const Trouble& trouble, const std::function<bool()>& moment) {
  try {
    Clean([&] {
      Await("the moment", moment);
      // Leaves the cleaning just as a trouble that falls due would, so the steps of Clean after
      // the callback are skipped.
      throw Interruption();
    });
  } catch (const Interruption&) {
    GoThrough(trouble);
  }
}

void WorkingDay::WarmUp() {
  ChangeMedia();
  // The panel keeps the picture of each list that it has drawn, and this one grows: each length is opened
  // once.
  for (const char* name : mediaNames) {
    // The first visit adds a profile that does not exist yet, and the second then has to choose it
    // from the list at its new length.
    for (int visits = 0; visits < 2; ++visits) ChooseProfile(name);
  }
  Feed();
  Print(Course::cleanedInPause, 4);
  Print(Course::abortedOnPanel, 4);
  for (const char* page : webPages) Browse(page);
  for (const Trouble& trouble : troubles_) {
    StartJob(4);
    Await("a swathe", [] { return PrintedSwathes != 0; });
    Wait(Between(0, 5 * second));
    GoThrough(trouble);
  }
}

// The kinds of work.

void WorkingDay::DoSomething() {
  // Of 100 lots, 60 print, 10 clean, 10 change the media, 8 feed, 3 browse (88 to 90) and 9 idle.
  const int lot = Between(0, 99);
  if (lot < 60) {
    constexpr Course courses[] = {Course::straight,       Course::straight,        Course::straight,
                                  Course::paused,         Course::paused,          Course::cleanedInPause,
                                  Course::abortedOnPanel, Course::abortedInBrowser};
    const Course course = courses[Between(0, std::size(courses) - 1)];
    // Four swathes are the least that Print can take, as it draws its turn from 1 to swathes - 3.
    Print(course, Between(4, 24));
  } else if (lot < 70) {
    Clean();
  } else if (lot < 80) {
    ChangeMedia();
  } else if (lot < 88) {
    Feed();
  } else if (lot < 91) {
    Browse(webPages[Between(0, std::size(webPages) - 1)]);
  } else {
    Tell("idles");
    // If an exception ends the wait, this stays on until Recover turns it off.
    Parm("InkSupply.Spitting.OnIdleEnable").SetInt(1);
    Wait(Between(30, 120) * second);
    EndIdleSpitting();
  }
  ComeToRest();
}

void WorkingDay::Print(Course course, int swathes) {
  StartJob(swathes);
  // Two swathes before the end at the latest, so that the job is still there for the finger.
  const int turn = Between(1, swathes - 3);
  Await(
      "a swathe", [&] { return PrintedSwathes >= turn; }, longestJob);
  // A job that is over before the peer has heard of it must not keep the script waiting, hence the
  // second condition.
  if (peer_) Await("the peer's news", [&] { return peer_->Seen().isPrinting || JobIsOver(); });
  Wait(Between(0, 500));

  Status status = Status::completed;
  // A job that was paused still has to end as completed, while both ways to abort have to leave
  // the same status in the record.
  if (course == Course::paused || course == Course::cleanedInPause) {
    Pause(course == Course::cleanedInPause);
    Resume();
  } else if (course == Course::abortedInBrowser) {
    Tell("aborts in the browser");
    status = Status::terminatedFromPrinter;
    if (browser_) {
      browser_->Run("askPrinter('abort_job')");
    } else {
      program_.Get("/abort_job");
    }
  } else if (course == Course::abortedOnPanel) {
    Tell("aborts on the panel");
    status = Status::terminatedFromPrinter;
    Tap(ID_ABORTPRINT);
  }
  AwaitEndOfJob();
  CheckRecord(status);
  ComeToRest();
}

void WorkingDay::StartJob(int swathes) {
  const std::string width = std::to_string(Between(1, 15) * 100);
  Tell("prints", fmt::format("{} swathes of {} mm", swathes, width));
  program_.LogIn(levelAdministrator);
  program_.ShowPage("AdvancedTests");
  program_.Enter(ID_TESTWIDTH, width);
  // The length is entered so that it gives the wanted count: 4 swathes with 2 head rows make 864.
  // The wait below relies on JobSwathes being equal to it.
  program_.Enter(ID_TESTLENGTH, std::to_string(swathes * 108 * HeadRowCount));
  Parm("TestDirection").SetInt(Between(0, 3) != 0);

  const double belt = program_.Value("belt");
  jobsBefore_ = GetPrintJobs().size();
  Tap(ID_FULLDENSITY);
  // Set only after the tap. If a trouble breaks in while the button is awaited, there is no job,
  // and Recover must not look for its record.
  beltAtJobStart_ = belt;
  Await(
      "the job's start", [&] { return JobIsPrinting() && JobSwathes == swathes; }, 11 * minute);
}

void WorkingDay::Pause(bool cleans) {
  Tell("pauses");
  Tap(ID_TEST_LOCAL);
  Await(
      "the pause", [] { return CurrentJobRecord.get().pauseCount != 0; }, 3 * minute);
  Wait(Between(1, 8) * second);
  if (!cleans) return;
  // This leaves the test print page, which is why Resume has to ask which page is shown before it
  // picks a button.
  program_.Give(ID_LOCALMODEPAGE);
  Clean();
}

void WorkingDay::Resume() {
  Tell("resumes");
  // The question about the pressure roll is a box too, and Look would take it for an error. If an
  // exception skips the reset below, Recover does it.
  expectsBox_ = true;
  Tap(program_.Page() == "TestPrintPage" ? ID_TEST_REMOTE : ID_REMOTE);
  if (program_.Box() == "Enable pressure roll ?") program_.Answer("Yes");
  expectsBox_ = false;
}

void WorkingDay::AwaitEndOfJob() {
  Await("the job's end", JobIsOver, longestJob);
  Await("the page after the job", [&] { return program_.Page() != "TestPrintPage"; });
}

// Without a status the job has been through a trouble: it may have ended in any way but in
// progress, or have left no record at all.
void WorkingDay::CheckRecord(std::optional<Status> status) {
  // The start is taken out as it is read, so each job is checked once. It has to be set when this
  // is called.
  const double fed = program_.Value("belt") - *std::exchange(beltAtJobStart_, std::nullopt);
  const PrintJobs jobs = GetPrintJobs();
  if (!status && jobs.size() == jobsBefore_) return;  // it was refused
  // Any other count ends the check here, since the last record would then not be known to be this
  // job's.
  ASSERT_EQ(jobs.size(), jobsBefore_ + 1);
  const PrintJobRecord& job = jobs.back();
  Tell(fmt::format("job ended with status {}", static_cast<int>(job.status)),
       fmt::format("{} mm, error {}", job.printedLength, job.error[0]));
  EXPECT_NE(job.status, Status::inProgress);
  EXPECT_EQ(job.status, status.value_or(job.status));
  if (job.status == Status::completed) {
    EXPECT_NEAR(job.printedLength, job.requestedLength, 1);
  }
  if (status || job.status == Status::completed) {
    // Before the first swathe a VX4 may measure new rolls by a piece that it feeds and takes back. A stop
    // between the two leaves the belt there.
    const double lost = family_ == sim::Family::vx4 && !status ? 50 : 0;  // mm
    // After a trouble on a VX4, 1000 mm printed agree with 998 to 1002 mm or 1048 to 1052 mm of
    // belt; in the other cases only with the first range.
    EXPECT_THAT(fed - job.printedLength,
                testing::AnyOf(testing::DoubleNear(0, 2), testing::DoubleNear(lost, 2)))
        << "the belt and the record differ";
  }
}

// The callback runs once, after the wiper's signal has gone off and before the command has ended.
// It may throw, and then the page is left as it is.
void WorkingDay::Clean(const std::function<void()>& whileWiping) {
  constexpr int kinds[] = {ID_HEAD_CLEANING_SOFT, ID_HEAD_CLEANING, ID_HEAD_STRONG_PURGE};
  Tell("cleans");
  Tap(ID_CLEANING);
  Tap(kinds[Between(0, std::size(kinds) - 1)]);
  // Answered without a wait in between, because a look at this moment would count the question as
  // an unexpected box.
  if (program_.Box() == "Clean all colors?") program_.Answer("Yes");
  Await(
      "the wiper", [&] { return !program_.IsOn("wiper.down"); }, 5 * minute);
  if (whileWiping) whileWiping();
  AwaitCommand();
  Tap(ID_BACK_FROM_CLEANING);
}

void WorkingDay::ChangeMedia() {
  Tell("changes the media");
  program_.Do("set media 0");
  // Unlike Wait, this does not check for a due trouble, so nothing can break in while the media is
  // out and leave it so.
  program_.RunFor(2 * second);
  if (family_ != sim::Family::legacy) program_.Do(fmt::format("set unwinder.diameter {}", Between(200, 350)));
  if (family_ == sim::Family::vx3 || family_ == sim::Family::vx4) program_.Do("set winder.diameter 120");
  program_.Do("set media 1");
  ThreadRolls();
  ChooseProfile(mediaNames[Between(0, std::size(mediaNames) - 1)]);
}

void WorkingDay::ThreadRolls() {
  const auto nextTrouble = std::exchange(nextTrouble_, std::nullopt);  // it would leave a key held
  Wait(second);
  for (const UnreadyRoll& roll : UnreadyRolls(family_)) {
    Tell(fmt::format("tightens the {}", roll.name));
    Require(Tighten(program_, roll), "a tight roll");
  }
  // A trouble that fell due in the meantime comes with the next wait. Until this line an
  // unexpected box ends the day, as Look finds no next trouble.
  nextTrouble_ = nextTrouble;
}

void WorkingDay::ChooseProfile(const std::string& name) {
  if (MEDIA_ProfileExists(name)) {
    program_.Choose(ID_MEDIANAME, name);
  } else {
    Tap(ID_ENTER_MENU_MEDIA);
    program_.Enter(ID_ADDMEDIA, name);
    Tap(ID_SAVEMEDIA);
  }
  AwaitCommand();
  program_.Enter(ID_HEAD_HEIGHT, std::to_string(Between(2, 6)));
  AwaitCommand();
  EXPECT_EQ(MEDIA_CurrentName(), name);
  if (peer_) Await("the peer's news", [&] { return peer_->Seen().media == name; });
}

void WorkingDay::Feed() {
  Tell("feeds");
  const double end = program_.Value("belt") + Between(200, 2000);
  Tap(ID_MEDIA_FEED_FWD);
  Await("the feed", [&] { return program_.Value("belt") >= end; });
  // Asked while the belt still runs, as the same button is tapped again below to stop it.
  if (peer_) Await("the peer's news", [&] { return peer_->Seen().feedDirection == feedingForward; });
  Tap(ID_MEDIA_FEED_FWD);
  Await(
      "the feed's end", [&] { return program_.Value("belt.speed") == 0; }, 5 * second);
  AwaitCommand();
}

/// It locks the panel for a second, and a touch that is lost then would be the script's fault.
void WorkingDay::EndIdleSpitting() {
  Parm("InkSupply.Spitting.OnIdleEnable").SetInt(0);
  // The lock may not have begun when the setting changes, and without this pause the wait below
  // could be over before it.
  Wait(second / 2);
  Await(
      "the panel", [] { return ThePanel->IsInputEnabled(); }, 10 * minute);
}

void WorkingDay::Browse(std::string_view path) {
  if (!browser_) return;
  Tell("browses", path);
  // The page that has been open since the last time has to be up to date.
  Require(browser_->Await("!document.querySelector('main').classList.contains('stale') && "
                          "job?.abort_job !== 'enabled'"),
          "the status page");
  Require(browser_->Open(path), path);
  // Back to the status page, so that it has followed the program for a while when the next visit
  // checks it.
  OpenStatusPage();
}

// Trouble, and the way back.

void WorkingDay::GoThrough(const Trouble& trouble) {
  // From here on no second trouble can break in. The caller's trouble is pointed to until the end,
  // so it has to outlive the call.
  nextTrouble_.reset();
  const bool isRelayQuick = Between(0, 1) != 0;
  program_.Do(fmt::format("set quick_relay {:d}", isRelayQuick));
  Tell("trouble: " + trouble.cause,
       fmt::format("{} relay, job state {}, x at {:.0f} mm/s, belt at {:.0f} mm/s",
                   isRelayQuick ? "quick" : "slow", static_cast<int>(JobState.load()),
                   program_.Value("x.speed"), program_.Value("belt.speed")));
  trouble_ = &trouble;
  // Both members are set before the cause is sent, so that the first box it raises is already
  // expected and can be matched with its errors.
  expectsBox_ = true;
  program_.Do(trouble.cause);
  if (trouble.cause == emergency) StandStill(trouble.mend);
  if (trouble.cure == Trouble::Cure::lateRestart) {
    // This cure depends on the computer's own clock, so letting the machine's time run would not
    // bring the error up.
    Require(program_.RunInRealTimeUntil([] { return ErrorBoxOpen.load() != 0; }), "the missing node's error");
  }
  if (trouble.cure == Trouble::Cure::restartWhenMet) {
    // The result does not matter: a job may end without meeting the cause, and then the trouble is
    // taken back all the same.
    static_cast<void>(Watch([] { return ErrorBoxOpen || JobIsOver(); }, 150 * second));
  }
  Wait(Between(3, 15) * second);
  if (!trouble.mend.empty()) program_.Do(trouble.mend);
  Recover(trouble.cure != Trouble::Cure::none);
  trouble_ = nullptr;
}

/// Half of the time the button is only touched. Either way nothing moves any more once the axes have braked.
void WorkingDay::StandStill(const std::string& release) {
  constexpr int brakingMs = 2000;
  if (Between(0, 1) == 0) {
    program_.time.pass(Between(20, 900));
    program_.Do(release);
  }
  Wait(brakingMs);
  const auto places = [&] {
    return std::array{program_.Value("x"), program_.Value("z"), program_.Value("belt")};
  };
  const auto before = places();
  // The places are read once after the braking and again 1 to 20 seconds later, and none may
  // differ by more than 0.1.
  Wait(Between(1, 20) * second);
  EXPECT_THAT(places(), testing::Pointwise(testing::DoubleNear(0.1), before))
      << "it moves after an emergency";
}

// Finds its way from any state: boxes first, since they stand in the way of the rest, then the
// pending command, the feed, a restart, the homing, and last the job that may still be there.
void WorkingDay::Recover(bool restarts) {
  expectsBox_ = true;
  Parm("InkSupply.Spitting.OnIdleEnable").SetInt(0);
  CloseBoxes();
  AwaitCommand();
  // The button switches the feed on as well as off, so it is pressed only if the media is moving.
  if (MediaFeeding.Value() != feedingStopped) program_.Give(ID_MEDIA_FEED_FWD);
  CloseBoxes();
  // The exchange stands first so that the wish is cleared even when a restart is due anyway;
  // otherwise it would cause another one in a later recovery.
  if (std::exchange(wantsRestart_, false) || restarts) Restart();
  expectsBox_ = false;

  if (MachineState != MachineStateCode::ready) {
    Tell("homes");
    Await("the job's end", JobIsOver);
    Tap(ID_INITIALIZE);
    Await(
        "the homing", [] { return MachineState == MachineStateCode::ready && !ThePlotter->MotionBusy; },
        5 * minute);
    Wait(second);
  }
  if (!JobIsOver() && !CTRL_IsRemoteMode() && JobState != JobStateCode::aborting) {
    if (program_.Page() != "TestPrintPage") program_.Give(ID_LOCALMODEPAGE);
    ThreadRolls();
    // Asked again because tightening the rolls takes time, in which the job may have ended.
    if (!JobIsOver()) Resume();
  }
  AwaitEndOfJob();
  // A start that is still noted belongs to a job whose record has not been checked, because the
  // work was left before that.
  if (beltAtJobStart_) CheckRecord(std::nullopt);
  program_.Give(ID_LOCALMODEPAGE);
  ThreadRolls();
  ComeToRest();
}

/// Each with the mildest answer that it offers.
void WorkingDay::CloseBoxes() {
  // Callers have expectsBox_ set, or the wait in this loop would throw at the very box it is to
  // close. Boxes that keep coming end the day after the twelfth.
  constexpr int mostBoxes = 12;
  for (int boxes = 0; boxes < mostBoxes; ++boxes) {
    Wait(2500);  // a legacy unit is told to forget its error meanwhile
    const std::optional<std::string> box = program_.Box();
    if (!box)
      return Await(
          "machine control", [] { return !CTRL_IsRestarting(); }, 10 * minute);
    Tell("error", *box);
    const auto isIn = [&](const std::string& part) { return box->find(part) != std::string::npos; };
    // One matching part of the text is enough. A box that matches none fails the test, but is
    // answered like the others, and the day goes on.
    if (!trouble_ || std::ranges::none_of(trouble_->errors, isIn)) {
      ADD_FAILURE() << "without a cause: " << *box << " after " << (trouble_ ? trouble_->cause : "nothing")
                    << Circumstances();
    }

    if (!program_.AnswerMildly())
      wantsRestart_ = true;  // perhaps of the program; that of machine control follows
  }
  GiveUp("the end of the boxes");
}

void WorkingDay::Restart() {
  Tell("restarts machine control");
  // Read before the restart, which ends the job. The box about it is answered below, before
  // CloseBoxes could count it as one without a cause.
  const bool endsJob = JobRuns();
  program_.Give(ID_EXIT_MAINTENANCE);
  Require(program_.AwaitStart(), "the restart");
  if (endsJob && program_.Box() == "Print job failed|Machine not ready #210") program_.Answer("Continue");
  CloseBoxes();
}

void WorkingDay::ComeToRest() {
  if (program_.Page() != "LocalModePage") program_.Give(ID_LOCALMODEPAGE);
  if (!program_.IsOn("capped")) {
    Tap(ID_HOME);
    AwaitCommand();
  }
  // A VX3 forgets the direction of a roll that hangs slack for a while.
  if (HasMachineWarning(warningWinderNotReady)) ThreadRolls();
  // The conditions have to hold at the same moment, so they are one wait and not four.
  Await("rest", [&] {
    return MachineState == MachineStateCode::ready && program_.IsOn("capped") &&
           program_.Value("belt.speed") == 0 && WarningsAgainstPrinting() == 0;
  });
  if (peer_) {
    Await("the peer's news", [&] {
      const ExchangePeer::Mirror seen = peer_->Seen();
      return seen.isLinked && !seen.isPrinting && seen.feedDirection == feedingStopped;
    });
  }
  if (browser_) {
    EXPECT_EQ(browser_->TakeFaults(), std::vector<std::string>());
  }
}

// Waiting.

bool WorkingDay::Watch(const std::function<bool()>& done, std::int64_t limit) {
  // A due trouble goes before the condition: it is thrown even if what was awaited has just come
  // true. The exceptions pass through RunUntil to Work or CleanBriefly.
  const auto isOver = [&] {
    if (plat::ticks_ms() >= nextLook_) Look();
    if (nextTrouble_ && plat::ticks_ms() >= *nextTrouble_) throw Interruption();
    return done();
  };
  return program_.RunUntil(isOver, limit);
}

void WorkingDay::Await(std::string_view what, const std::function<bool()>& done, std::int64_t limit) {
  if (!Watch(done, limit)) GiveUp(what);
}

void WorkingDay::Wait(std::int64_t ms) {
  const std::int64_t end = plat::ticks_ms() + ms;
  // The limit lies a second beyond the end, so that the clock ends the wait and not the limit,
  // which would give up.
  Await(
      "the time", [=] { return plat::ticks_ms() >= end; }, ms + second);
}

void WorkingDay::AwaitCommand() {
  Await(
      "the command's end", [] { return ThePanel->GetPendingCommand() == 0; }, 10 * minute);
}

void WorkingDay::Look() {
  nextLook_ = plat::ticks_ms() + second / 4;
  // Each look replaces the alarm of the one before, so it goes off only if the looks stop.
  alarm(longestSilence);
  if (onLook) onLook();
  if (const std::vector<std::string> damage = program_.plant.damage(); !damage.empty()) {
    GiveUp("damage: " + damage.front());
  }
  if (expectsBox_ || !program_.Box()) return;
  // Surprise is thrown only while a next trouble is set, which is while Work is there to catch it.
  // At other times the box ends the day.
  if (nextTrouble_) throw Surprise();
  GiveUp("an error without a cause");
}

void WorkingDay::Tap(int id) {
  Await(fmt::format("control {}", id), [&] { return program_.IsEnabled(id); });
  program_.Tap(id);
}

void WorkingDay::Tell(const std::string& what, std::string_view details) {
  const std::int64_t seconds = (plat::ticks_ms() - morning_) / second;
  // Counted by the first text alone, so numbers that vary belong in the details or each would get
  // a count of its own.
  ++tally_[what];
  // 3725 seconds are printed as 1:02:05.
  fmt::print("{}:{:02}:{:02} {}{}{}\n", seconds / 3600, seconds / 60 % 60, seconds % 60, what,
             details.empty() ? "" : ": ", details);
  std::fflush(stdout);
}

std::string WorkingDay::Circumstances() {
  // A condition that cannot come true and no time to wait make this fail at once, for the sake of
  // its message, of which the first line is dropped.
  const std::string failure = program_.RunUntil([] { return false; }, 0).message();
  return fmt::format("\nwarnings {:#x}, capped {}{}", MachineWarnings.load(), program_.IsOn("capped"),
                     failure.substr(failure.find('\n')));
}

void WorkingDay::GiveUp(std::string_view what) {
  Require(testing::AssertionFailure() << Circumstances(), what);
}

void WorkingDay::Require(const testing::AssertionResult& result, std::string_view what) {
  if (result) return;
  Tell("gives up", what);
  // Work does not catch this type, so it ends the day and not just the piece of work.
  throw std::runtime_error(fmt::format("{}: {}", what, result.message()));
}

// Both ends are included: from 1 to 3 there are 3 values, the remainder is 0 to 2, and 1 is added.
// The range must not be empty, or the division would be by zero.
int WorkingDay::Between(int least, int most) {
  return least + static_cast<int>(random_() % static_cast<unsigned>(most - least + 1));
}
