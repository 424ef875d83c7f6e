// A day on which nothing goes wrong.
#include <functional>
#include <map>
#include <set>

#include "app/scenarios/scenario.h"
#include "frameworklib/core/app.h"
#include "machine/plotter.h"
#include "model/words/job_state.h"

using sim::Variant;

namespace {

/// Errors and the start-up page name the units by keys that are put together at run time. One that is missing
/// shows in English.
void ExpectTranslatedUnits() {
  for (const TWFdrvPtr& driver : ThePlotter->Drivers()) {
    const std::string& name = driver->Name();
    EXPECT_TRUE(TheApp->IsTranslated("<" + name + " unit>")) << name;
    // A driver without a device is let off this second key. Its unit name above has to be
    // translated all the same.
    EXPECT_TRUE(!driver->device || TheApp->IsTranslated("<Initializing " + name + ">")) << name;
  }
}

class EveryModel : public ModelScenario {};
// Range leaves out its end, so the parameters are 0 to size - 1, and a model added to that table
// is tested without a change here.
INSTANTIATE_TEST_SUITE_P(Scenario, EveryModel, testing::Range(0, static_cast<int>(sim::models.size())));

TEST_P(EveryModel, IsReadyAfterOnePress) {
  ASSERT_TRUE(GetsReady());
  // GetsReady has already seen the ready state once. Three seconds later it is asked for again, so
  // a box that opens late or a state that is lost for good fails the test.
  program.RunFor(3000);
  EXPECT_TRUE(IsReady());
  EXPECT_FALSE(Plotter.x.power);
  EXPECT_EQ(ThePlotter->MotionStatusText.get(), "");
  ExpectTranslatedUnits();
}

struct Fitting {
  const char* name;
  int model;
  Variant variant;
  std::vector<std::string> rolls;
};
// The parameter's name in the test list is made from this text, so each fitting's name has to be
// unique and free of spaces and punctuation.
void PrintTo(const Fitting& fitting, std::ostream* out) {
  *out << fitting.name;
}

class EveryVariant : public testing::WithParamInterface<Fitting>, public Scenario {
 protected:
  // The inner braces build a sim::Build from the model and its variant. ModelScenario passes the
  // model alone.
  EveryVariant() : Scenario({GetParam().model, GetParam().variant}) {}
};
const Fitting fittings[] = {
    {"BigRoll", 11, Variant::big_roll, {"unwinder", "winder", "feeder"}},
    {"DualUnwinder", 11, Variant::dual_unwinder, {"unwinder", "winder"}},
    {"FrontWinder", 11, Variant::front_winder, {"unwinder", "winder"}},
    {"Usb2can", 11, Variant::usb2can, {"unwinder", "winder"}},
    {"UvHeaters", 11, Variant::uv_heaters, {"unwinder", "winder"}},
    {"ExternalRolls", 12, Variant::external_rolls, {"unwinder", "external_unwinder", "external_winder"}},
    {"RollLinks", 13, Variant::roll_links, {"unwinder"}},
};
INSTANTIATE_TEST_SUITE_P(Scenario, EveryVariant, testing::ValuesIn(fittings),
                         testing::PrintToStringParamName());

TEST_P(EveryVariant, GetsReadyAndFeeds) {
  program.Preset("Motion.Belt.JogSpeed=50");
  ASSERT_TRUE(GetsReady());
  ExpectTranslatedUnits();
  if (GetParam().variant == Variant::dual_unwinder) {
    // Each start of such a machine forgets which way the winder turns. Its key teaches it.
    ASSERT_TRUE(Reads(ID_STATUS, "Winder not ready"));
    // The key is held for 1 s and let go, with 600 ms more before the feed button is tapped, so
    // that the feed starts with the key at rest.
    program.Do("set key.winder_forward 1");
    program.RunFor(1000);
    program.Do("set key.winder_forward 0");
    program.RunFor(600);
  }
  FeedAMetre(GetParam().rolls);
}

/// Which of the outputs that follow a word of the machine have ever been on. Those of a run count as one.
class OutputWatch {
 public:
  /// Of a machine that has just started: its words begin with 0.
  OutputWatch() {
    for (const TWFdrvPtr& driver : ThePlotter->Drivers()) {
      for (const TWFdrv::BoundOutput& output : driver->GetBoundOutputs()) {
        std::string name = driver->Name() + ": " + output.name;
        // Without digits, the outputs of a run share one key: "Valve 1" and "Valve 2" both become
        // "Valve ". Digits in the driver's name go as well.
        std::erase_if(name, [](char c) { return c >= '0' && c <= '9'; });
        outputs_.emplace(std::move(name), output.value);
      }
    }
  }

  // One output that is on strikes out its whole run. The names are gathered first and erased
  // afterwards, because erasing inside the first loop would invalidate its iterator. What has been
  // struck out is not asked again.
  void Look() {
    std::set<std::string> on;
    for (const auto& [name, value] : outputs_) {
      if (value() != 0) on.insert(name);
    }
    for (const std::string& name : on) outputs_.erase(name);
  }
  // The set folds the entries of a run into one name, so a run that stayed off is reported once.
  [[nodiscard]] std::set<std::string> Unwritten() const {
    std::set<std::string> names;
    for (const auto& [name, value] : outputs_) names.insert(name);
    return names;
  }

 private:
  // A multimap, as a run has several entries under one name and each has to be asked. A map would
  // keep only the first of them.
  std::multimap<std::string, std::function<int()>> outputs_;
};

class Shift : public ModelScenario {
 protected:
  /// Holds the button until the axis has moved for half a second. Returns how far it went.
  double Jog(int id, const std::string& axis) {
    // The result keeps its sign, which the callers use to check the direction: left and up have to
    // raise the value, right and down to lower it.
    const double start = program.Value(axis);
    program.Press(id);
    EXPECT_TRUE(Moves(axis));
    program.RunFor(500);
    EXPECT_NE(program.Value(axis + ".speed"), 0) << axis << " stopped while its button was held";
    program.Release();
    EXPECT_TRUE(StandsWithin2s(axis));
    // Read only after the axis stands, so the way includes the braking. The second that follows
    // shows whether it creeps or starts again.
    const double end = program.Value(axis);
    program.RunFor(1000);
    EXPECT_NEAR(program.Value(axis), end, 0.01) << axis << " moved after its release";
    return end - start;
  }

  void JogBothAxes() {
    // Left comes first, as it takes the carriage out of the capping and gives the jog to the right
    // more than 5 mm to go back.
    EXPECT_GT(Jog(ID_LEFT, "x"), 5);
    EXPECT_FALSE(program.IsOn("capped"));
    EXPECT_LT(Jog(ID_RIGHT, "x"), -5);
    program.Tap(ID_PARAMETERS);
    EXPECT_GT(Jog(ID_HEADS_UP, "z"), 0.1);
    EXPECT_LT(Jog(ID_HEADS_DOWN, "z"), -0.1);
    program.Give(ID_LOCALMODEPAGE);
  }

  void Feed() {
    std::vector<std::string> rolls;
    // A legacy machine gives an empty list. FeedAMetre then looks at no dancer, and its limit for
    // them holds by itself.
    if (family != sim::Family::legacy) rolls.push_back("unwinder");
    if (family == sim::Family::vx3 || family == sim::Family::vx4) rolls.push_back("winder");
    FeedAMetre(rolls);
  }

  void FeedAndCount() {
    const double counted = std::stod(program.Text(ID_MEDIA_COUNTER)), start = program.Value("belt");
    Feed();
    // The counter gets 2 s to catch up with the belt before it is read. It counts in metres and
    // the belt in mm: if the belt goes from 200 to 1230, 1.03 is expected, and a difference from
    // 0.92 to 1.14 passes.
    program.RunFor(2000);
    EXPECT_NEAR(std::stod(program.Text(ID_MEDIA_COUNTER)) - counted, (program.Value("belt") - start) / 1000,
                0.11);
  }

  // Measures from the lowest level seen since the call for a rise, and from the highest for a
  // fall, so a move the other way at first does no harm. With 5, a tank that goes from 30 to 28
  // and then to 33 has changed: (33 - 28) / 5 is 1. With -5, 36 down to 31 gives -5 / -5, also 1.
  // `percent` must not be 0.
  [[nodiscard]] Result TankChanges(const std::string& tank, double percent) {
    double turn = program.Value(tank);
    return program.RunUntil([&] {
      const double level = program.Value(tank);
      turn = percent > 0 ? std::min(turn, level) : std::max(turn, level);
      return (level - turn) / percent >= 1;
    });
  }

  void LoadAnInk() {
    program.Do("set tank.3 30");
    program.ShowPage("InkSupplyParms3");
    // The array counts from 0, so index 2 belongs to ink 3, as do the tank and the page.
    program.Tap(ID_INK1_FILL_UP[2]);
    EXPECT_TRUE(TankChanges("tank.3", 5));
    // This call starts its own measurement, so the fall counts from the highest level it sees, not
    // from the 30 set above.
    EXPECT_TRUE(TankChanges("tank.3", -5)) << "it is purged through the head";
    program.Tap(ID_INK1_FILL_UP[2]);
    EXPECT_TRUE(program.RunUntil([&] { return program.Value("tank.3") >= 40 && MeniscusError() < 1; }));
    program.Give(ID_LOCALMODEPAGE);
  }

  /// While the media moves, as some of them want it.
  void SwitchEachUnit() {
    program.Tap(ID_MEDIA_FEED_FWD);
    // A failure here leaves only this method. The test that called it goes on, with the failure
    // recorded.
    ASSERT_TRUE(Moves("belt"));
    for (const int unit : {ID_VACUUM, ID_WIDENER, ID_STATIC_BARS, ID_STATIC_BARS_DISCHARGE, ID_PRESSURE_ROLL,
                           ID_STATIC_BAR_EL_SELVEDGES, ID_WASHER, ID_DRYER, ID_IR_MODULE, ID_BELT_HEATER}) {
      // The list serves all families. A unit that this machine does not show is passed over
      // without a failure.
      if (!program.IsShown(unit)) continue;
      program.Tap(unit);
      program.RunFor(2000);
    }
    if (program.IsShown(ID_WASHER_OPTIONS)) {
      program.Tap(ID_WASHER_OPTIONS);
      program.Tap(ID_BELT_AIR_BLADE);
      program.Dismiss();
    }
    program.Give(ID_ANTIFOAM);
    program.RunFor(1000);
    program.Tap(ID_MEDIA_FEED_FWD);
    EXPECT_TRUE(StandsWithin2s("belt"));
  }

  void PrintATest() {
    program.Tap(ID_CLEANING);
    ASSERT_TRUE(program.RunUntil([&] { return program.IsEnabled(ID_TESTDRAW); }));
    program.Tap(ID_TESTDRAW);
    // The abort waits for the first swathe, so that the job has really printed and not just been
    // prepared.
    EXPECT_TRUE(program.RunUntil([&] { return PrintedSwathes > 0; }));
    program.Tap(ID_ABORTPRINT);
    EXPECT_TRUE(program.RunUntil([] { return !JobRuns(); }));
  }

  void Clean() {
    // Sets a known level, so that falling below 84 means that more than 1 has gone from the tank.
    program.Do("set tank.2 85");
    program.Tap(ID_CLEANING);
    program.Tap(ID_HEAD_CLEANING_SOFT);
    program.Answer("Yes");
    EXPECT_TRUE(program.RunUntil([&] { return program.Value("tank.2") < 84; })) << "nothing was purged";
    EXPECT_TRUE(program.RunUntil([&] { return !program.IsOn("wiper.down"); })) << "nothing was wiped";
    EXPECT_TRUE(program.AwaitCommand());
    program.Tap(ID_BACK_FROM_CLEANING);
  }
};
INSTANTIATE_TEST_SUITE_P(Scenario, Shift, testing::Values(11, 8, 12, 3, 0),
                         testing::PrintToStringParamName());

// In two halves, each of which stays within a test's time under the sanitizers.
TEST_P(Shift, JogsAndFeeds) {
  program.Preset("Settings.ShowMediaCounter=<Date/Time>");
  program.Preset("Motion.Belt.JogSpeed=50");
  ASSERT_TRUE(GetsReady());
  // The ink has to settle before the axes move. After the feed its error is read once, without
  // waiting, so the movement itself must not have disturbed it.
  ASSERT_TRUE(MeniscusHolds());
  JogBothAxes();
  FeedAndCount();
  EXPECT_LE(MeniscusError(), 1);
  // The jogs have left the capping, and IsReady asks for a capped machine, so the carriage has to
  // be sent home first.
  program.Tap(ID_HOME);
  EXPECT_TRUE(program.AwaitCommand());
  EXPECT_TRUE(IsReady());
}

TEST_P(Shift, LoadsAnInkAndCleans) {
  ASSERT_TRUE(GetsReady());
  ASSERT_TRUE(MeniscusHolds());
  LoadAnInk();
  ASSERT_TRUE(MeniscusHolds());
  Clean();
  EXPECT_TRUE(IsReady());
  EXPECT_TRUE(MeniscusHolds());
}

/// What leaves them off.
const std::map<std::string, const char*> outputsLeftOff = {
    {"IO Module: Power off", "it would end the shift"},
    {"PMU+ISS: PosTankValve", "the works' air fills that tank"},
    {"AFS-IO: Vacuum Enable", "no button of this family switches its vacuum"},
    {"AFS-IO: Vacuum Power", "as before"},
    {"SafetyPLC: VacuumBelt", "as before"},
    {"SafetyPLC: Machine is WIde", "the controller's program is made for machines that never say so"},
};

// An output that nothing writes is a button that does nothing.
TEST_P(Shift, WritesEveryOutput) {
  // SwitchEachUnit skips what is not shown, so the optional units are enabled beforehand, while
  // the program has not started yet.
  for (const char* option : {"EnableStaticBars", "StaticDischargeBar", "EnableWidener", "PressureRoll",
                             "EnableIRlamps", "EnableBeltHeater", "BeltAirBlade", "EnableDryer"}) {
    program.Preset(std::string("Options.") + option + "=1");
  }
  program.Preset("Settings.Enable.InkDustExauster=1");
  program.Preset("Status.WidenerSelvedgesPresent=1");
  // Start and Homes are called apart, where other tests use GetsReady: the watch needs the drivers
  // that the start creates, and has to be in place before the homing to see outputs that are on
  // only then.
  ASSERT_TRUE(program.Start());
  OutputWatch outputs;
  program.Watch([&] { outputs.Look(); });
  ASSERT_TRUE(Homes());
  ASSERT_TRUE(MeniscusHolds());
  program.LogIn(levelTWAdministrator);
  LoadAnInk();
  ASSERT_TRUE(MeniscusHolds());
  Clean();
  SwitchEachUnit();
  PrintATest();
  // The emergency comes last, as the steps before it need a working machine. Outputs that answer
  // to it are still seen.
  program.Do("set emergency 1");
  program.RunFor(1000);
  // The watch refers to a local variable, so it is taken away before the result is read.
  program.Watch({});

  for (const std::string& output : outputs.Unwritten()) {
    // The list permits and does not demand: an output named there that did come on passes too. Its
    // names have to be written without digits, as the watch stores them.
    EXPECT_TRUE(outputsLeftOff.contains(output)) << output;
  }
}

}  // namespace
