// A day on which nothing goes wrong.
#include "app/scenarios/scenario.h"
#include "frameworklib/core/app.h"
#include "machine/plotter.h"

using sim::Variant;

namespace {

/// Errors and the start-up page name the units by keys that are put together at run time. One that is missing
/// shows in English.
void ExpectTranslatedUnits() {
  for (const TWFdrvPtr& driver : ThePlotter->Drivers()) {
    const std::string& name = driver->Name();
    EXPECT_TRUE(TheApp->IsTranslated("<" + name + " unit>")) << name;
    EXPECT_TRUE(!driver->device || TheApp->IsTranslated("<Initializing " + name + ">")) << name;
  }
}

class EveryModel : public ModelScenario {};
INSTANTIATE_TEST_SUITE_P(Scenario, EveryModel, testing::Range(0, static_cast<int>(sim::models.size())));

TEST_P(EveryModel, IsReadyAfterOnePress) {
  ASSERT_TRUE(GetsReady());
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
void PrintTo(const Fitting& fitting, std::ostream* out) {
  *out << fitting.name;
}

class EveryVariant : public testing::WithParamInterface<Fitting>, public Scenario {
 protected:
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
    program.Do("set key.winder_forward 1");
    program.RunFor(1000);
    program.Do("set key.winder_forward 0");
    program.RunFor(600);
  }
  FeedAMetre(GetParam().rolls);
}

class Shift : public ModelScenario {
 protected:
  /// Holds the button until the axis has moved for half a second. Returns how far it went.
  double Jog(int id, const std::string& axis) {
    const double start = program.Value(axis);
    program.Press(id);
    EXPECT_TRUE(Moves(axis));
    program.RunFor(500);
    EXPECT_NE(program.Value(axis + ".speed"), 0) << axis << " stopped while its button was held";
    program.Release();
    EXPECT_TRUE(StandsWithin2s(axis));
    const double end = program.Value(axis);
    program.RunFor(1000);
    EXPECT_NEAR(program.Value(axis), end, 0.01) << axis << " moved after its release";
    return end - start;
  }

  void JogBothAxes() {
    EXPECT_GT(Jog(ID_LEFT, "x"), 5);
    EXPECT_FALSE(program.IsOn("capped"));
    EXPECT_LT(Jog(ID_RIGHT, "x"), -5);
    program.Tap(ID_PARAMETERS);
    EXPECT_GT(Jog(ID_HEADS_UP, "z"), 0.1);
    EXPECT_LT(Jog(ID_HEADS_DOWN, "z"), -0.1);
    program.Give(ID_LOCALMODEPAGE);
  }

  void FeedAndCount() {
    const double counted = std::stod(program.Text(ID_MEDIA_COUNTER)), start = program.Value("belt");
    std::vector<std::string> rolls;
    if (family != sim::Family::legacy) rolls.push_back("unwinder");
    if (family == sim::Family::vx3 || family == sim::Family::vx4) rolls.push_back("winder");
    FeedAMetre(rolls);
    program.RunFor(2000);
    EXPECT_NEAR(std::stod(program.Text(ID_MEDIA_COUNTER)) - counted, (program.Value("belt") - start) / 1000,
                0.11);
  }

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
    program.Tap(ID_INK1_FILL_UP[2]);
    EXPECT_TRUE(TankChanges("tank.3", 5));
    EXPECT_TRUE(TankChanges("tank.3", -5)) << "it is purged through the head";
    program.Tap(ID_INK1_FILL_UP[2]);
    EXPECT_TRUE(program.RunUntil([&] { return program.Value("tank.3") >= 40 && MeniscusError() < 1; }));
    program.Give(ID_LOCALMODEPAGE);
  }

  void Clean() {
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
  ASSERT_TRUE(MeniscusHolds());
  JogBothAxes();
  FeedAndCount();
  EXPECT_LE(MeniscusError(), 1);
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

}  // namespace
