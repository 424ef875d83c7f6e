// Prints that are paused, resumed and aborted at random moments, from their first preparation to the heads'
// way home, and what an operator does in the pauses. The suite makes a few; others, and more, with
//   ELKFW_SEED=7 ELKFW_PRINTS=100 ./test Pauses
// Each print has a seed of its own, the next number, and a failure tells it.
#include <fmt/format.h>

#include <QString>
#include <algorithm>
#include <iostream>
#include <utility>

#include "app/scenarios/scenario.h"
#include "endurance/careless_hand/dice.h"
#include "machine/commands/commands.h"
#include "machine/commands/modes.h"
#include "machine/plotter.h"
#include "model/parameters.h"
#include "model/words/job_state.h"
#include "model/words/shared_variables.h"
#include "printing/job_control.h"
#include "printing/job_plan.h"
#include "printing/swathe_feed.h"
#include "support/roll_keys.h"

using sim::Family;

namespace {

#ifdef __SANITIZE_THREAD__
constexpr int usualPrints = 3;  // each takes ten times as long
#else
constexpr int usualPrints = 15;
#endif
constexpr std::int64_t second = 1000;
/// After which a touch has to count: a pass, an advance, or a washer that rises.
constexpr std::int64_t longestStep = 12 * second;

/// Judges by the plant what one print moves, and what nobody has asked for.
class PrintJudge {
 public:
  PrintJudge(const TestProgram& program, Family family, double advance)
      : program_(program), advance_(advance) {
    for (const Part& part : {Part{"x", 0.1, true}, Part{"z", 0.1, true}, Part{"belt", 0.1},
                             Part{"moving_roll", 0.1}, Part{"unwinder", 0.01}, Part{"winder", 0.01}}) {
      // That of a VXK keeps its web tight by itself.
      const bool keepsItself = family == Family::vxk && part.name == std::string_view("unwinder");
      if (program.Has(part.name) && !keepsItself) parts_.push_back(part);
    }
  }

  /// Between two steps of the clock.
  void Look();
  /// What moves until it stands again is the operator's.
  void OperatorMoves() {
    operatorMoves_ = true;
    operatorLetsGo_ = false;
    beltBeforeOperator_ = belt_;
  }
  void OperatorLetsGo() { operatorLetsGo_ = true; }
  /// In the middle of whatever the print moves.
  void NoteStop() {
    constexpr std::int64_t longestBrakingMs = 2 * second;
    wasStopped_ = true;
    freeSince_ = plat::ticks_ms() + longestBrakingMs;
  }
  /// Of a print that is over.
  void JudgeRest();

  /// What was wrong first; empty so far.
  [[nodiscard]] const std::string& Fault() const { return fault_; }

 private:
  struct Part {
    const char* name;
    double tolerance;  ///< mm, and turns
    bool isOfHeads = false;
    double place = 0;
  };

  void CountWay();
  void JudgeAdvance();
  void LookForStrangeMotion();
  void Blame(std::string fault) {
    if (fault_.empty()) fault_ = std::move(fault);
  }

  const TestProgram& program_;
  const double advance_;
  std::vector<Part> parts_;
  double belt_ = program_.Value("belt");
  double way_ = 0;  ///< of the belt since the last swathe, without the operator's
  int swathes_ = 0;
  double beltBeforeOperator_ = 0;
  static constexpr double tolerance = 1;  ///< mm, of the belt's ways
  static constexpr std::int64_t settlingMs = 500;
  std::int64_t freeSince_ = plat::ticks_ms() + settlingMs;  ///< nobody may move anything since then
  bool operatorMoves_ = false, operatorLetsGo_ = false;

  // Since the last swathe.
  bool hasOperatorFed_ = false, wasStopped_ = false;
  double wayBeforeFeed_ = 0;

  std::string fault_;
};

void PrintJudge::Look() {
  CountWay();
  // The job can count a swathe at any moment. So the count is read only once.
  const int printed = PrintedSwathes;
  if (printed > swathes_) JudgeAdvance();
  swathes_ = printed;
  LookForStrangeMotion();
}

void PrintJudge::CountWay() {
  const double belt = program_.Value("belt"), way = belt - std::exchange(belt_, belt);
  if (!operatorMoves_) {
    way_ += way;
  } else if (std::abs(belt - beltBeforeOperator_) > tolerance) {
    hasOperatorFed_ = true;
    wayBeforeFeed_ = way_;
  }
  if (!operatorLetsGo_ || program_.Value("belt.speed") != 0) return;
  constexpr std::int64_t longestTakeUpMs = 5 * second;  // rolls tighten their web behind a belt that stands
  operatorMoves_ = operatorLetsGo_ = false;
  freeSince_ = plat::ticks_ms() + longestTakeUpMs;
}

void PrintJudge::JudgeAdvance() {
  const auto isAbout = [&](double way) { return std::abs(way_ - way) < tolerance; };
  // What was off its place when the operator fed the media stays so: an advance that a stop has cut short, or
  // the way to and fro of a preparation that a pause has.
  const bool mayBeOff = hasOperatorFed_ && (wasStopped_ || isAbout(advance_ + wayBeforeFeed_));
  if (!isAbout(advance_) && !mayBeOff) {
    Blame(fmt::format("swathe {} had an advance of {:.1f} mm, not {:.1f}", PrintedSwathes.load(), way_,
                      advance_));
  }
  way_ = wayBeforeFeed_ = 0;
  hasOperatorFed_ = wasStopped_ = false;
}

void PrintJudge::JudgeRest() {
  // An abort calls off the ways to and fro of a preparation, but no advance. A stop cuts that short too.
  constexpr double longestBack = 101, longestForth = 51;  // mm
  const bool isComplete = PrintedSwathes == JobSwathes;
  const double least = isComplete ? -tolerance : -longestBack;
  const double most = isComplete ? tolerance : wasStopped_ ? 2 * advance_ : longestForth;
  if (way_ < least || way_ > most) {
    Blame(fmt::format("the belt has moved by {:.1f} mm after the last swathe", way_));
  }
}

void PrintJudge::LookForStrangeMotion() {
  const std::int64_t now = plat::ticks_ms();
  if (CurrentJob.isAtWork || operatorMoves_ || ThePlotter->ink.cleaningRunning != 0)
    freeSince_ = std::max(freeSince_, now + settlingMs);
  const bool headsMayGoHome = JobRuns() && (!JobIsWanted() || PrintedSwathes == JobSwathes);
  for (Part& part : parts_) {
    const double place = program_.Value(part.name), way = place - part.place;
    if (now < freeSince_ || (part.isOfHeads && headsMayGoHome)) {
      part.place = place;
    } else if (std::abs(way) > part.tolerance) {
      Blame(fmt::format("{} moves by itself, {:.1f} s after all stood", part.name,
                        static_cast<double>(now - freeSince_ + settlingMs) / second));
    }
  }
}

/// One that an operator interrupts. All chances follow from the seed.
class PausedPrint {
 public:
  PausedPrint(TestProgram& program, Family family, int seed)
      : program_(program), family_(family), dice_(seed) {
    program_.Watch([this] { judge_.Look(); });
  }
  ~PausedPrint() { program_.Watch({}); }

  /// Tells what it does. Returns what was wrong first, and nothing if all went well.
  [[nodiscard]] std::string Run();

 private:
  // The print.
  void Start();
  void AwaitAnyMoment();
  void Interrupt();
  void Abort();
  void Play();
  void AwaitEnd();

  // In its pauses.
  void UsePause();
  void Feed();
  void StopFeed();
  void OpenCover();
  void Clean();
  void BringHeadsHome();
  void RenewRoll();
  void TryRollKeys();

  void Press(int command, int testCommand);
  void Wait(std::int64_t ms) {
    const std::int64_t end = plat::ticks_ms() + ms;
    (void)program_.RunUntil([&] { return !IsWell() || plat::ticks_ms() >= end; }, ms + second);
  }
  void Await(const std::function<bool()>& done, std::int64_t limit, std::string_view otherwise) {
    if (IsWell() && !program_.RunUntil([&] { return !IsWell() || done(); }, limit)) Fail(otherwise);
  }
  void Tell(std::string_view what);
  void Fail(std::string_view what) {
    if (fault_.empty()) fault_ = what;
  }
  [[nodiscard]] bool IsWell() const { return fault_.empty() && judge_.Fault().empty(); }
  [[nodiscard]] static bool IsMidway() { return JobIsPrinting() && PrintedSwathes < JobSwathes; }

  TestProgram& program_;
  const Family family_;
  Dice dice_;
  PrintJudge judge_{program_, family_, 108.0 * HeadRowCount};
  const std::int64_t start_ = plat::ticks_ms();
  int feedButton_ = 0;           ///< that has begun a feed
  bool areHeadsHalted_ = false;  ///< on their way home
  std::string fault_;
};

// The print.

std::string PausedPrint::Run() {
  // As on the first print of a day: then a VX4 measures its rolls.
  if (family_ == Family::vx4 && dice_.OneIn(2)) ThePlotter->winder.diameter.SetValue(0);
  Start();
  for (int interruptions = dice_.Between(1, 4); interruptions > 0 && IsWell(); --interruptions) {
    AwaitAnyMoment();
    if (!JobRuns()) break;
    if (dice_.OneIn(8)) {
      Abort();
      break;
    }
    Interrupt();
    if (areHeadsHalted_) break;
    // He may think better of it at once.
    dice_.OneIn(3) ? Wait(dice_.Between(0, 600)) : UsePause();
    const bool isAborted = dice_.OneIn(10);
    if (isAborted) Abort();
    Play();
    if (isAborted) break;
  }
  AwaitEnd();
  if (IsWell()) return "";
  Tell("FAULT");
  return fault_.empty() ? judge_.Fault() : fault_;
}

void PausedPrint::Start() {
  const int swathes = dice_.Between(2, 4), width = dice_.Between(100, 500);
  if (dice_.OneIn(3)) {
    Tell(fmt::format("a job of {} swathes, {} mm wide", swathes, width));
    const auto feed = PRINT_StartJob({.name = "Order",
                                      .mode = PRINT_ActiveModes().back(),
                                      .colours = 1,
                                      .width = static_cast<double>(width),
                                      .swathes = swathes});
    if (!feed) return Fail("no job can start");
    for (int sent = 0; sent < swathes && feed->SendSwathe(); ++sent) {
    }
    return Play();
  }
  Tell(fmt::format("a test print of {} swathes, {} mm wide", swathes, width));
  Parm("TestWidth").SetInt(width);
  Parm("TestLength").SetInt(swathes * 108 * HeadRowCount);
  program_.Give(ID_FULLDENSITY);
}

void PausedPrint::AwaitAnyMoment() {
  const int printed = dice_.Between(PrintedSwathes, JobSwathes == 0 ? 1 : JobSwathes.load());
  Await([=] { return !JobRuns() || PrintedSwathes >= printed; }, 120 * second, "the print does not go on");
  const std::int64_t end = plat::ticks_ms() + dice_.Between(0, printed == 0 ? 15'000 : 4000);
  (void)program_.RunUntil([&] { return !IsWell() || !JobRuns() || plat::ticks_ms() >= end; });
}

void PausedPrint::Interrupt() {
  const char* const stop = family_ == Family::vxk   ? "rear_cover"
                           : family_ == Family::vx4 ? "key.halt"
                                                    : nullptr;
  if (stop != nullptr && JobIsPrinting() && dice_.OneIn(4)) {
    Tell(fmt::format("{} stops it", stop));
    areHeadsHalted_ = family_ == Family::vx4 && !IsMidway();
    judge_.NoteStop();
    program_.Do(fmt::format("set {} 1", stop));
    Wait(dice_.Between(500, 3000));
    program_.Do(fmt::format("set {} 0", stop));
    if (family_ == Family::vx4) {
      program_.Do("set key.restore 1");
      Wait(300);
      program_.Do("set key.restore 0");
    }
    Wait(second);
  } else if (dice_.OneIn(4)) {
    Tell("pauses by key");
    program_.Do("set key.pause 1");
    Wait(200);
    program_.Do("set key.pause 0");
  } else {
    Tell("pauses");
    Press(ID_LOCAL, ID_TEST_LOCAL);
  }
}

void PausedPrint::Abort() {
  StopFeed();
  Tell("aborts");
  program_.Give(ID_ABORTPRINT);
  if (program_.Box() == "Abort current job?") program_.Answer("Yes");
}

void PausedPrint::Play() {
  const bool isOver = !JobRuns() && program_.Page() != "TestPrintPage";
  if (!IsWell() || isOver) return StopFeed();
  Tell("plays");
  if (std::exchange(feedButton_, 0) != 0) judge_.OperatorLetsGo();  // it ends the feed
  const std::int64_t start = plat::ticks_ms();
  Press(ID_REMOTE, ID_TEST_REMOTE);
  if (plat::ticks_ms() - start > longestStep) Fail("the panel was deaf meanwhile");
}

void PausedPrint::AwaitEnd() {
  Await([] { return !JobRuns() && !CurrentJob.testDrawRunning; }, 180 * second, "it does not end");
  Tell("it ends");
  if (IsWell()) judge_.JudgeRest();
  if (!IsWell()) return;
  if (areHeadsHalted_ && (program_.Box() || !program_.IsOn("capped"))) {
    program_.AnswerBox("Cannot close capping", "Continue");
    BringHeadsHome();
  }
  if (!program_.IsOn("capped")) return Fail("the heads are not capped");
  TryRollKeys();
  Wait(dice_.Between(0, 5000));
  if (program_.Page() == "RemoteModePage") Press(ID_LOCAL, ID_LOCAL);  // else that waits for the next job
  Await([&] { return program_.Page() == "LocalModePage" && !CTRL_IsRemoteMode(); }, 2 * second,
        "it stays in remote mode");
}

void PausedPrint::Press(int command, int testCommand) {
  program_.Page() == "TestPrintPage" ? program_.Tap(testCommand) : program_.Give(command);
  if (program_.Box() == "Enable pressure roll ?") program_.Answer("Yes");
  if (const auto box = program_.Box()) Fail("a box: " + *box);
}

// In its pauses.

void PausedPrint::UsePause() {
  Await([] { return !CurrentJob.isAtWork; }, longestStep, "it is not paused");
  TryRollKeys();
  for (int things = dice_.Between(0, 2); things > 0 && IsWell() && !CurrentJob.isAtWork && feedButton_ == 0;
       --things) {
    const int thing = dice_.Between(1, 8);
    if (thing <= 3) {
      Feed();
    } else if (!IsMidway()) {
      continue;  // the heads are on their way home
    } else if (thing <= 5) {
      OpenCover();
    } else if (thing == 6) {
      BringHeadsHome();
    } else {
      thing == 7 ? Clean() : RenewRoll();
    }
  }
}

void PausedPrint::Feed() {
  feedButton_ = family_ != Family::vx3 && dice_.OneIn(3) ? ID_MEDIA_FEED_REV : ID_MEDIA_FEED_FWD;
  Tell(feedButton_ == ID_MEDIA_FEED_FWD ? "feeds" : "feeds back");
  judge_.OperatorMoves();
  program_.Give(feedButton_);
  const bool leavesItRunning = dice_.OneIn(3);
  if (leavesItRunning || dice_.OneIn(2)) Await(CTRL_IsFeeding, 30 * second, "the button feeds nothing");
  Wait(dice_.Between(0, 3000));
  if (!leavesItRunning) StopFeed();
}

void PausedPrint::StopFeed() {
  const int button = std::exchange(feedButton_, 0);
  if (button == 0) return;
  if (!program_.AwaitCommand()) Fail("the feed does not begin");
  if (MediaIsFed()) program_.Give(button);
  judge_.OperatorLetsGo();
  Wait(2 * second);
}

void PausedPrint::OpenCover() {
  const char* const cover = program_.Has("rear_cover") && dice_.OneIn(2) ? "rear_cover" : "cover";
  Tell(fmt::format("opens {}", cover));
  program_.Do(fmt::format("set {} 1", cover));
  Wait(dice_.Between(100, 3000));
  if (dice_.OneIn(2)) {
    Play();
    Wait(dice_.Between(100, 5000));
    if (CurrentJob.isAtWork) Fail("it prints behind an open cover");
  }
  program_.Do(fmt::format("set {} 0", cover));
  Tell("closes it");
  Wait(2 * second);
}

void PausedPrint::Clean() {
  Tell("cleans");
  judge_.OperatorMoves();
  program_.Give(ID_HEAD_CLEANING_SOFT);
  program_.AnswerBox("", "Yes");
  if (!program_.AwaitCommand()) Fail("the cleaning does not end");
  judge_.OperatorLetsGo();
}

void PausedPrint::BringHeadsHome() {
  Tell("takes the heads home");
  judge_.OperatorMoves();
  program_.Give(ID_HOME);
  if (!program_.AwaitCommand() || !program_.IsOn("capped")) Fail("the house does not cap the heads");
  judge_.OperatorLetsGo();
}

void PausedPrint::RenewRoll() {
  // In another job than a test print a VX3 sees by the belt's way whether there is media.
  if (family_ == Family::legacy || (family_ == Family::vx3 && TestPrintFlags == 0)) return;
  Tell("puts a new roll in");
  judge_.OperatorMoves();
  ChangeRoll(program_, family_);
  if (!MakeRollsReady(program_, family_)) Fail("its keys do not make it ready");
  judge_.OperatorLetsGo();
}

/// They are the operator's. One of a roll's two keys may find its web as tight as it gets.
void PausedPrint::TryRollKeys() {
  if (family_ == Family::legacy || !IsWell()) return;
  const std::string roll = family_ == Family::vxk ? "moving_roll" : dice_.OneIn(2) ? "unwinder" : "winder";
  const std::string key = "key." + (family_ == Family::vxk ? "roll" : roll);
  bool hasTurned = false;
  Tell("tries the keys of the " + roll);
  judge_.OperatorMoves();
  for (const char* const way : {"_forward", "_reverse"}) {
    // That of a VX3 takes the web up until it is tight: else the roll is not ready.
    const bool tightens = family_ == Family::vx3 && way == std::string_view("_reverse");
    const double before = program_.Value(roll);
    const auto turns = [&] { return std::abs(program_.Value(roll) - before) > 0.02; };
    program_.Do(fmt::format("set {}{} 1", key, way));
    (void)program_.RunUntil([&] { return turns() && !tightens; }, 1500);
    hasTurned = hasTurned || turns();
    program_.Do(fmt::format("set {}{} 0", key, way));
    Wait(500);
  }
  if (!hasTurned) Fail("its keys do not turn the " + roll);
  judge_.OperatorLetsGo();
  Wait(second);
}

void PausedPrint::Tell(std::string_view what) {
  const double seconds = static_cast<double>(plat::ticks_ms() - start_) / second;
  std::cout << fmt::format("{:7.2f} s  {:<35} state {}, {} of {} swathes, {}{}, x {:.0f}, belt {:.1f}",
                           seconds, what, static_cast<int>(JobState.load()), PrintedSwathes.load(),
                           JobSwathes.load(), CurrentJob.isAtWork ? "at work, " : "",
                           CTRL_IsRemoteMode() ? "remote" : "local", program_.Value("x"),
                           program_.Value("belt"))
            << std::endl;
}

struct PausedMachine {
  int model;
  int washerOverrun = 0;  ///< mm
};
void PrintTo(const PausedMachine& machine, std::ostream* out) {
  *out << machine.model;
}

class Pauses : public testing::WithParamInterface<PausedMachine>, public Scenario {
 protected:
  Pauses() : Scenario(GetParam().model) {
    program.Preset("Motion.Carriage.JogSpeed=60");
    program.Preset("Options.EnableTUVAltRestore=1");
    program.Preset(fmt::format("Settings.Belt.WasherOverrun={}", GetParam().washerOverrun));
    program.Preset(fmt::format("Status.Washer={:d}", GetParam().washerOverrun != 0));
  }
};
INSTANTIATE_TEST_SUITE_P(Scenario, Pauses,
                         testing::Values(PausedMachine{3}, PausedMachine{8}, PausedMachine{11},
                                         PausedMachine{12, 100}),
                         testing::PrintToStringParamName());

TEST_P(Pauses, LoseNothingAndLeaveTheMachineToTheOperator) {
  const int firstSeed = std::max(qEnvironmentVariableIntValue("ELKFW_SEED"), 1);
  const int asked = qEnvironmentVariableIntValue("ELKFW_PRINTS"), prints = asked > 0 ? asked : usualPrints;
  ASSERT_TRUE(GetsReady());
  for (int seed = firstSeed; seed < firstSeed + prints; ++seed) {
    std::cout << "seed " << seed << std::endl;
    const std::string fault = PausedPrint(program, family, seed).Run();
    if (!fault.empty()) {
      FAIL() << "seed " << seed << ": " << fault << '\n'
             << program.RunUntil([] { return false; }, 0).message();
    }
    ASSERT_TRUE(IsReady()) << "seed " << seed;
  }
}

}  // namespace
