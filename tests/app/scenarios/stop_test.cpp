// Whatever is under way when the machine is stopped ends with the stop, and nothing begins by itself later. A
// lifted finger stops belt and carriage; what only prepares their movement may come to its end.
#include <map>
#include <tuple>
#include <vector>

#include "app/scenarios/scenario.h"
#include "frameworklib/ui/touch.h"
#include "model/parameters.h"
#include "model/words/job_state.h"

namespace {

/// What somebody does to the machine, and for how long.
struct Stop {
  // The plant's input that is set to 1 and back to 0. Null stands for the finger that leaves the
  // arrow, where `ms` is not used.
  const char* cause;
  int ms;
};
constexpr Stop blink = {"emergency", 20}, touch = {"emergency", 200}, press = {"emergency", 1000},
               cover = {"cover", 1000}, liftedFinger = {nullptr, 0};

// Declared ahead, as Operation points to methods of Stops, while the parameter of Stops contains
// an Operation.
class Stops;
struct Operation {
  const char* name;
  void (Stops::*begin)();
  std::vector<std::pair<int, Stop>> stops;  ///< each so many ms after the beginning
};
void PrintTo(const Operation& operation, std::ostream* out) {
  *out << operation.name;
}

// The beginnings are public because the table of operations takes their addresses from outside the
// class. They return while the operation is still under way, so that the test can choose the
// moment of the stop.
class Stops : public testing::WithParamInterface<std::tuple<int, Operation>>, public Scenario {
 public:
  void Feed() { program.Tap(ID_MEDIA_FEED_FWD); }
  // Only the press. The finger stays down until Carry lifts it or the test calls Release.
  void JogOutOfTheCapping() { TouchLeftArrow(QEvent::MouseButtonPress); }
  void Clean();
  void Print() { program.Give(ID_FULLDENSITY); }
  void ResumeAJob();

 protected:
  Stops() : Scenario(std::get<int>(GetParam())) {}

  void Carry(const Stop& stop);
  /// Once the axes have braked.
  void ExpectStandstill(const Stop& stop);
  /// The machine is ready again, with no more than its usual touches.
  void Recover();

 private:
  /// Without waiting for what follows.
  void TouchLeftArrow(QEvent::Type type);
  [[nodiscard]] std::map<std::string, double> PlacesAfter(const Stop& stop) const;
};

void Stops::Clean() {
  program.Tap(ID_CLEANING);
  program.Tap(ID_HEAD_CLEANING_SOFT);
  program.Answer("Yes");
}

void Stops::ResumeAJob() {
  Print();
  // One swathe has to be printed before the job is interrupted. The carriage then goes home, and
  // the moments in the table count from the return to remote mode.
  ASSERT_TRUE(program.RunUntil([&] { return PrintedSwathes == 1; }));
  program.Give(ID_LOCAL);
  program.RunFor(2000);
  program.Give(ID_HOME);
  ASSERT_TRUE(program.AwaitCommand());
  program.Give(ID_REMOTE);
  if (program.Box() == "Enable pressure roll ?") program.Answer("Yes");
}

void Stops::TouchLeftArrow(QEvent::Type type) {
  const bool isPress = type == QEvent::MouseButtonPress;
  program.OnPanel([=] {
    const std::optional<QPoint> place = PlaceOfControl(ID_LEFT);
    // An event names the button that changed and those still down, so a release carries NoButton
    // for the latter.
    if (place) QueuePointer(type, *place, isPress ? Qt::LeftButton : Qt::NoButton, Qt::LeftButton);
  });
  for (int round = 0; round < 5; ++round) program.OnPanel([] {});  // it has noticed
}

void Stops::Carry(const Stop& stop) {
  if (stop.cause == nullptr) return TouchLeftArrow(QEvent::MouseButtonRelease);
  const std::string line = std::string("set ") + stop.cause;
  program.Do(line + " 1");
  program.time.pass(stop.ms);
  // The cause is gone before the watching begins. A machine that goes on by itself once the button
  // or cover is back is caught that way.
  program.Do(line + " 0");
}

std::map<std::string, double> Stops::PlacesAfter(const Stop& stop) const {
  std::map<std::string, double> places = {{"x", program.Value("x")}, {"belt", program.Value("belt")}};
  // After a lifted finger the heads and the wiper may finish what they prepare, so only carriage
  // and belt are held to their places.
  if (stop.cause == nullptr) return places;
  places["z"] = program.Value("z");
  if (family != sim::Family::legacy) places["unwinder"] = program.Value("unwinder");
  if (family != sim::Family::legacy && family != sim::Family::vx3) places["wiper"] = program.Value("wiper");
  return places;
}

void Stops::ExpectStandstill(const Stop& stop) {
  constexpr int brakingMs = 2000, watchMs = 15'000;
  constexpr double tolerance = 0.1;  // mm, and turns
  program.RunFor(brakingMs);
  const std::map<std::string, double> places = PlacesAfter(stop);
  const std::int64_t start = plat::ticks_ms();
  std::string moved;
  const auto isOver = [&] {
    // Both maps come from the same stop and family and so have the same keys, which keeps `at`
    // from throwing. The first axis that is off by more than 0.1 ends the watch: with x at 120,
    // 120.05 passes and 120.25 is reported.
    for (const auto& [axis, place] : PlacesAfter(stop)) {
      if (moved.empty() && std::abs(place - places.at(axis)) > tolerance) moved = axis;
    }
    return !moved.empty() || plat::ticks_ms() - start >= watchMs;
  };
  EXPECT_TRUE(program.RunUntil(isOver));
  // The time counts from the stop, braking included: an axis found 3000 ms into the watch is
  // reported after 5000.
  EXPECT_EQ(moved, "") << "after " << plat::ticks_ms() - start + brakingMs << " ms";
}

void Stops::Recover() {
  // Ten boxes at most, so that one which keeps coming back cannot hold the test here for ever.
  for (int boxes = 0; program.Box() && boxes < 10; ++boxes) program.Dismiss();
  ASSERT_TRUE(program.AwaitStart());
  if (JobRuns()) AbortJob();
  ASSERT_TRUE(program.RunUntil([] { return !JobRuns() && !CurrentJob.testDrawRunning; }));
  program.RunFor(2500);  // a legacy unit gets over its error
  if (program.Box() == "Capping motion error|Cannot close capping #42") program.Answer("Continue");
  // Homes already ends with IsReady. On any other page the home button has to bring the carriage
  // back to its capping.
  if (program.Page() == "StartupPage") {
    ASSERT_TRUE(Homes());
    return;
  }
  program.Give(ID_LOCALMODEPAGE);
  program.Give(ID_HOME);
  ASSERT_TRUE(program.AwaitCommand());
  ASSERT_TRUE(IsReady());
}

const Operation operations[] = {
    {"Feed", &Stops::Feed, {{100, blink}, {1500, touch}}},
    {"Jog",
     &Stops::JogOutOfTheCapping,
     {{500, liftedFinger}, {3500, liftedFinger}, {800, blink}, {2500, cover}}},
    {"Cleaning", &Stops::Clean, {{3000, blink}, {30'000, press}, {40'000, cover}}},
    {"Job", &Stops::Print, {{6000, blink}, {12'000, touch}, {10'000, cover}}},
    {"Resumption", &Stops::ResumeAJob, {{700, blink}, {4000, press}}},
};
INSTANTIATE_TEST_SUITE_P(Scenario, Stops,
                         testing::Combine(testing::Values(3, 8, 11, 12), testing::ValuesIn(operations)),
                         [](const auto& info) {
                           // Gives names such as Feed3 and Cleaning12, unique for each of the 20
                           // pairs of model and operation.
                           return std::get<Operation>(info.param).name +
                                  std::to_string(std::get<int>(info.param));
                         });

TEST_P(Stops, EndWhatIsUnderWay) {
  const Operation& operation = std::get<Operation>(GetParam());
  ASSERT_TRUE(GetsReady());
  Parm("TestWidth").SetInt(500);
  for (const auto& [moment, stop] : operation.stops) {
    SCOPED_TRACE(testing::Message() << (stop.cause ? stop.cause : "lifted finger") << " for " << stop.ms
                                    << " ms, after " << moment << " ms");
    // An ASSERT inside the operation returns from that method only. The macro ends the test as
    // well.
    ASSERT_NO_FATAL_FAILURE((this->*operation.begin)());
    program.RunFor(moment);
    Carry(stop);
    ExpectStandstill(stop);
    // Only now does the finger leave the arrow, so after an emergency or a cover the jog must not
    // resume even while it is still held.
    program.Release();
    // The next stop begins its operation anew and needs a machine that is ready again.
    ASSERT_NO_FATAL_FAILURE(Recover());
  }
}

}  // namespace
