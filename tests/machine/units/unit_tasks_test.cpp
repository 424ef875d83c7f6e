/*
 * Checks the tasks that watch over the machine's units and halt the carriage, the belt or a job
 * when something is wrong. Most tests start a simulated machine, change one input, let time pass
 * and look at halt flags, warnings, errors or the commands sent to the panel. The dryer test works
 * differently: no control cycle runs there, so it calls the task itself and moves the clock by
 * hand. Errors are counted by their code, since a condition that lasts must not be reported again
 * in later cycles.
 */
#include "machine/units/unit_tasks.h"

#include <gmock/gmock.h>

#include <algorithm>

#include "frameworklib/core/exchange/share.h"
#include "machine/commands/commands.h"
#include "machine/commands/modes.h"
#include "machine/measures.h"
#include "model/codes/machine_errors.h"
#include "model/codes/machine_keys.h"
#include "model/parameters.h"
#include "model/words/job_state.h"
#include "model/words/machine_state.h"
#include "model/words/shared_variables.h"
#include "model/words/warnings.h"
#include "simulation/devices/boards/plain_node.h"
#include "support/eventually.h"
#include "support/test_machine.h"

namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::IsEmpty;

constexpr int legacy = 3, vx4 = 11, vxk = 13;

TEST(Covers, EachKindHaltsItsOwnWhateverElseIsOpen) {
  TestMachine machine(vxk);
  ASSERT_TRUE(machine.Start());
  machine.RunFor(1000);
  (void)machine.TakePanelCommands();
  machine.Do("set cover 1");
  machine.RunFor(300);
  EXPECT_TRUE(Plotter.carriageHalt);
  EXPECT_FALSE(Plotter.media.halt);
  EXPECT_THAT(machine.TakePanelCommands(), Contains(keyMediaStop));

  // The first cover is still open, so another stop command shows that the second cover is noticed
  // in its own right.
  machine.Do("set rear_cover 1");
  machine.RunFor(300);
  EXPECT_TRUE(Plotter.carriageHalt && Plotter.media.halt);
  EXPECT_THAT(machine.TakePanelCommands(), Contains(keyMediaStop));

  machine.Do("set cover 0");
  machine.RunFor(300);
  EXPECT_EQ(MachineWarnings & (warningCarriageCover | warningMediaCover), warningMediaCover);
}

TEST(FeedingBelt, IsToldToTheDryerAndKeepsWasherAndBarsOnUntilTheirTimeouts) {
  TestMachine machine(vxk);
  Parm("Options.EnableStaticBars").SetInt(1);
  Parm("Status.ElectrostaticBars.Enable").SetInt(1);
  // The bars get 2 s and the washer 4 s after the belt stops, so there is a time in which the bars
  // are off and the washer is still up.
  Parm("Settings.Belt.StaticBarsTimeout").SetInt(2);
  Parm("Status.Washer").SetInt(1);
  Parm("Settings.Belt.WasherTimeout").SetInt(4);
  ASSERT_TRUE(machine.StartAndHome());
  EXPECT_FALSE(machine.IsOn("static_bars"));

  ASSERT_TRUE(CTRL_Execute(CMD_MEDIA_FEED | commandWait, feedingForward));
  Plotter.washer.antiFoamPulse = 1000;
  machine.RunFor(800);
  EXPECT_TRUE(machine.IsOn("washer.antifoam"));
  machine.RunFor(5000);
  EXPECT_FALSE(machine.IsOn("washer.antifoam"));
  EXPECT_TRUE(machine.IsOn("static_bars") && machine.IsOn("washer.up") && machine.IsOn("dryer_link.forward"));
  EXPECT_NEAR(MediaFeedingSpeed.Value() * 1000, machine.Value("belt.speed"), 1);
  EXPECT_NEAR(machine.Value("dryer_link.speed"), machine.Value("belt.speed"), 2);

  ASSERT_TRUE(CTRL_Execute(CMD_MEDIA_FEED | commandWait, feedingStopped));
  ASSERT_TRUE(machine.RunUntil([&] { return !machine.IsOn("static_bars"); }, 2500));
  EXPECT_TRUE(machine.IsOn("washer.up"));
  EXPECT_FALSE(machine.IsOn("dryer_link.forward"));
  EXPECT_TRUE(machine.RunUntil([&] { return !machine.IsOn("washer.up"); }, 5000));
}

TEST(FeedingBelt, IsStoppedWithOneErrorByItsCooler) {
  TestMachine machine(vxk);
  ASSERT_TRUE(machine.StartAndHome());
  // The input is set while the belt stands still, which must raise nothing. The error is due once
  // the belt is jogged.
  machine.plant.device<sim::PlainNode>("0:7").set_input(3, true);
  machine.RunFor(500);
  EXPECT_THAT(machine.TakeErrors(), IsEmpty());

  machine.plotter.YAxis.Axis().Jog(true, directionForward, YJogSpeed());
  machine.RunFor(2000);
  EXPECT_EQ(std::ranges::count(machine.TakeErrors(), errorYMotorCooler, &TWFerrorEvent::code), 1);
  EXPECT_EQ(machine.Value("belt.speed"), 0);
}

TEST(DryerProgram, StopsTheFeedOnceASecondWhileNotReadyAndOnceAtItsFault) {
  const ReservedPort port;
  // The link is moved to a reserved port before the machine is built, so the test does not depend
  // on 51668 being free.
  const plat::SettingOverride dryerPort("port.51668", std::to_string(port.number()));
  TestMachine machine(vx4, "-no_ctrl");
  TWFshare peer;
  ASSERT_TRUE(peer.StartServer(2));
  Parm("Options.EnableDryer").SetInt(dryerProgram);
  ASSERT_TRUE(machine.Start());
  DryerProgramWords& dryer = machine.plotter.dryerProgram;
  ASSERT_TRUE(Eventually([&] { return dryer.link->IsConnected(); }));

  DRYER_LinkTask task;  // no cycle runs
  // Runs the task once per 100 ms of the test clock and returns the panel commands that came up.
  // For 1500 ms that makes 15 runs, at 0 to 1400 ms, with room for two stops a second apart.
  const auto commandsWithin = [&](int ms) {
    for (; ms > 0; ms -= 100, machine.clock.advance_ms(100)) task.Run();
    return machine.TakePanelCommands();
  };
  SetMachineWarning(warningWinderMaxDiameter, true);  // from before a restart
  dryer.FabricPresent.Set(true);
  EXPECT_THAT(commandsWithin(500), IsEmpty());
  EXPECT_FALSE(HasMachineWarning(warningWinderMaxDiameter));
  EXPECT_TRUE(HasMachineWarning(warningDryerNotReady));
  MediaFeeding.Set(feedingForward);
  EXPECT_THAT(commandsWithin(1500), ElementsAre(keyMediaStop, keyMediaStop));
  // Being ready ends the repeated stops, and the fault adds a single one: 30 runs give one
  // command.
  dryer.Ready.Set(true);
  dryer.Fault.Set(true);
  EXPECT_THAT(commandsWithin(3000), ElementsAre(keyMediaStop));

  // The dryer has reported no change, so the task must leave a warning alone that something else
  // has set. It follows the dryer's flag, both on and off, once that is written.
  SetMachineWarning(warningWinderMaxDiameter, true);  // for the machine's own winder
  task.Run();
  EXPECT_TRUE(HasMachineWarning(warningWinderMaxDiameter));
  for (const bool isFull : {true, false}) {
    dryer.MaxDiamReached.Set(isFull);
    task.Run();
    EXPECT_EQ(HasMachineWarning(warningWinderMaxDiameter), isFull);
  }
}

TEST(Fold, StopsTheCarriageWithOneError) {
  TestMachine machine(vxk);
  ASSERT_TRUE(machine.StartAndHome());
  ASSERT_TRUE(CTRL_Execute(CMD_SET_CAPPING | commandWait, cappingOpen));
  CTRL_Execute(CMD_X_POSITION, XCounts(2000), moveAbsolute, XJogSpeed());
  // The carriage has to be on its way first, or a speed of zero would pass for a stop by the fold.
  ASSERT_TRUE(machine.RunUntil([&] { return machine.Value("x") > 300; }));
  machine.Do("set fold 1");
  EXPECT_TRUE(machine.RunUntil([&] { return machine.Value("x.speed") == 0; }, 2000));
  machine.RunFor(500);
  EXPECT_EQ(std::ranges::count(machine.TakeErrors(), errorFold, &TWFerrorEvent::code), 1);
  EXPECT_TRUE(Plotter.fold.detected);
}

TEST(MediaDetection, PausesAJobOnlyWhenTheMediaStaysAway) {
  TestMachine machine(legacy);
  ASSERT_TRUE(machine.StartAndHome());
  CTRL_EnterRemoteMode();
  JobState = JobStateCode::receiving;
  // Two absences of 1.5 s with media in between do not end the job, but one more second of the
  // last absence does. Added up, the two would already have made 3 s, so the time has to start
  // afresh when media returns.
  for (const char* line : {"set media 1", "set media 0", "set media 1", "set media 0"}) {
    machine.Do(line);
    machine.RunFor(1500);
  }
  EXPECT_FALSE(machine.plotter.media.ended);
  machine.RunFor(1000);
  EXPECT_TRUE(machine.plotter.media.ended);
  EXPECT_FALSE(CTRL_IsRemoteMode());
  JobState = JobStateCode::idle;
  CTRL_EnterRemoteMode();
  EXPECT_FALSE(machine.plotter.media.ended) << "the panel would show it for ever";
}

TEST(ZDurability, CountsItsStrokesAndEndsAtOneThatTakesTooLong) {
  TestMachine machine(vx4);
  PLOTTER& plotter = machine.plotter;
  ASSERT_TRUE(machine.StartAndHome());
  // Starting from 9999 shows that the count comes round to 0 rather than growing to 10000.
  plotter.ZDurabilityCycles = 9999;
  plotter.ZDurabilityRun = 1;
  ASSERT_TRUE(machine.RunUntil([&] { return machine.Value("z") > 7.9; }));
  ASSERT_TRUE(machine.RunUntil([&] { return plotter.ZDurabilityCycles == 0; }));
  EXPECT_FALSE(plotter.ZDurabilityError);

  const MachineAxis z = plotter.ZAxis.Axis();
  // The axis gets a long timeout of its own, so that the slow stroke is caught by the durability
  // run and not by the axis.
  z->timeout = 100'000;
  z->moveSpeed = 10;
  ASSERT_TRUE(machine.AwaitError(errorZDurability));
  const int cycles = plotter.ZDurabilityCycles;
  machine.RunFor(500);
  EXPECT_FALSE(plotter.ZDurabilityRun);
  EXPECT_EQ(plotter.ZDurabilityCycles, cycles);
}

}  // namespace
