/*
 * Runs every motion of an axis against each trouble and checks how it ends and that the motor then
 * stands. MotionCases builds the rows and the test End picks the way through a Trial: undisturbed,
 * lacking, into trouble, or interrupted in each state. A Trial is prepared first, which records
 * the idle states that later checks compare with and brings the axis to its start. Requests go
 * through Ask and Hold, which turn the driver's result into 0, an error code or letGo. Troubles
 * are scheduled on the rig before the request, since the request may block until the motion ends.
 */
#include "drivers/motions.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <optional>
#include <thread>

#include "frameworklib/automation/control/state_list.h"

namespace {

using enum TWFmotion;

// In the order of the enumeration, whose values index the names below and serve as ranks in
// Interrupt: a lower value goes first.
constexpr TWFmotion allMotions[] = {home, move, torque, jog};
constexpr const char* motionNames[] = {"Home", "Move", "Torque", "Jog"};
// One entry for each Trouble, in its order. The size also sets how many rows MotionCases makes, so
// a new trouble needs a name here to be tested.
constexpr const char* troubleNames[] = {"",        "NewRequest", "Halt",  "Fault",
                                        "Blocked", "Abandoned",  "Cable", "CycleEnds"};

const char* NameOf(TWFmotion motion) {
  return motionNames[static_cast<int>(motion)];
}
bool IsHeld(TWFmotion motion) {
  return motion == jog || motion == torque;
}
bool Has(std::span<const TWFmotion> motions, TWFmotion motion) {
  return std::ranges::count(motions, motion) != 0;
}

/// The states of all state machines, as the monitors show them.
std::string States() {
  std::string states;
  for (int i = 0; i < TWFstateList::Count(); ++i) {
    if (const auto list = TWFstateList::CopyAt(i)) states += list->title + list->current + " ";
  }
  return states;
}

/// A machine of one axis, which stands at its start.
class Trial {
 public:
  explicit Trial(const MotionCase& row) : row_(row), axis_(row.make(rig_)) {}

  // A failed assertion leaves only this method, so callers have to wrap it in
  // ASSERT_NO_FATAL_FAILURE.
  void Prepare() {
    ASSERT_TRUE(rig_.Start()) << testing::PrintToString(rig_.Errors());
    rig_.RunFor(100);
    // Taken while the driver runs but nothing has been asked of it; IsIdle compares with this text
    // from here on.
    idleStates_ = States();
    axis_->Prepare();
    if (Can(home)) {
      ASSERT_EQ(Ask(home, axis_->longest), 0);
    }
    if (Can(move)) {
      ASSERT_EQ(Ask(move, axis_->longest, axis_->start), 0);
    }
    ExpectRest();
  }

  void RunUndisturbed() {
    Complete(row_.motion, axis_->target);
    ExpectRest();
    EXPECT_THAT(rig_.Errors(), testing::IsEmpty());
  }

  void RunLacking() {
    constexpr int atOnceMs = 20;
    // Above 0 means a real error code: neither success nor letGo, which is -1, will do.
    EXPECT_GT(Ask(row_.motion, atOnceMs), 0) << "the waiter learns that it was not done";
    ExpectRest();
  }

  void RunIntoTrouble() {
    const int expected = Expected();
    if (expected == MotionAdapter::impossible) GTEST_SKIP();
    StrikeOnceItTurns();
    // A held motion does not end by itself, so waiting for it here would only run into the
    // time-out. Its result comes from the release below.
    int result = Ask(row_.motion, IsHeld(row_.motion) ? noWait : axis_->longest);
    if (IsHeld(row_.motion)) {
      ASSERT_TRUE(rig_.RunUntil([&] { return hasStruck_; }));
      rig_.RunFor(axis_->holdTime);
      // A release clears the error of a motion that has ended by itself.
      const int before = ErrorCode();
      result = Release(row_.motion, axis_->longest);
      if (before != 0) result = before;
    }
    EXPECT_TRUE(hasStruck_);
    EXPECT_EQ(result, expected) << testing::PrintToString(rig_.Errors());
    EXPECT_FALSE(axis_->driver->IsBusy(axis_->axis));

    // Without its cable the driver has no way back to rest, so that is not asked of it.
    if (row_.trouble == Trouble::cable) return;
    if (row_.trouble == Trouble::abandoned) {
      constexpr int soonMs = 6000;  // time for a washer to sink, and before any driver's own time-out
      // The motor is still blocked here: the driver must give up by itself, and only then is the
      // block taken away.
      EXPECT_TRUE(rig_.RunUntil([&] { return IsIdle(States()); }, soonMs)) << States();
      axis_->Block(false);
    }
    if (row_.trouble == Trouble::halt) axis_->Halt(false);
    if (row_.trouble == Trouble::blocked) axis_->Block(false);
    ExpectRest();
  }

  /// Runs the motion until its states have changed that often. False when it has ended before.
  [[nodiscard]] bool RunToChange(int changes) {
    // With 0 changes the loop is skipped, and the second request follows directly on the first.
    Ask(row_.motion, noWait);
    std::string states = States();
    std::optional<std::int64_t> turnsSince;
    isHolding_ = IsHeld(row_.motion);
    for (const std::int64_t end = rig_.Now() + axis_->longest; changes > 0 && rig_.Now() < end;) {
      if (!turnsSince && axis_->Speed() != 0) turnsSince = rig_.Now();
      // Releasing a held motion lets it go on into the states in which it ends, so that these are
      // interrupted too.
      if (isHolding_ && turnsSince && rig_.Now() - *turnsSince >= axis_->holdTime) ReleaseFirst();
      rig_.Step();
      const std::string before = std::exchange(states, States());
      if (states != before) --changes;
      // Back at rest before the wanted number of changes: there are no further states to
      // interrupt, and the caller stops.
      if (IsIdle(states)) return false;
    }
    EXPECT_EQ(changes, 0) << "it does not end";
    return changes == 0;
  }

  void Interrupt(TWFmotion second) {
    SCOPED_TRACE(std::string(NameOf(second)) + " in " + States());
    // With a held first motion this is true only for a jog that follows a torque. The thread is
    // joined at the end of the callback, so the release has been made when the rig goes on.
    if (isHolding_ && second > row_.motion) {
      // It waits behind one of a higher rank for as long as that is held. A release by this thread
      // would take the place of the request that it waits for.
      rig_.After(axis_->holdTime, [&] { const std::jthread other([&] { ReleaseFirst(); }); });
    }
    if (Can(second)) {
      Complete(second, axis_->secondTarget);
    } else {
      // A motion that the axis lacks must be refused with a code even while another one is under
      // way.
      EXPECT_GT(Ask(second, axis_->longest), 0);
    }
    ExpectRest();
  }

 private:
  [[nodiscard]] bool Can(TWFmotion motion) const { return Has(row_.motions, motion); }
  [[nodiscard]] const TWFaxis& Words() const { return axis_->driver->axes[axis_->axis]; }
  [[nodiscard]] int ErrorCode() const {
    // The outcome counts when there is one; until then the code in the axis words is used.
    return axis_->driver->Outcome(axis_->axis).value_or(Words().errorCode);
  }
  [[nodiscard]] bool IsIdle(const std::string& states) const {
    return states == idleStates_ && !axis_->driver->IsBusy(axis_->axis) &&
           axis_->driver->Outcome(axis_->axis);
  }

  [[nodiscard]] int Expected() const {
    // The adapter's own rows take precedence over the defaults below.
    for (const MotionAdapter::Result& result : axis_->results) {
      if (result.motion == row_.motion && result.trouble == row_.trouble) return result.code;
    }
    if (row_.trouble == Trouble::abandoned) return row_.motion == home ? errorHomeTimeout : errorMoveTimeout;
    return row_.trouble == Trouble::cable || row_.trouble == Trouble::cycleEnds ? MotionAdapter::letGo : 0;
  }

  [[nodiscard]] int CodeOf(TWFaxisResult result) const {
    // A time-out is reported here and then counts as 0, so the check of the result alone would not
    // show it.
    EXPECT_NE(result, axisTimeout) << States();
    if (result != axisFailed) return 0;
    const int code = ErrorCode();
    return code != 0 ? code : MotionAdapter::letGo;
  }

  int Hold(TWFmotion motion, bool on, int timeout) {
    const MotionAdapter& a = *axis_;
    if (motion == jog) {
      return CodeOf(TWFauto_Jog(timeout, a.driver, a.axis, on, directionForward, a.speed, a.acceleration,
                                a.deceleration));
    }
    if (a.torque != keepValue) a.driver->axes[a.axis].torqueSetPoint = a.torque;
    a.driver->Torque(a.axis, on, directionForward, a.torque, keepValue);
    // Without waiting, 0 only says that the request was made.
    return timeout == noWait ? 0 : CodeOf(TWFauto_WaitAxis(timeout, {{a.driver, a.axis}}));
  }
  int Release(TWFmotion motion, int timeout) { return Hold(motion, false, timeout); }
  void ReleaseFirst() {
    isHolding_ = false;
    Release(row_.motion, noWait);
  }

  int Ask(TWFmotion motion, int timeout, std::optional<std::int32_t> target = {}) {
    const MotionAdapter& a = *axis_;
    if (IsHeld(motion)) return Hold(motion, true, timeout);
    if (motion == home) return CodeOf(TWFauto_Home(timeout, a.driver, a.axis, a.homeValue1, a.homeValue2));
    return CodeOf(TWFauto_Move(timeout, a.driver, a.axis, moveAbsolute, target.value_or(a.target), a.speed,
                               a.acceleration, a.deceleration, 0));
  }

  /// Asks for a motion, and sees it done.
  void Complete(TWFmotion motion, std::int32_t target) {
    if (IsHeld(motion)) {
      // Not every driver lets the waiter go when the motion begins.
      Ask(motion, noWait);
      const auto runs = [&] {
        const TWFaxisState state = axis_->driver->GetAxisState(axis_->axis);
        return state == (motion == jog ? axisJogging : axisUnderTorque) && axis_->Speed() > 0;
      };
      EXPECT_TRUE(rig_.RunUntil(runs, axis_->longest)) << States();
      // Held for twice the hold time and then checked again, which shows that the motion goes on
      // until it is released.
      rig_.RunFor(2 * axis_->holdTime);
      EXPECT_TRUE(rig_.RunUntil(runs, axis_->longest)) << States();
      EXPECT_EQ(Release(motion, axis_->longest), 0);
      return;
    }
    EXPECT_EQ(Ask(motion, axis_->longest, target), 0) << testing::PrintToString(rig_.Errors());
    if (motion == move) {
      EXPECT_NEAR(axis_->Place(), target, axis_->tolerance);
    }
    if (motion == home) {
      EXPECT_TRUE(rig_.RunUntil([&] { return Words().refDone != 0; }, 100));
    }
  }

  void StrikeOnceItTurns() {
    // Looks again every millisecond of the rig's time, so a trouble never meets a motor that has
    // yet to start.
    if (axis_->Speed() == 0) return rig_.After(1, [this] { StrikeOnceItTurns(); });
    constexpr int underWayMs = 40;  // a slow drive has told of it by then
    rig_.After(underWayMs, [this] { Strike(); });
  }

  void Strike() {
    hasStruck_ = true;
    if (row_.trouble == Trouble::halt) axis_->Halt(true);
    if (row_.trouble == Trouble::fault) axis_->Fault();
    if (row_.trouble == Trouble::blocked) axis_->Block(true);
    if (row_.trouble == Trouble::abandoned) {
      axis_->Block(true);
      // The delay lets the driver meet the block first, so that it is abandoned in the middle of
      // its attempt.
      rig_.After(30, [this] {
        // Together with the one that waits for its end.
        if (row_.motion == move) Ask(move, noWait);
        axis_->driver->Abandon(axis_->axis);
      });
    }
    if (row_.trouble == Trouble::cable) axis_->PullCable();
    if (row_.trouble == Trouble::cycleEnds) rig_.Stop();
  }

  /// The driver comes to rest, and the motor stands and goes on standing.
  void ExpectRest() {
    // After the cycle's end the states no longer change, so only the motor is watched.
    if (rig_.IsRunning()) {
      EXPECT_TRUE(rig_.RunUntil([&] { return IsIdle(States()); }, axis_->longest)) << States();
    }
    rig_.RunFor(axis_->coastTime);
    constexpr int watchMs = 100;
    // Here the wait is meant to fail: any speed within the 100 ms after coasting is an error.
    EXPECT_FALSE(rig_.RunUntil([&] { return axis_->Speed() != 0; }, watchMs)) << "the motor turns";
  }

  // The adapter is made from the row and the rig, so it comes after both and is destroyed before
  // the rig.
  const MotionCase row_;
  Rig rig_;
  const std::unique_ptr<MotionAdapter> axis_;
  std::string idleStates_;
  bool hasStruck_ = false;
  bool isHolding_ = false;  ///< the case's own motion
};

void InterruptInEachState(const MotionCase& row) {
  // Each pair of state and second motion gets a fresh machine: four trials after 0 changes, four
  // after 1, and so on until the motion ends first. A failure stops the search, which would
  // otherwise repeat it in later states.
  for (int changes = 0; !testing::Test::HasFailure(); ++changes) {
    for (const TWFmotion second : allMotions) {
      Trial trial(row);
      ASSERT_NO_FATAL_FAILURE(trial.Prepare());
      if (!trial.RunToChange(changes)) return;
      trial.Interrupt(second);
    }
  }
}

}  // namespace

TEST_P(Motions, End) {
  const MotionCase& row = GetParam();
  if (row.trouble == Trouble::newRequest) return InterruptInEachState(row);
  Trial trial(row);
  ASSERT_NO_FATAL_FAILURE(trial.Prepare());
  // Must come before the check for no trouble, because a lacking motion also carries
  // Trouble::none.
  if (!Has(row.motions, row.motion)) return trial.RunLacking();
  if (row.trouble == Trouble::none) return trial.RunUndisturbed();
  trial.RunIntoTrouble();
}

std::vector<MotionCase> MotionCases(decltype(MotionCase::make) make, std::span<const TWFmotion> motions) {
  std::vector<MotionCase> cases;
  for (const TWFmotion motion : allMotions) {
    // A lacking motion gets one row, without trouble. An axis with only home and move has 8 + 8 +
    // 1 + 1 = 18 rows; one with all four has 8 + 8 + 7 + 7 = 30, as held motions skip the
    // abandoned row.
    const std::size_t troubles = Has(motions, motion) ? std::size(troubleNames) : 1;
    for (std::size_t i = 0; i < troubles; ++i) {
      const auto trouble = static_cast<Trouble>(i);
      // Nobody waits for a motion that is held.
      if (trouble != Trouble::abandoned || !IsHeld(motion)) cases.push_back({make, motions, motion, trouble});
    }
  }
  return cases;
}

void PrintTo(const MotionCase& row, std::ostream* out) {
  *out << NameOf(row.motion) << troubleNames[static_cast<int>(row.trouble)];
}

std::string MotionCaseName(const testing::TestParamInfo<MotionCase>& info) {
  // Goes through PrintTo above and gives names such as MoveHalt, or just Move for the undisturbed
  // case.
  return testing::PrintToString(info.param);
}
