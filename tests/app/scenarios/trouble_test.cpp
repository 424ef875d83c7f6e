// What stops the machine, what the panel says of it, and the way back.
#include <malloc.h>

#include <chrono>
#include <filesystem>
#include <future>

#include "app/scenarios/scenario.h"
#include "frameworklib/automation/driver/axis.h"
#include "frameworklib/core/app.h"
#include "machine/commands/commands.h"
#include "machine/commands/startup.h"
#include "machine/measures.h"
#include "model/codes/machine_errors.h"
#include "model/machine_model.h"
#include "support/operator.h"

using namespace std::chrono_literals;
using sim::Family;
using testing::Contains;
using testing::HasSubstr;

namespace {

/// A model of each family.
struct Sample {
  int model;
  const char* emergencyText;
  const char* coverError;
  const char* coverText;
  const char* beltFault;
  const char* beltError;
  const char* node;  ///< whose cable is pulled
};
void PrintTo(const Sample& sample, std::ostream* out) {
  *out << sample.model;
}

constexpr const char *engaged = "Emergency button engaged!", *coversOpen = "Covers open!";
constexpr const char *xHalted = "Xaxis unit|Driver halted!", *followingError = "Yaxis unit|Following error";
constexpr Sample legacy = {
    3, engaged, "Cover opened while moving carriage", coversOpen, "fail 103 11", "#500,U103,11", "104"};
// It has one input for emergency and covers.
constexpr Sample vx3 = {8, coversOpen, xHalted, coversOpen, "fail 12 A320", followingError, "9"};
constexpr Sample vx4 = {11, engaged, xHalted, coversOpen, "fail 0:12 A320", followingError, "0:9"};
constexpr Sample vxk = {
    12,   engaged, "Motion stopped from SafePLC", "Upper right window open", "fail 0:12 A320", followingError,
    "1:9"};

class Trouble : public testing::WithParamInterface<Sample>, public Scenario {
 protected:
  Trouble() : Scenario(GetParam().model) {}

  void StartFeeding() {
    program.Tap(ID_MEDIA_FEED_FWD);
    ASSERT_TRUE(Moves("belt"));
    program.RunFor(1000);
  }

  /// Closes each box by its last resort, which for a halted or failed drive restarts motion control, and
  /// waits for that. Returns what they said.
  std::vector<std::string> CloseBoxes() {
    std::vector<std::string> said;
    program.RunFor(1500);
    for (auto box = program.Box(); box && said.size() < 10; box = program.Box()) {
      said.push_back(*box);
      program.Dismiss();
    }
    EXPECT_TRUE(program.AwaitStart());
    return said;
  }

  /// On whichever of the two pages the machine's state has led to.
  [[nodiscard]] Result Says(std::string_view text) {
    return Reads(program.Page() == "StartupPage" ? ID_INIT_STATUS : ID_STATUS, text);
  }

  /// By homing where that is asked for, else by the home button.
  [[nodiscard]] Result ComesBack() {
    program.RunFor(2000);
    if (program.Page() == "StartupPage") return Homes();
    program.Tap(ID_HOME);
    const Result parked = program.AwaitCommand();
    return parked ? IsReady() : parked;
  }

  void Restart() {
    program.Give(ID_EXIT_MAINTENANCE);
    ASSERT_TRUE(program.AwaitStart());
  }

  void RestartAndHome() {
    ASSERT_NO_FATAL_FAILURE(Restart());
    ASSERT_TRUE(Homes());
    ASSERT_TRUE(MeniscusHolds());
  }
};
INSTANTIATE_TEST_SUITE_P(Scenario, Trouble, testing::Values(legacy, vx3, vx4, vxk),
                         testing::PrintToStringParamName());

TEST_P(Trouble, AnEmergencyStopsTheFeedAndACoverTheCarriage) {
  ASSERT_TRUE(GetsReady());
  ASSERT_NO_FATAL_FAILURE(StartFeeding());
  program.Do("set emergency 1");
  EXPECT_TRUE(StandsWithin2s("belt"));
  EXPECT_THAT(CloseBoxes(), testing::Each(HasSubstr("Driver halted!")));
  EXPECT_TRUE(Says(GetParam().emergencyText));
  program.Do("set emergency 0");
  ASSERT_TRUE(ComesBack());
  EXPECT_EQ(program.Value("belt.speed"), 0) << "it feeds again by itself";

  program.Press(ID_LEFT);
  ASSERT_TRUE(Moves("x"));
  program.RunFor(500);
  program.Do("set cover 1");
  EXPECT_TRUE(StandsWithin2s("x"));
  program.RunFor(1000);
  program.Release();
  const double x = program.Value("x");
  const auto coverError = HasSubstr(GetParam().coverError);
  EXPECT_THAT(CloseBoxes(), AllOf(Contains(coverError), Each(coverError)));
  EXPECT_TRUE(Says(GetParam().coverText));
  program.Do("set cover 0");
  program.RunFor(1000);
  EXPECT_NEAR(program.Value("x"), x, 0.01) << "it moves again by itself";
  EXPECT_TRUE(ComesBack());
}

TEST_P(Trouble, ARestartMendsADrivesFault) {
  ASSERT_TRUE(GetsReady());
  ASSERT_NO_FATAL_FAILURE(StartFeeding());
  program.Do(GetParam().beltFault);
  EXPECT_TRUE(StandsWithin2s("belt"));
  ASSERT_TRUE(program.AwaitBox(GetParam().beltError, 2000));
  program.RunFor(3000);  // a legacy unit is told to forget its error meanwhile
  program.Answer(family == Family::legacy ? "Continue" : "Restart");
  ASSERT_NO_FATAL_FAILURE(RestartAndHome());
  StartFeeding();
}

TEST_P(Trouble, APulledCableStopsTheFeedUntilARestart) {
  const std::string node = GetParam().node;
  ASSERT_TRUE(GetsReady());
  ASSERT_NO_FATAL_FAILURE(StartFeeding());
  program.Do("unplug " + node);
  ASSERT_TRUE(program.RunInRealTimeUntil([&] { return program.Box().has_value(); }, 10'000));
  ASSERT_THAT(*program.Box(), HasSubstr("Nodeguard failure"));
  // A legacy unit is not told: it stops when it has missed its master's guarding for 4 s.
  EXPECT_TRUE(program.RunInRealTimeUntil([&] { return program.Value("belt.speed") == 0; },
                                         family == Family::legacy ? 6000 : 2000));
  program.Answer("Continue");
  EXPECT_TRUE(program.AwaitPage("StartupPage", 2000));
  EXPECT_TRUE(Says("Machine not ready"));
  EXPECT_FALSE(program.IsShown(ID_INITIALIZE));
  program.Do("plug " + node);
  RestartAndHome();
}

TEST_P(Trouble, ACleaningWithoutInkIsRefusedAndNamesTheButtonThatBringsItBack) {
  // The pressure unit of a VXK makes its vacuum without the works' air.
  const bool shutsInksOff = family == Family::legacy || family == Family::vxk;
  ASSERT_TRUE(GetsReady());
  if (family == Family::vxk) {
    TheApp->RaiseErrorArg(errorCarriageUnit, carriageInkInVacuumTrap, {});
  } else {
    program.Do(shutsInksOff ? "fail 104 3" : "set air 0");
  }
  ASSERT_TRUE(program.RunUntil([&] { return program.Box().has_value(); }, 300'000));
  program.Do("set air 1");
  program.RunFor(3000);  // a legacy unit is told to forget its error meanwhile
  program.Answer("Continue");

  program.Tap(ID_CLEANING);
  program.Tap(ID_HEAD_CLEANING);
  const std::string button = shutsInksOff ? "red button \"D\"" : "\"Reset fault\"";
  ASSERT_TRUE(program.AwaitBox("Page \"Ink supply\": " + button, 0));
  program.Answer("Ok");
  EXPECT_TRUE(program.IsOn("capped"));
  program.Tap(ID_BACK_FROM_CLEANING);
  program.Tap(ID_PARAMETERS);
  program.Tap(ID_INKSUPPLYPARMS);
  program.RunFor(1000);
  if (shutsInksOff) {
    for (int ink = 0; ink < InkChannelCount; ++ink) program.Tap(ID_INK1_DISABLE_LOADING[ink]);
    for (const int valve : {ID_INK1_INTERC_VALVE[0], ID_INK1_NEGPRESS_VALVE[0]}) {
      EXPECT_TRUE(program.RunUntil([&] { return program.State(valve) == 1; }, 1000))
          << "the error's shut valve";
    }
  } else {
    program.Tap(ID_PMU_RESET_FAULT);
  }
  program.Tap(ID_SAVEPARMS);
  program.Tap(ID_CLEANING);
  program.RunFor(1000);
  program.Tap(ID_HEAD_CLEANING);
  program.Answer("Yes");
  EXPECT_TRUE(program.RunUntil([&] { return program.Value("meniscus.1") < -50; })) << "under pressure";
  ASSERT_TRUE(program.AwaitCommand());
  EXPECT_TRUE(program.IsOn("capped"));
  EXPECT_TRUE(MeniscusHolds());
}

std::ptrdiff_t EntriesOf(const char* folder) {
  return std::distance(std::filesystem::directory_iterator(folder), {});
}

// Twenty in all: each takes some real seconds.
TEST_P(Trouble, FiveRestartsLeakNothingAndLeaveNoCommandWaiting) {
  // The log and the lists of events grow by a little. The sanitizers count for themselves.
  constexpr std::size_t heapAllowance = 100'000;
  const auto heap = [&] {
    // The simulated devices keep a list of what was written to them.
    for (const sim::Station& station : program.plant.stations()) std::ignore = station.node->take_writes();
    return mallinfo2().uordblks;
  };
  ASSERT_TRUE(GetsReady());
  auto move = AsOperator(
      [] { return CTRL_Execute(CMD_Y_POSITION | commandWait, YCounts(30), moveRelative, YSpeed(2)); });
  EXPECT_TRUE(Moves("belt"));
  Restart();
  EXPECT_TRUE(program.RunUntil([&] { return move.wait_for(0s) == std::future_status::ready; }));
  // A legacy unit goes on to the end, and the wait may still have seen that.
  EXPECT_TRUE(!move.get() || ModelIs(models::legacyFamily)) << "it never arrived";

  ASSERT_NO_FATAL_FAILURE(Restart());
  const auto threads = EntriesOf("/proc/self/task"), files = EntriesOf("/proc/self/fd");
  const std::size_t bytes = heap();
  for (int restart = 2; restart < 5; ++restart) ASSERT_NO_FATAL_FAILURE(Restart());
  EXPECT_TRUE(program.RunUntil(
      [&] { return EntriesOf("/proc/self/task") <= threads && EntriesOf("/proc/self/fd") <= files; }));
  EXPECT_LE(heap(), bytes + heapAllowance);
  ASSERT_TRUE(Homes());
  EXPECT_TRUE(MeniscusHolds());
}

class GatewayTrouble : public Trouble {};
INSTANTIATE_TEST_SUITE_P(Scenario, GatewayTrouble, testing::Values(vx4, vxk),
                         testing::PrintToStringParamName());

TEST_P(GatewayTrouble, ItsCableIsPulledAndPutBack) {
  ASSERT_TRUE(GetsReady());
  ASSERT_NO_FATAL_FAILURE(StartFeeding());
  program.Do("unplug gateway1");
  ASSERT_TRUE(program.AwaitBox("Connection lost"));
  program.Do("plug gateway1");
  program.Answer("Maintenance");  // "Restart" would be that of the whole program
  RestartAndHome();
  EXPECT_EQ(program.Value("belt.speed"), 0);
}

class MediaEnd : public Trouble {};
INSTANTIATE_TEST_SUITE_P(Scenario, MediaEnd, testing::Values(vx3, vx4), testing::PrintToStringParamName());

// In a job: the tests of the two families.
TEST_P(MediaEnd, IsShownUntilTheUnwinderHasTightenedANewRoll) {
  ASSERT_TRUE(GetsReady());
  ASSERT_NO_FATAL_FAILURE(StartFeeding());
  program.Do("set media 0");
  program.RunFor(3000);
  program.Tap(ID_MEDIA_FEED_FWD);
  EXPECT_TRUE(Says("Unwinder not ready"));
  EXPECT_FALSE(program.IsEnabled(ID_REMOTE));

  program.Do("set media 1");
  program.RunFor(100);
  program.Do("set unwinder.dancer 300");
  program.RunFor(100);
  program.Do("set key.unwinder_reverse 1");
  EXPECT_TRUE(Says("Ready"));
  program.Do("set key.unwinder_reverse 0");
  program.RunFor(1000);
  ASSERT_NO_FATAL_FAILURE(RestartAndHome());
  StartFeeding();
}

class LostWiper : public ModelScenario {
 protected:
  /// In a cleaning, under the heads.
  [[nodiscard]] Result Wipes() {
    program.Tap(ID_CLEANING);
    program.Tap(ID_HEAD_CLEANING_SOFT);
    program.Answer("Yes");
    const auto wipes = [&] { return !program.IsOn("wiper.down") && program.Value("z") < -2.9; };
    return program.RunUntil(wipes);
  }
};
INSTANTIATE_TEST_SUITE_P(Scenario, LostWiper, testing::Values(3, 4, 5), testing::PrintToStringParamName());

TEST_P(LostWiper, IsFoundByTheHomingOnceItMovesAgain) {
  ASSERT_TRUE(GetsReady());
  ASSERT_TRUE(Wipes());
  program.Do("jam 103 wiper");
  program.Do("fail 103 92");
  program.AnswerBox("Wiper sensors mismatch", "Continue");
  ASSERT_TRUE(program.RunUntil([&] { return program.IsShown(ID_INITIALIZE); }));
  EXPECT_TRUE(program.RunUntil([&] { return program.Value("z") > -0.1; }, 5000)) << "the heads stay on it";
  program.Tap(ID_INITIALIZE);
  program.AnswerBox("Wiper position unknown", "Continue");

  program.Do("unjam 103 wiper");
  ASSERT_TRUE(Homes());
  program.Press(ID_LEFT);
  EXPECT_TRUE(Moves("x"));
  program.Release();
  program.Tap(ID_HOME);
  EXPECT_TRUE(program.AwaitCommand());
  EXPECT_TRUE(IsReady());
}

}  // namespace
