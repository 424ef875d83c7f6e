// The VX4 family as a whole: its variants, keys, dryer, lamps and vacuum plate.

#include <gmock/gmock.h>

#include "../feeding.h"
#include "machine/commands/modes.h"
#include "machine/units/rolls/rolls.h"
#include "model/codes/machine_errors.h"
#include "model/codes/machine_keys.h"
#include "model/parameters.h"
#include "model/words/machine_state.h"
#include "model/words/warnings.h"
#include "simulation/devices/boards/io_board.h"
#include "simulation/devices/drives/drive.h"

namespace {

using sim::Variant;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::SizeIs;

// Gives the tests the raw inputs and outputs of the board, addressed by two numbers.
sim::IoBoard& Board(TestMachine& machine) {
  return machine.plant.device<sim::IoBoard>("0:1");
}

// A model with one of its variants. PrintToStringParamName makes the test's name out of what
// PrintTo writes, so a name has to be unique and may hold only letters, digits and underscores.
struct Fitting {
  const char* name;
  int model;
  Variant variant;
};
void PrintTo(const Fitting& fitting, std::ostream* out) {
  *out << fitting.name;
}
class Vx4Fitting : public testing::TestWithParam<Fitting> {};

TEST_P(Vx4Fitting, HomesAndFeedsAMetre) {
  const Variant variant = GetParam().variant;
  TestMachine machine({GetParam().model, variant});
  Parm("Motion.Belt.JogSpeed").SetInt(50);
  ASSERT_TRUE(machine.StartAndHome());
  EXPECT_TRUE(machine.IsOn("capped"));
  // This variant starts with the winder not ready. One second of the forward key teaches it the
  // direction, so the check below holds for this variant as well.
  if (variant == Variant::dual_unwinder) {
    ASSERT_TRUE(HasMachineWarning(warningWinderNotReady));
    Press(machine, "winder_forward", 1000);
  }
  EXPECT_FALSE(HasMachineWarning(warningWinderNotReady | warningUnwinderNotReady));

  std::vector<std::string> rolls = {"unwinder", "winder"};
  // The feeder is a third roll that has to follow the belt, so it is checked together with the
  // other two.
  if (variant == Variant::big_roll) rolls.push_back("feeder");
  ASSERT_TRUE(FeedsAMetre(machine, rolls, 100));
  EXPECT_GT(machine.Value("unwinder"), 0.9);
  // The winder turns in the negative sense here, hence the upper limit of -2. With a front winder
  // the web goes there, so that roll is read instead.
  EXPECT_LT(machine.Value(variant == Variant::front_winder ? "front_winder" : "winder"), -2);
  EXPECT_THAT(machine.TakePanelCommands(), IsEmpty());
}

INSTANTIATE_TEST_SUITE_P(
    All, Vx4Fitting,
    testing::Values(Fitting{"VX4_16", 10, Variant::none}, Fitting{"VX4evo", 11, Variant::none},
                    Fitting{"VX3evo", 14, Variant::none}, Fitting{"BigRoll", 11, Variant::big_roll},
                    Fitting{"DualUnwinder", 11, Variant::dual_unwinder},
                    Fitting{"FrontWinder", 11, Variant::front_winder},
                    Fitting{"Usb2can", 11, Variant::usb2can}, Fitting{"UvHeaters", 11, Variant::uv_heaters}),
    testing::PrintToStringParamName());

TEST(Vx4, AMissingRollModuleIsNamed) {
  TestMachine machine(11);
  // The option asks for a module that this plain model 11 does not have, so the start has to fail
  // and say why.
  Parm("Options.BuiltinWinderUnwinder").SetInt(1);
  EXPECT_FALSE(machine.Start());
  const std::vector<TWFerrorEvent> errors = machine.TakeErrors();
  // An ASSERT is needed, because front() on an empty vector in the next line is undefined.
  ASSERT_THAT(errors, testing::Not(IsEmpty()));
  EXPECT_THAT(errors.front().text, HasSubstr("Big roll module not found!"));
}

TEST(Vx4, AFeederThatAnEmergencySwitchesOffIsNotShownAsEnabled) {
  TestMachine machine({11, Variant::big_roll});
  ASSERT_TRUE(machine.Start());
  // A jog at speed 0 gives the drive power without turning it, so IsBusy tells whether it is
  // powered.
  machine.plotter.FeederDrv.Axis().Jog(true, directionForward, 0);  // as the diagnostics page enables it
  Parm("FeederOn").SetInt(1);
  machine.RunFor(1000);
  EXPECT_TRUE(Parm("FeederOn").IsOn());
  machine.StopFor(20, "emergency");
  machine.RunFor(1000);
  // Both have to be off: the drive, and the parameter that shows it as enabled. An emergency of 20
  // ms is enough for that.
  EXPECT_FALSE(Parm("FeederOn").IsOn() || machine.plotter.FeederDrv.Axis().IsBusy());
  machine.TakeErrors();
}

TEST(Vx4, AWinderIsShownAsEnabledOnlyWhileItHasPower) {
  TestMachine machine({11, Variant::front_winder});
  ASSERT_TRUE(machine.Start());
  for (const WinderSelector withWeb : {selectWinder, selectFrontWinder}) {
    const PLOTTER& plotter = machine.plotter;
    Plotter.winder.selector = withWeb;
    // The selector and the active drive are two separate values and are changed together, so that
    // they name the same winder.
    machine.plotter.ActiveWinderDrv.Set(
        (withWeb == selectWinder ? plotter.WinderDrv : plotter.FrontWinderDrv).Get());
    plotter.WinderDrv.Axis().Jog(true, directionForward, 0);  // as the diagnostics page enables them
    plotter.FrontWinderDrv.Axis().Jog(true, directionForward, 0);
    Parm("WinderOn").SetInt(1);
    Parm("FrontWinderOn").SetInt(1);
    machine.RunFor(1000);
    // The emergency lasts 2 s and another 2 s follow, so that both the loss and a possible return
    // of power have taken effect before the comparison.
    machine.Do("set emergency 1");
    machine.RunFor(2000);
    machine.Do("set emergency 0");
    machine.RunFor(2000);
    // The test does not prescribe which winder gets its power back. It demands that the display
    // agrees with the drive in either case.
    EXPECT_EQ(Parm("WinderOn").IsOn(), plotter.WinderDrv.Axis().IsBusy()) << withWeb;
    EXPECT_EQ(Parm("FrontWinderOn").IsOn(), plotter.FrontWinderDrv.Axis().IsBusy()) << withWeb;
    machine.TakeErrors();
    machine.CloseErrorBox();
  }
}

TEST(Vx4, TheFeedKeyFeedsForwardsWhenShortBackwardsWhenLongAndStops) {
  TestMachine machine(11);
  ASSERT_TRUE(machine.Start());
  Press(machine, "feed");
  EXPECT_THAT(machine.TakePanelCommands(), ElementsAre(keyMediaForward));
  // A press of 2.2 s counts as long and gives the reverse feed, where the default press gives the
  // forward one.
  Press(machine, "feed", 2200);
  EXPECT_THAT(machine.TakePanelCommands(), ElementsAre(keyMediaReverse));

  ASSERT_TRUE(Feed(feedingForward));
  // During a feed the same short press means stop.
  Press(machine, "feed");
  EXPECT_THAT(machine.TakePanelCommands(), ElementsAre(keyMediaStop));
  EXPECT_TRUE(machine.IsOn("lamp.feed"));
  Press(machine, "pause");
  EXPECT_THAT(machine.TakePanelCommands(), ElementsAre(keyPause));

  ASSERT_TRUE(Feed(feedingStopped));
  // Pause is pressed while the feed key is down. Letting go of the feed key afterwards would look
  // like the end of a short press, and it must not begin a feed.
  machine.Do("set key.feed 1");
  machine.RunFor(300);
  Press(machine, "pause");
  machine.Do("set key.feed 0");
  machine.RunFor(300);
  EXPECT_THAT(machine.TakePanelCommands(), ElementsAre(keyPause)) << "no feed begins after the pause";
}

TEST(Vx4, TheRollKeysChangeTheSpeedOfAFeedAndOfNoLaterOne) {
  TestMachine machine(11);
  ASSERT_TRUE(machine.Start());
  ASSERT_TRUE(Feed(feedingForward));
  machine.RunFor(1000);
  const double usual = machine.Value("belt.speed");
  machine.Do("set key.winder_forward 1");
  machine.RunFor(2000);
  // The roll key must make the belt at least a tenth faster than the usual speed read before the
  // press.
  EXPECT_GT(machine.Value("belt.speed"), usual * 1.1);

  ASSERT_TRUE(Feed(feedingStopped));
  // The key is released only after the feed has ended, so the next feed shows whether the higher
  // speed was kept by mistake.
  machine.Do("set key.winder_forward 0");
  machine.RunFor(500);
  ASSERT_TRUE(Feed(feedingForward));
  machine.RunFor(2000);
  EXPECT_NEAR(machine.Value("belt.speed"), usual, 0.1);
}

TEST(Vx4, TheRestoreKeyReturnsToTheStateThatTheHaltInterrupted) {
  using enum MachineStateCode;
  TestMachine machine(11);
  ASSERT_TRUE(machine.Start());
  SetMachineState(ready);
  // Without the option the halt key has no effect, and the state stays as it was.
  Press(machine, "halt");
  EXPECT_EQ(MachineState, ready) << "the machine has no such keys";

  Parm("Options.EnableTUVAltRestore").SetInt(1);
  // Pairs the state before the halt with the one after the restore. An emergency does not come
  // back as such but asks for an initialization, since the machine can't rely on its positions
  // then.
  for (const auto& [before, after] :
       {std::pair{ready, ready},
        {maintenance, maintenance},
        {emergency, initializationRequired},
        {initializing, ready}}) {  // the halt came when a homing had made its last motion
    SetMachineState(before);
    machine.Do("set key.halt 1");
    // Restore is pressed while halt is still down and must do nothing. The feed key and the roll
    // key are ignored during the halt too, and only restore after the release ends it.
    Press(machine, "restore");
    machine.Do("set key.halt 0");
    Press(machine, "feed");
    Press(machine, "unwinder_forward");
    EXPECT_EQ(MachineState, halt);
    Press(machine, "restore");
    EXPECT_EQ(MachineState, after);
  }
  EXPECT_THAT(machine.TakePanelCommands(),
              ElementsAre(keyMediaStop, keyMediaStop, keyMediaStop, keyMediaStop))
      << "each halt ends a feed, and none begins";
  // The roll key was pressed during each of the four halts, and the unwinder has not moved at all.
  EXPECT_EQ(machine.Value("unwinder"), 0);
}

TEST(Vx4, TheDryerHeatsItsShareOfTheTimeAndNotAgainstItsProtections) {
  TestMachine machine(11);
  ASSERT_TRUE(machine.Start());
  const auto heats = [&] { return machine.IsOn("dryer.on"); };
  Plotter.dryer.power = 90;
  Plotter.dryer.stopDelay = 0;
  Plotter.dryer.request = 1;
  ASSERT_TRUE(machine.RunUntil(heats, 3100));
  // A power of 90 means nine tenths of the time. The dryer is still on after 26.5 s and off after
  // 27.5 s, which fits 27 s on and 3 s off in 30 s. Hence also the waits of about 3 s for the next
  // heating.
  machine.RunFor(26'500);
  EXPECT_TRUE(heats());
  machine.RunFor(1000);
  EXPECT_FALSE(heats());
  ASSERT_TRUE(machine.RunUntil(heats, 3000));

  Board(machine).set_input(1, 10, true);
  EXPECT_TRUE(machine.AwaitError(errorDryer, dryerHeaterThermalProtection, 100));
  Plotter.dryer.request = 1;
  // The heater is off at once, but the fan has to run on to cool it: still on after 29 s, and off
  // 1.5 s later.
  EXPECT_FALSE(machine.RunUntil([&] { return !machine.IsOn("dryer.fan"); }, 29'000));
  EXPECT_FALSE(heats());
  machine.RunFor(1500);
  EXPECT_FALSE(machine.IsOn("dryer.fan"));
}

TEST(Vx4, TheDryersGoOffWhenTheMediaHasStoodForTheDelay) {
  TestMachine machine(11);
  ASSERT_TRUE(machine.Start());
  // The sum of two switches, so 2 means that both dryers heat, 0 that neither does, and 1 would be
  // wrong in either place.
  const auto bothHeat = [&] { return machine.IsOn("dryer.on") + Board(machine).output(3, 15); };
  ASSERT_TRUE(Feed(feedingForward));
  Plotter.dryer.power = 100;
  Plotter.dryer.stopDelay = 2;
  Plotter.dryer.request = 1;
  machine.RunFor(3000);
  EXPECT_EQ(bothHeat(), 2);
  ASSERT_TRUE(Feed(feedingStopped));
  Plotter.dryer.request = 1;
  // With a delay of 2 both still heat 1 s after the feed has ended, and both are off after 2.5 s.
  machine.RunFor(1000);
  EXPECT_EQ(bothHeat(), 2);
  machine.RunFor(1500);
  EXPECT_EQ(bothHeat(), 0);
}

TEST(Vx4, TheLampsShineWhilePrintingAndAreWatched) {
  TestMachine machine(11);
  ASSERT_TRUE(machine.Start());
  // Converts the raw value to per cent, where 65535 is 100: a raw 19660 gives 30. The cast to
  // unsigned keeps the upper half of the range from being read as negative.
  const auto power = [&] { return static_cast<std::uint16_t>(Board(machine).analog_output(2, 1)) / 655.35; };
  machine.plotter.irLamps.request = 1;
  machine.RunFor(100);
  // A request alone does not switch the lamps on. They wait for the print.
  EXPECT_FALSE(machine.IsOn("ir_lamps"));
  PrintingON.Set(true);
  machine.RunFor(100);
  EXPECT_NEAR(power(), 30, 0.1);

  PrintingON.Set(false);
  machine.RunFor(13'000);
  // After the print the power falls to 0, but the lamps stay switched on for a time. Their ready
  // signal is still watched then, and its loss has to raise the error.
  EXPECT_EQ(power(), 0);
  EXPECT_TRUE(machine.IsOn("ir_lamps"));
  machine.Do("set ir_lamps.ok 0");
  EXPECT_TRUE(machine.AwaitError(errorIrLamps, irLampsNotReady, 1200));
  machine.Do("set ir_lamps.ok 1");
  machine.RunFor(1200);
  EXPECT_FALSE(machine.IsOn("ir_lamps"));
}

TEST(Vx4, TheLampsDoNotBurnMediaThatAPrintLeavesInItsPlace) {
  TestMachine machine(11);
  ASSERT_TRUE(machine.Start());
  const auto shine = [&] { return Board(machine).analog_output(2, 1) != 0; };
  // The media has stood for 5 s already, longer than the delay of 3. If the standstill were
  // counted from here, the lamps would be dark as soon as the print begins.
  machine.RunFor(5000);
  Plotter.dryer.stopDelay = 3;
  machine.plotter.irLamps.request = 1;
  PrintingON.Set(true);
  // They still shine 2.5 s after the beginning and are dark after 3.5 s. Motion of the media
  // brings them back during the same print.
  machine.RunFor(2500);
  EXPECT_TRUE(shine()) << "the time counts from the beginning of the print";
  machine.RunFor(1000);
  EXPECT_FALSE(shine());
  ASSERT_TRUE(Feed(feedingForward));
  EXPECT_TRUE(machine.RunUntil(shine, 1000));
  PrintingON.Set(false);
}

TEST(Vx4, WrongPhasesAreReportedOnceInARun) {
  TestMachine machine(11);
  ASSERT_TRUE(machine.Start());
  machine.Do("set phases_ok 0");
  // Nothing may be reported in the first 1.5 s. The error must then come within another second.
  machine.RunFor(1500);
  EXPECT_TRUE(machine.TakeErrors().empty()) << "the board may tell of its inputs late";
  EXPECT_TRUE(machine.AwaitError(errorPhases, 0, 1000));
  machine.CloseErrorBox();
  // The phases are still wrong here, and the machine has to start with them nonetheless.
  ASSERT_TRUE(machine.Restart());
  machine.RunFor(500);
}

TEST(Vx4, TheVacuumLevelOpensZonesOnBothSides) {
  TestMachine machine(11);
  ASSERT_TRUE(machine.Start());
  // Sets the level and the request and returns the outputs as six digits, first the three zones of
  // one side and then those of the other. Level 1 opens two on each side and gives 110110.
  const auto zones = [&](int level, bool request) {
    Plotter.vacuum.level = static_cast<std::uint8_t>(level);
    Plotter.vacuum.request = request;
    machine.RunFor(50);
    std::string open;
    for (const int channel : {1, 2, 3, 9, 10, 11}) open += Board(machine).output(3, channel) ? '1' : '0';
    return open;
  };
  EXPECT_EQ(zones(0, true), "100100");
  EXPECT_EQ(zones(1, true), "110110");
  EXPECT_EQ(zones(2, true), "111111");
  EXPECT_EQ(zones(2, false), "000000");
  // A level beyond the known ones opens nothing, even with a request.
  EXPECT_EQ(zones(4, true), "000000");
}

TEST(Vx4, AnExternalFeedersVacuumMakesTheWinderLearnItsDirectionOrGivesUp) {
  TestMachine machine(11);
  Parm("Options.ExternalFeeder").SetInt(1);
  Parm("Options.EnableDryer").SetInt(0);
  Plotter.winder.rollDirection = 0;
  ASSERT_TRUE(machine.Start());
  TWFparm& vacuum = Parm("Status.FeederVacuum");
  // Switching the vacuum on has to make the winder tighten the web by itself, and so learn its
  // direction within 1.5 s without a key.
  vacuum.SetInt(1);
  machine.RunFor(1500);
  EXPECT_EQ(Plotter.winder.rollDirection, 1);
  EXPECT_TRUE(machine.IsOn("dryer.fan"));
  EXPECT_NEAR(machine.Value("winder.dancer"), 235, 5);

  vacuum.SetInt(0);
  // The winder's drive is jammed and told to put up with the lag. The web then doesn't get tight,
  // and it is the winder's own time limit that ends the attempt.
  machine.plant.device<sim::Drive>("0:15").tolerate_lag(true);
  machine.Do("jam 0:15");
  Plotter.winder.rollDirection = 0;
  // For 200 ms the vacuum stays off, so the machine sees it go off before it is switched on again
  // and starts a new attempt.
  machine.RunFor(200);
  vacuum.SetInt(1);
  machine.RunFor(15'500);
  // Giving up means three things: the vacuum parameter is switched off, the winder's jog is taken
  // back, and one stop command is sent.
  EXPECT_FALSE(vacuum.IsOn());
  EXPECT_EQ(machine.plotter.WinderJogRev, 0);
  EXPECT_THAT(machine.TakePanelCommands(), ElementsAre(keyMediaStop));
}

}  // namespace
