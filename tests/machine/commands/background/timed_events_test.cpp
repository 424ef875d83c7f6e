/*
 * Checks what the machine does by itself as time passes: lamps and warnings for the inks,
 * reactions to covers and folds, timeouts, and the care of idle heads by recirculation, spitting
 * and cleaning. Each test starts a simulated machine, changes a parameter, a global word or a
 * simulated part, and runs the clock until the reaction shows or a time limit ends the wait. Many
 * tests also prove that nothing happens too early, by running to just before the moment and then
 * past it. Job state, machine state and warnings are global words that tests and background work
 * share.
 */
#include "machine/commands/background/timed_events.h"

#include <gmock/gmock.h>

#include "frameworklib/core/app.h"
#include "heads/heads.h"
#include "machine/commands/commands.h"
#include "machine/commands/modes.h"
#include "machine/commands/parking.h"
#include "machine/commands/status.h"
#include "machine/measures.h"
#include "model/codes/machine_errors.h"
#include "model/parameters.h"
#include "model/records/events.h"
#include "model/words/head_state.h"
#include "model/words/job_state.h"
#include "model/words/machine_state.h"
#include "model/words/shared_variables.h"
#include "model/words/warnings.h"
#include "support/test_machine.h"

using testing::IsEmpty;
using testing::SizeIs;

namespace {

// Goes through the whole log on each call, so an event that was written twice counts as 2 and
// fails a test that expects 1.
int CountEvents(int code) {
  const EventLog log = ReadEventLog();
  int count = 0;
  for (std::size_t i = 0; i < log.size(); ++i) count += log[i].code == code;
  return count;
}

TEST(TimedEvents, LampsWarningsAndTheLogFollowTheInkLevels) {
  TestMachine machine(11);
  // The event counts at the end of the test are read from this log.
  Parm("Settings.EventLog.EnableLog").SetInt(1);
  ASSERT_TRUE(machine.Start());
  machine.RunFor(2000);
  EXPECT_NEAR(Room.temperature, 23, 1);
  EXPECT_NEAR(Room.humidity, 55, 1);
  EXPECT_TRUE(Plotter.climate.hasSensor);

  CTRL_SetOutput(OutputCode::redLamp, 1);
  // The simulated tanks count from 1 and the channel words from 0, so main_tank.3 is
  // InkChannelStatus[2].
  machine.Do("set main_tank.3 0");
  ASSERT_TRUE(machine.RunUntil([] { return Plotter.beacon.beeper != 0; }, 3000));
  EXPECT_TRUE(Plotter.beacon.yellow && HasMachineWarning(warningInkLow));
  EXPECT_TRUE(Plotter.beacon.red) << "what was switched by hand stays";
  EXPECT_EQ(InkChannelStatus[2] & inkRunningOut, inkRunningOut);
  EXPECT_EQ(InkChannelStatus[1] & inkRunningOut, 0U);

  // Shortened so that the low ink turns into an empty one within the test.
  Plotter.inkSupply.mainTankEmptyDelay = 1000;
  ASSERT_TRUE(machine.RunUntil([] { return Plotter.beacon.beeperOffTime == 1000; }, 5000));
  // The mask holds both warnings and the result only one: empty replaces low and does not join it.
  EXPECT_EQ(MachineWarnings & (warningInkLow | warningInkEmpty), warningInkEmpty);
  EXPECT_EQ(CountEvents(eventInkLow), 1);
  EXPECT_EQ(CountEvents(eventInkEnd), 1);

  machine.Do("set main_tank.3 1");
  EXPECT_TRUE(machine.RunUntil([] { return !Plotter.beacon.red && !Plotter.beacon.beeper; }, 3000));
  // The word holds the difference from 30 and not the pressure itself: at a simulated 35 it would
  // be about -5.
  EXPECT_NEAR(InkChannelMeniscus[0], 30 - machine.Value("meniscus.1"), 2);
}

TEST(TimedEvents, ASecondSetOfHeadsHasNoTanksToRunEmpty) {
  TestMachine machine(11);
  Parm("HeadsLayout.NumberOfColors").SetInt(4);
  Parm("HeadsLayout.NumberOfHeads").SetInt(2);
  // The second set gets colours and waveforms like heads in use, so that the silence below is not
  // owed to empty columns.
  for (int column = 4; column < 8; ++column) {
    InkChannelColour[column] = 1;
    InkChannelWaveform[column].set("any.wf");
  }
  ASSERT_TRUE(machine.Start());
  machine.Do("set main_tank.6 0");
  machine.RunFor(3000);
  EXPECT_FALSE(HasMachineWarning(warningInkLow) || Plotter.beacon.beeper);
  EXPECT_EQ(InkChannelStatus[4] & inkRunningOut, 0U);
  // The fourth tank is the last that belongs to a colour, and it does warn. This shows that the
  // silence for the sixth was no general one.
  machine.Do("set main_tank.4 0");
  EXPECT_TRUE(machine.RunUntil([] { return HasMachineWarning(warningInkLow); }, 3000));
}

TEST(TimedEvents, CoversAndAFoldGiveTheMachineToTheOperator) {
  TestMachine machine(3);
  ASSERT_TRUE(machine.StartAndHome());
  // Remote mode is entered anew for each line and must last 300 ms first, so that its end can be
  // put down to the line.
  const auto pausesBy = [&](std::string_view line) {
    CTRL_EnterRemoteMode();
    machine.RunFor(300);
    EXPECT_TRUE(CTRL_IsRemoteMode()) << line;
    machine.Do(line);
    return machine.RunUntil([] { return !CTRL_IsRemoteMode(); }, 500);
  };
  EXPECT_TRUE(pausesBy("set cover 1"));
  EXPECT_TRUE(HasMachineWarning(warningCarriageCover));
  // Closing the cover ends remote mode just as opening it does.
  EXPECT_TRUE(pausesBy("set cover 0"));

  ASSERT_TRUE(CTRL_Execute(CMD_MEDIA_FEED | commandWait, feedingForward));
  machine.Do("set rear_cover 1");
  EXPECT_TRUE(machine.RunUntil([] { return MediaFeeding.Value() == feedingStopped; }, 500));
  EXPECT_TRUE(machine.AwaitError(errorDriver)) << "the unit tells it too";
  machine.Do("set rear_cover 0");
  machine.RunFor(3000);
  machine.CloseErrorBox();

  // The fold is to be counted in the record of a job, so one has to be printing. The state is set
  // back at the end, as it is a global word and not a part of this machine.
  JobState = JobStateCode::printing;
  EXPECT_TRUE(pausesBy("set fold 1"));
  machine.RunFor(500);
  EXPECT_EQ(CurrentJobRecord.get().foldDetections, 1);
  JobState = JobStateCode::idle;
}

TEST(TimedEvents, AnAdministratorAndAnIdleRemoteModeTimeOut) {
  TestMachine machine(0);
  Parm("Options.AutomaticLogout").SetInt(1);
  Parm("Options.AutomaticLogoutTimeout").SetInt(1);
  Parm("Settings.EventLog.EnableLog").SetInt(1);
  Parm("Settings.EventLog.RemoteModeTimeout").SetInt(1);
  ASSERT_TRUE(machine.Start());
  TheApp->login.set({.userName = "admin", .userLevel = levelAdministrator});
  CTRL_EnterRemoteMode();
  RemoteIdleStartTime = plat::ticks_ms();
  // The wall clock jumps by two hours, far beyond both timeouts of one minute. They must therefore
  // count on the running ticks, or both would end at once.
  machine.clock.set_wall({plat::now().seconds + 7200, 0});  // somebody corrects the time

  machine.RunFor(58'000);
  EXPECT_THAT(machine.Logged("Automatic admin logout!"), IsEmpty());
  EXPECT_TRUE(CTRL_IsRemoteMode());
  // Together with the 58,000 ms before, this makes 62,000, just past the minute.
  machine.RunFor(4000);
  EXPECT_THAT(machine.Logged("Automatic admin logout!"), SizeIs(1));
  EXPECT_FALSE(CTRL_IsRemoteMode());
  EXPECT_EQ(CountEvents(eventRemoteModeTimeout), 1);

  CTRL_EnterRemoteMode();
  RemoteIdleStartTime = plat::ticks_ms();
  JobState = JobStateCode::printing;
  // Longer than the timeout, so remote mode lasts only because a job is printing.
  machine.RunFor(70'000);
  JobState = JobStateCode::idle;
  // 55,000 ms after the job is too early; the 6,000 that follow make 61,000 and pass the minute.
  machine.RunFor(55'000);
  EXPECT_TRUE(CTRL_IsRemoteMode()) << "the time without a job begins when the job ends";
  machine.RunFor(6000);
  EXPECT_FALSE(CTRL_IsRemoteMode());
}

TEST(IdleCare, EmergencyAndCleaningEndTheRecirculationAndACleaningHasTheValvesForItself) {
  TestMachine machine(0);
  Parm("InkSupply.Recirculation.OnIdleFreq").SetInt(1);
  Parm("InkSupply.Recirculation.OnIdleDuration").SetInt(30);
  Plotter.inkSupply.recirculationOnIdle = 1;
  ASSERT_TRUE(machine.Start());
  const auto begins = [&] { return machine.RunUntil([] { return RecirculationRunning != 0; }, 61'000); };
  // The pulse must be off as well as the running flag, or a valve could still be driven after the
  // end.
  const auto ends = [&] {
    return machine.RunUntil([] { return !RecirculationRunning && !Plotter.inkSupply.recirculationPulse; },
                            2000);
  };
  ASSERT_TRUE(begins());
  machine.Do("set emergency 1");
  EXPECT_TRUE(ends());
  machine.Do("set emergency 0");
  ASSERT_TRUE(begins());
  machine.plotter.ink.cleaningRunning = 1;
  EXPECT_TRUE(ends());
  // The valve is closed while the cleaning runs and must still be closed 12 seconds later, which
  // is longer than one round of pulses takes. A recirculation still at work would have opened it.
  CTRL_SetOutput(OutputCode::inkValveA, 0);
  machine.RunFor(12'000);
  EXPECT_FALSE(Plotter.inkSupply.valveA[0]);
  machine.plotter.ink.cleaningRunning = 0;
}

TEST(IdleCare, ARecirculationPulsesTheValvesAndLeavesThemOpen) {
  TestMachine machine(0);
  Parm("InkSupply.Recirculation.OnIdleFreq").SetInt(1);
  Parm("InkSupply.Recirculation.OnIdleDuration").SetInt(9);
  Plotter.inkSupply.recirculationOnIdle = 1;
  ASSERT_TRUE(machine.Start());
  const TWFflag& valve = Plotter.inkSupply.valveA[0];
  // Each measurement begins where the one before ended, so the calls must stay in this order and
  // follow the start of the recirculation without a pause.
  const auto timeUntil = [&](bool isOpen) {
    const std::int64_t start = plat::ticks_ms();
    EXPECT_TRUE(machine.RunUntil([&] { return valve == isOpen; }, 20'000));
    return static_cast<double>(plat::ticks_ms() - start);
  };
  ASSERT_TRUE(machine.RunUntil([] { return RecirculationRunning != 0; }, 61'000));
  EXPECT_NEAR(timeUntil(false), 2100, 300);
  EXPECT_NEAR(timeUntil(true), 4100, 400) << "closing takes a second of its own";
  EXPECT_NEAR(timeUntil(false), 2000, 300);
  // The last closed phase is longer than the 9 set as duration; after it the valves open and stay
  // so.
  EXPECT_GT(timeUntil(true), 9000);
  EXPECT_THAT(machine.Logged("so open valves for timeout"), SizeIs(1));
}

TEST(IdleCare, CappedHeadsSpitAndAreCleanedWithoutTheInksThatAreDisabled) {
  TestMachine machine(11);
  ASSERT_TRUE(machine.StartAndHome());
  HEAD_Control(headsStart);
  ASSERT_TRUE(machine.RunUntil(HeadsAreReady));

  Parm("InkSupply.Spitting.OnIdleFreq").SetInt(2);
  Parm("InkSupply.Spitting.OnIdleEnable").SetInt(1);
  EXPECT_TRUE(machine.RunUntil([] { return SpittingRunning != 0; }, 3000));
  EXPECT_TRUE(machine.RunUntil([] { return SpittingRunning == 0; }, 600));
  EXPECT_THAT(machine.Logged("spittingOnIdle"), IsEmpty()) << "neither failed nor aborted";

  HeadHeaterCountdown = 5;
  machine.RunFor(1000);
  EXPECT_THAT(machine.Logged("Head heater 24V off!"), SizeIs(1));

  Parm("InkSupply.Color%d.DisableInkLoading", 1).SetInt(1);
  // With a frequency of 0 a cleaning is due at once, so from here on only the conditions that the
  // test sets can hold it back.
  Parm("InkSupply.OnIdleCleaning.Freq").SetInt(0);
  Parm("InkSupply.OnIdleCleaning.Enable").SetInt(1);
  for (const auto state : {MachineStateCode::maintenance, MachineStateCode::initializationRequired}) {
    SetMachineState(state);
    machine.RunFor(500);
    EXPECT_FALSE(machine.plotter.ink.cleaningRunning) << "it is not its time";
  }
  machine.plotter.ink.fillUp[0].request = 1;
  SetMachineState(MachineStateCode::ready);
  machine.RunFor(500);
  EXPECT_FALSE(machine.plotter.ink.cleaningRunning) << "the service engineer loads an ink";
  // The next two obstacles are set up before the ink request is cleared, and the fault stays when
  // the lock is released. So there is no moment at which nothing stands in the way, and each is
  // shown to be enough.
  machine.plotter.pmu.fault = 1;
  CTRL_WayOfHeads().lock();
  machine.plotter.ink.fillUp[0].request = 0;
  machine.RunFor(10'000);
  EXPECT_FALSE(machine.plotter.ink.cleaningRunning) << "somebody takes the heads out of the capping";
  CTRL_WayOfHeads().unlock();
  machine.RunFor(1000);
  EXPECT_FALSE(machine.plotter.ink.cleaningRunning) << "nothing would bring the ink's pressure back";
  machine.plotter.pmu.fault = 0;
  ASSERT_TRUE(machine.RunUntil([&] { return machine.plotter.ink.cleaningRunning != 0; }, 10'000));
  // Switched off as soon as the cleaning runs, since another would be due straight after it and
  // the event count would no longer be 1.
  Parm("InkSupply.OnIdleCleaning.Enable").SetInt(0);
  EXPECT_TRUE(Parm("Color%dManualCleaning", 0).IsOn());
  // Ink 1 was disabled above, so the cleaning leaves it out.
  EXPECT_FALSE(Parm("Color%dManualCleaning", 1).IsOn());
  ASSERT_TRUE(machine.RunUntil([] { return !Parm("Color%dManualCleaning", 0).IsOn(); }, 300'000));
  EXPECT_TRUE(machine.IsOn("capped"));
  EXPECT_EQ(CountEvents(eventHeadsCleaning), 1);
  HEAD_Shutdown();
}

TEST(IdleCare, ACoverThatLeavesTheHeadsUncappedIsTold) {
  TestMachine machine(8);
  ASSERT_TRUE(machine.StartAndHome());
  Parm("InkSupply.OnIdleCleaning.Freq").SetInt(0);
  for (const bool isOverCapping : {true, false}) {
    SCOPED_TRACE(isOverCapping);
    Parm("InkSupply.OnIdleCleaning.Enable").SetInt(1);
    ASSERT_TRUE(machine.RunUntil([&] { return !machine.IsOn(isOverCapping ? "capped" : "wiper.down"); }));
    // Both axes must stand still before the cover opens. Otherwise a drive would report the halt,
    // and the test would not show that the uncapped heads are told of by themselves.
    ASSERT_TRUE(
        machine.RunUntil([&] { return machine.Value("x.speed") == 0 && machine.Value("z.speed") == 0; }));
    machine.RunFor(500);  // no drive moves that would tell of a halt
    machine.StopFor(50, "cover");
    EXPECT_TRUE(machine.AwaitError(errorCappingMotion, 0, 10'000));
    EXPECT_FALSE(machine.IsOn("capped"));
    // Switched off before the box is closed, or the next cleaning would start at once and compete
    // with the parking. The parking caps the heads again for the second round.
    Parm("InkSupply.OnIdleCleaning.Enable").SetInt(0);
    machine.CloseErrorBox();
    ASSERT_TRUE(CTRL_ParkCarriage());
  }
}

TEST(IdleCare, HeadsThatWereLeftUncappedAreToldUnlessSomebodyHasSeenToThem) {
  TestMachine machine(11);
  ASSERT_TRUE(machine.StartAndHome());
  // The state is set first, so the telling is asked for while the machine is already halted.
  const auto halt = [] {
    SetMachineState(MachineStateCode::halt);
    CTRL_TellOfUncappedHeadsLater();
  };
  halt();
  SetMachineState(MachineStateCode::ready);
  machine.RunFor(500);
  // The capping opens only after the halt is over. No error may follow, so what counts is how the
  // heads stood at the halt.
  ASSERT_TRUE(CTRL_SetCapping(cappingOpen));
  machine.RunFor(500);
  EXPECT_THAT(machine.TakeErrors(), IsEmpty()) << "they were capped";

  halt();
  machine.RunFor(500);
  EXPECT_THAT(machine.TakeErrors(), IsEmpty()) << "nothing can be done yet";
  SetMachineState(MachineStateCode::ready);
  EXPECT_TRUE(machine.AwaitError(errorCappingMotion, 0, 500));
  machine.CloseErrorBox();

  halt();
  SetMachineState(MachineStateCode::maintenance);
  // Here the heads are moved by hand in maintenance, between the halt and the return to ready,
  // which counts as somebody having seen to them.
  ASSERT_TRUE(CTRL_Execute(CMD_Z_POSITION | commandWait, AboveWiping(travelHeight + 1)));
  SetMachineState(MachineStateCode::ready);
  machine.RunFor(500);
}

}  // namespace
