// A trouble leaves a drive with an error of its own. Its cause goes, the operator answers each box with what
// it offers, and homes where that is asked for: then the machine works, from the next touch on.
#include <functional>
#include <map>
#include <string>
#include <vector>

#include "app/scenarios/scenario.h"
#include "simulation/devices/drives/drive.h"
#include "simulation/devices/drives/inverter.h"

using testing::HasSubstr;

namespace {

// Looked for as a part of the boxes' text, in the four rows where the cover or the emergency stop
// ends a feed.
constexpr const char* torqueCut = "STO activated while powered";

// A row is one trouble on one model. Without an end there is nothing to take back: answering the
// boxes has to be enough.
struct Case {
  const char* name;
  int model;
  const char* cause;  ///< a line for the plant, in a feed; null: the carriage meets a limit switch
  const char* end;    ///< of the cause
  const char* error;
};
// The test's name is made from this text, so it may hold only letters, digits and underscores and
// must differ from row to row. The model is part of it because names repeat: BeltByCover8,
// BeltByCover11.
void PrintTo(const Case& row, std::ostream* out) {
  *out << row.name << row.model;
}

class WayBack : public testing::WithParamInterface<Case>, public Scenario {
 protected:
  WayBack() : Scenario(GetParam().model) {}

  // A failed ASSERT leaves only this method, so the test calls it within ASSERT_NO_FATAL_FAILURE.
  // The cause strikes while the belt is moving, not at rest.
  void GetIntoTrouble() {
    if (GetParam().cause == nullptr) return MeetLimitSwitch();
    program.Do("set quick_relay 1");
    program.Tap(ID_MEDIA_FEED_FWD);
    ASSERT_TRUE(Moves("belt"));
    program.RunFor(1000);
    program.Do(GetParam().cause);
    EXPECT_TRUE(StandsWithin2s("belt"));
  }

  /// One that somebody leans on: by itself the carriage stops before.
  void MeetLimitSwitch() {
    constexpr std::uint16_t positiveLimit = 0xA302;
    program.Press(ID_LEFT);
    ASSERT_TRUE(Moves("x"));
    program.RunFor(500);
    // The key is still held when the drive stops and is let go only after the standstill is seen,
    // so the carriage has to stand against a standing command.
    program.plant.device<sim::Drive>(family == sim::Family::vx3 ? "11" : "0:11").stop_itself(positiveLimit);
    EXPECT_TRUE(StandsWithin2s("x"));
    program.Release();
  }

  /// Returns what they have said.
  std::string AnswerBoxes() {
    std::string said;
    program.RunFor(1500);
    // Ten boxes at most, so that one which returns after each answer cannot keep the test here for
    // good.
    for (int count = 0; program.Box() && count < 10; ++count) {
      said += *program.Box() + '\n';
      // The result is dropped because the loop itself looks whether a box is still there.
      std::ignore = program.AnswerMildly();
    }
    EXPECT_TRUE(program.AwaitStart());
    return said;
  }

  // The boxes are answered while the cause still lasts, and only then does it end. Their text is
  // collected first, as it is gone once they are answered.
  void GetOut() {
    EXPECT_THAT(AnswerBoxes(), HasSubstr(GetParam().error));
    if (GetParam().end != nullptr) program.Do(GetParam().end);
    program.RunFor(2000);
    // Homing is tried only if the program shows its startup page; on another page the left side is
    // already true and Homes() is not called.
    ASSERT_TRUE(program.Page() != "StartupPage" || Homes());
    EXPECT_TRUE(Reads(ID_STATUS, "Ready"));
  }

  // Axes that the model lacks are left out, so one list of names serves all models.
  [[nodiscard]] std::map<std::string, double> Places() const {
    std::map<std::string, double> places;
    for (const char* axis : {"x", "z", "belt", "unwinder", "winder"}) {
      if (program.Has(axis)) places[axis] = program.Value(axis);
    }
    return places;
  }

  // Catches a movement left over from before the trouble, which would start once the drive is back
  // in order. It has to run before a key is touched.
  void ExpectStandstill() {
    constexpr double tolerance = 0.1;  // mm, and turns
    const auto before = Places();
    program.RunFor(10'000);
    for (const auto& [axis, place] : Places()) EXPECT_NEAR(place, before.at(axis), tolerance) << axis;
  }

  /// One of the two keys may pull at a tight web, and is refused.
  void ExpectKeysTurn(const std::string& roll) {
    // Both ways are added as absolute values, so that they do not cancel out: 0.04 forward and
    // 0.04 back give 0.08, which is enough. If one key is refused, the other must bring more than
    // 0.05 alone.
    double turned = 0;
    for (const char* const way : {"_forward", "_reverse"}) {
      const std::string key = "set key." + roll + way;
      const double start = program.Value(roll);
      program.Do(key + " 1");
      program.RunFor(1500);
      turned += std::abs(program.Value(roll) - start);
      program.Do(key + " 0");
      // Lets the roll come to rest before the next start value is read, so its running out counts
      // for neither key.
      program.RunFor(1000);
    }
    EXPECT_GT(turned, 0.05) << roll;
  }

  // Carriage, homing, feed and rolls follow each other with no further recovery between them, so
  // what the trouble left behind shows at the first of them it hinders.
  void ExpectEverythingWorks() {
    program.Press(ID_LEFT);
    EXPECT_TRUE(Moves("x"));
    program.RunFor(500);
    program.Release();
    program.Tap(ID_HOME);
    EXPECT_TRUE(program.AwaitCommand());
    EXPECT_TRUE(IsReady());

    const bool hasRolls = family != sim::Family::vxk;
    FeedAMetre(hasRolls ? std::vector<std::string>{"unwinder", "winder"} : std::vector<std::string>{});
    if (!hasRolls) return;
    ExpectKeysTurn("unwinder");
    ExpectKeysTurn("winder");
  }
};

constexpr const char* limit = "Positive limit switch reached";
// A null cause means that the carriage is driven by key and stopped by its own drive; the other
// causes are given to the plant during a feed.
constexpr Case cases[] = {
    {"BeltByCover", 8, "set cover 1", "set cover 0", torqueCut},
    {"BeltByCover", 11, "set cover 1", "set cover 0", torqueCut},
    {"BeltByEmergency", 8, "set emergency 1", "set emergency 0", torqueCut},
    {"BeltByEmergency", 11, "set emergency 1", "set emergency 0", torqueCut},
    {"Unwinder", 8, "fail 14 7310", nullptr, "#418"},
    {"LimitSwitch", 8, nullptr, nullptr, limit},
    {"LimitSwitch", 11, nullptr, nullptr, limit},
    {"LimitSwitch", 12, nullptr, nullptr, limit},
};
INSTANTIATE_TEST_SUITE_P(Scenario, WayBack, testing::ValuesIn(cases), testing::PrintToStringParamName());

TEST_P(WayBack, LeadsToAWorkingMachine) {
  ASSERT_TRUE(GetsReady());
  ASSERT_NO_FATAL_FAILURE(GetIntoTrouble());
  ASSERT_NO_FATAL_FAILURE(GetOut());
  ExpectStandstill();
  ExpectEverythingWorks();
}

/// Of a drive that keeps its fault, whatever it is told.
class StayingFault : public ModelScenario {
 protected:
  /// Twice, and it works again once the drive does.
  template <class Device>
  void ExpectABoxAfterEachTouch(const char* place, const std::string& axis,
                                const std::function<void(bool)>& hold) {
    SCOPED_TRACE(axis);
    Device& device = program.plant.device<Device>(place);
    // The reset is disabled before the fault is set, so that no early reset can clear it.
    device.ignore(Device::Demand::fault_reset);
    device.fail(0x1300);
    program.RunFor(1000);
    // A box may come from the fault alone, before a touch. It is cleared here so that the boxes
    // counted below belong to the touches.
    ASSERT_TRUE(!program.Box() || program.AnswerMildly());
    for (int touch = 0; touch < 2; ++touch) {
      hold(true);
      EXPECT_TRUE(program.AwaitBox("Driver fault!", 10'000));
      hold(false);
      program.Answer("Continue");
      program.RunFor(1000);
      // Once answered, the box must stay away until the next touch.
      ASSERT_EQ(program.Box(), std::nullopt);
    }
    device.ignore(Device::Demand::fault_reset, false);
    // Read before the hold, so that a movement in either direction counts from here.
    const double start = program.Value(axis);
    hold(true);
    EXPECT_TRUE(program.RunUntil([&] { return std::abs(program.Value(axis) - start) > 0.05; }, 20'000));
    hold(false);
    program.RunFor(2000);
  }
};
INSTANTIATE_TEST_SUITE_P(Scenario, StayingFault, testing::Values(8, 11, 12));

TEST_P(StayingFault, EndsEachTouchInABox) {
  const auto arrow = [&](int id) {
    // The id is copied, since the returned function outlives the call of arrow that made it.
    return [=, this](bool isHeld) { isHeld ? program.Press(id) : program.Release(); };
  };
  ASSERT_TRUE(GetsReady());
  const bool isVx3 = family == sim::Family::vx3;
  ExpectABoxAfterEachTouch<sim::Drive>(isVx3 ? "12" : "0:12", "belt", arrow(ID_DOWN));
  ExpectABoxAfterEachTouch<sim::Drive>(isVx3 ? "11" : "0:11", "x", arrow(ID_LEFT));
  const auto key = [&](const char* name) {
    return [=, this](bool isHeld) { program.Do(std::string("set key.") + name + (isHeld ? " 1" : " 0")); };
  };
  // Which roll is tried, and by which device class and place, depends on the family.
  if (isVx3) ExpectABoxAfterEachTouch<sim::Inverter>("14", "unwinder", key("unwinder_forward"));
  if (family == sim::Family::vx4)
    ExpectABoxAfterEachTouch<sim::Drive>("0:14", "unwinder", key("unwinder_forward"));
  if (family == sim::Family::vxk)
    ExpectABoxAfterEachTouch<sim::Drive>("1:12", "moving_roll", key("roll_forward"));
}

struct SpareRoll {
  const char* name;
  sim::Build build;
  const char* place;
};
void PrintTo(const SpareRoll& row, std::ostream* out) {
  *out << row.name;
}

/// The media runs without it.
class UnusedRoll : public testing::WithParamInterface<SpareRoll>, public Scenario {
 protected:
  UnusedRoll() : Scenario(GetParam().build) {}
};
INSTANTIATE_TEST_SUITE_P(Scenario, UnusedRoll,
                         testing::Values(SpareRoll{"PressureRoll", 12, "1:12"},
                                         SpareRoll{"RearWinder", {11, sim::Variant::front_winder}, "0:15"}),
                         testing::PrintToStringParamName());

// The reset stays disabled to the end, so the feed has to run while the spare roll's drive still
// has its fault.
TEST_P(UnusedRoll, KeepsNoFeedFromStartingByItsFault) {
  ASSERT_TRUE(GetsReady());
  auto& roll = program.plant.device<sim::Drive>(GetParam().place);
  roll.ignore(sim::Drive::Demand::fault_reset);
  roll.fail(0x1300);
  program.RunFor(1000);
  ASSERT_TRUE(!program.Box() || program.AnswerMildly());
  FeedAMetre({});
}

}  // namespace
