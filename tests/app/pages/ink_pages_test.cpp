// Cleaning, the ink supply and the ink set, at the simulated machine.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <filesystem>
#include <thread>

#include "frameworklib/core/app.h"
#include "frameworklib/core/mandate.h"
#include "heads/simulated_heads.h"
#include "heads/waveform.h"
#include "machine/commands/background/timed_events.h"
#include "machine/commands/environment.h"
#include "machine/commands/events.h"
#include "machine/commands/status.h"
#include "machine/plotter.h"
#include "model/codes/machine_keys.h"
#include "model/inks.h"
#include "model/parameters.h"
#include "model/records/counters.h"
#include "model/words/machine_state.h"
#include "model/words/shared_variables.h"
#include "platform/files/files.h"
#include "simulation/devices/boards/pressure_board.h"
#include "support/host/full_disk.h"
#include "support/test_program.h"

using testing::Contains;
using testing::SizeIs;

namespace {

// Works the cleaning, ink supply and ink set pages on several machine models, picked by the number
// given to TestProgram. The tests touch the page as an operator would, then compare its buttons
// with the simulated plant, the outputs, the parameters and the heads. The plant and the page need
// time to react, so most checks follow a wait for a condition or for the end of a command. Page
// and plant number the inks differently: index 2 on a page is meniscus.3 in the plant, where
// suction counts as positive and pressure as negative.
constexpr int vxk = 0, vx3 = 8, vx4_16 = 10, vx4evo = 11, corvina = 12;
constexpr const char* inkSupply = "InkSupplyParms3";

// Logs in before showing the page, at the TW administrator's level unless the test names another.
void Open(TestProgram& program, const char* page, int level = levelTWAdministrator) {
  program.LogIn(level);
  program.ShowPage(page);
}

TEST(CleaningPage, CleansTheChosenColoursWhileNothingForbidsIt) {
  TestProgram program(vx4_16);
  // With this preset two inks share a tank, and their indexes add up to 7: 0 with 7, 1 with 6, 2
  // with 5. Whatever is chosen for one must show on its partner as well.
  program.Preset("InkSupply.NumberOftanks=1");
  ASSERT_TRUE(program.StartAndHome());
  program.Give(ID_CLEANING);
  EXPECT_FALSE(program.IsShown(ID_WASHER));
  EXPECT_FALSE(program.IsShown(ID_CAPPING_PUMPS));
  EXPECT_TRUE(program.RunUntil([&] { return program.IsEnabled(ID_TESTDRAW); }));

  program.Tap(ID_CLEANCOLOR1[1]);
  EXPECT_EQ(program.State(ID_CLEANCOLOR1[6]), 1) << "it has the same tank";
  program.Do("set waste_full 1");
  EXPECT_TRUE(program.RunUntil([&] { return !program.IsEnabled(ID_CLEANCOLOR1[1]); }, 5000));
  EXPECT_FALSE(program.IsEnabled(ID_HEAD_CLEANING));
  // The full waste tank also clears the choice. Once it is empty again the buttons come back, but
  // a colour has to be chosen anew.
  EXPECT_EQ(program.State(ID_CLEANCOLOR1[1]), 0);
  program.Do("set waste_full 0");
  ASSERT_TRUE(program.RunUntil([&] { return program.IsEnabled(ID_CLEANCOLOR1[2]); }, 5000));

  program.Tap(ID_CLEANCOLOR1[2]);
  program.Tap(ID_HEAD_CLEANING);
  EXPECT_TRUE(program.RunUntil([&] { return program.Value("meniscus.3") < -50; })) << "under pressure";
  ASSERT_TRUE(program.AwaitCommand());
  for (int ink = 0; ink < inkChannelLimit; ++ink) {
    // The comparison is exact: one cleaning for ink 2 and its partner 5, none for the others.
    EXPECT_EQ(InkUsageOf(ink)->cleanings[1], ink == 2 || ink == 5) << ink;
  }
  EXPECT_EQ(program.State(ID_CLEANCOLOR1[2]), 0);

  EXPECT_FALSE(program.IsShown(ID_AUTOCLEANFREQUENCY));
  program.Tap(ID_AUTOCLEANTYPE);
  program.Answer("Enable soft cleaning");
  program.Tap(ID_AUTOCLEANCOLOR1[3]);
  EXPECT_TRUE(program.IsShown(ID_AUTOCLEANFREQUENCY));
  program.TakePicture("cleaning");
  program.Tap(ID_AUTOCLEANTYPE);
  program.Answer("Automatic cleaning disabled");
  // Turning the automatic cleaning off also clears the colour's own parameter, so colour 3 does
  // not stay chosen behind a locked button.
  EXPECT_FALSE(Parm("Color%dAutoCleaning", 3).IsOn());
  EXPECT_FALSE(program.IsEnabled(ID_AUTOCLEANCOLOR1[3]));
  program.Tap(ID_BACK_FROM_CLEANING);
  EXPECT_EQ(program.Page(), "LocalModePage");
}

TEST(CleaningPage, TheButtonOfTheCappingsPumpsGoesOutWithThem) {
  TestProgram program(vxk);
  ASSERT_TRUE(program.StartAndHome());
  program.Give(ID_CLEANING);
  // A reference to the live output, so the later checks see it change while the program runs.
  const TWFflag& pump = Plotter.inkSupply.purge[0];
  program.Tap(ID_CAPPING_PUMPS);
  ASSERT_TRUE(program.RunUntil([&] { return pump && program.State(ID_CAPPING_PUMPS) == 1; }, 5000));
  program.Tap(ID_CLEANCOLOR1[0]);
  program.Tap(ID_HEAD_CLEANING_SOFT);
  ASSERT_TRUE(program.AwaitCommand());
  EXPECT_FALSE(pump);
  // The cleaning has switched the pump off by itself, and the button must follow. If it stayed
  // lit, the next tap would ask for off again instead of starting the pump.
  EXPECT_TRUE(program.RunUntil([&] { return program.State(ID_CAPPING_PUMPS) == 0; }, 2000));
  program.Tap(ID_CAPPING_PUMPS);
  EXPECT_TRUE(program.RunUntil([&] { return pump != 0; }, 5000)) << "the next touch counts";
}

TEST(CleaningPage, HeadsThatACoverLeavesUncappedAreToldOutsideMaintenance) {
  TestProgram program(vx3);
  ASSERT_TRUE(program.StartAndHome());
  // No drive moves that would tell of a halt.
  const auto openCover = [&] {
    // The halt itself is brief. What matters is that the heads are still uncapped after the
    // command has ended.
    program.StopFor(50, "cover");
    ASSERT_TRUE(program.AwaitCommand());
    EXPECT_FALSE(program.IsOn("capped"));
  };
  const auto breakOffCleaning = [&] {
    program.Give(ID_HEAD_CLEANING_SOFT);
    program.Answer("Yes");
    ASSERT_TRUE(program.RunUntil([&] { return !program.IsOn("capped"); }));
    program.RunFor(2000);  // it purges
    openCover();
  };
  // A fatal check inside a lambda leaves just that lambda. This wrapper ends the test too, so that
  // no later step runs on a machine in the wrong state.
  ASSERT_NO_FATAL_FAILURE(breakOffCleaning());
  ASSERT_TRUE(program.AwaitBox("Cannot close capping", 1000));
  program.Answer("Continue");

  program.Give(ID_CARRIAGE_MAINTENANCE);
  ASSERT_TRUE(program.AwaitCommand());
  program.Give(ID_HOME);
  // Waits for the carriage to start and then to stand still. The homing is still under way at that
  // moment, so the cover interrupts it while the carriage is at rest.
  ASSERT_TRUE(program.RunUntil([&] { return program.Value("x.speed") != 0; }));
  ASSERT_TRUE(program.RunUntil([&] { return program.Value("x.speed") == 0; }));
  program.RunFor(100);
  ASSERT_NO_FATAL_FAILURE(openCover());
  ASSERT_TRUE(program.AwaitBox("Cannot close capping", 1000));
  program.Answer("Continue");

  // The same interruption in the maintenance state must bring no box, hence the wait and the check
  // that none is open.
  SetMachineState(MachineStateCode::maintenance);
  ASSERT_NO_FATAL_FAILURE(breakOffCleaning());
  program.RunFor(2000);
  EXPECT_FALSE(program.Box());
}

TEST(CleaningPage, HeadsThatTheHaltKeyLeavesUncappedAreToldOnceItIsRestored) {
  TestProgram program(vx4evo);
  program.Preset("Options.EnableTUVAltRestore=1");
  ASSERT_TRUE(program.StartAndHome());
  program.Give(ID_HEAD_CLEANING_SOFT);
  program.Answer("Yes");
  ASSERT_TRUE(program.RunUntil([&] { return !program.IsOn("capped"); }));
  program.Do("set key.halt 1");
  ASSERT_TRUE(program.AwaitCommand());
  program.Do("set key.halt 0");
  // Releasing the halt key is not enough. The message has to wait for the restore key, which the
  // preset makes part of the procedure.
  program.RunFor(2000);
  EXPECT_FALSE(program.Box());
  program.Do("set key.restore 1");
  ASSERT_TRUE(program.AwaitBox("Cannot close capping", 1000));
  program.Do("set key.restore 0");
  EXPECT_FALSE(ErrorEvent().is_set()) << "it stops nothing";
  program.Answer("Continue");
  program.Give(ID_HOME);
  ASSERT_TRUE(program.AwaitCommand());
  // The message leaves the heads as they are. It is the homing that caps them again.
  EXPECT_TRUE(program.IsOn("capped"));
}

TEST(InkSupplyPage, SwitchesAndCalibratesALegacyUnit) {
  TestProgram program(vxk);
  program.Preset("InkSupply.Color3.NegPressFeedbackOffset=17");
  ASSERT_TRUE(program.StartAndHome());
  Open(program, inkSupply);
  program.TakePicture("ink_supply_legacy");

  program.Tap(ID_INK1_AIR_VALVE[2]);
  EXPECT_TRUE(program.RunUntil([&] { return program.Value("meniscus.3") < 1; }, 10'000));
  // The valves exclude one another: opening the one to the air shows the suction valve as closed.
  EXPECT_EQ(program.State(ID_INK1_AIR_VALVE[2]), 1);
  EXPECT_EQ(program.State(ID_INK1_NEGPRESS_VALVE[2]), 0);
  program.Tap(ID_INK1_NEGPRESS_VALVE[2]);
  ASSERT_TRUE(program.RunUntil([&] { return program.Value("meniscus.3") > 34; }, 20'000));
  // The level has passed 34 but is still settling. The calibration below relies on a steady
  // reading near 35.
  program.RunFor(3000);

  // What the operator types, and the offset that it gives to a sensor that reads about -35.
  const TWFparm& offset =
      Parm("InkSupply.Color%d.NegPressFeedbackOffset", LeaderOfInk(2, ThePlotter->ink.channelMode));
  const auto calibrate = [&](const char* typed) {
    program.Hold(ID_MENISCUS1[LeaderOfInk(2, ThePlotter->ink.channelMode)]);
    program.Type(typed);
    return offset.GetInt();
  };
  // The offset is what was typed less what the sensor reads: 35 - 35 = 0, then 45 - 35 = 10. The
  // channel's word then holds the distance from 30, so 30 - 45 = -15.
  EXPECT_NEAR(calibrate("35"), 0, 1);
  EXPECT_NEAR(calibrate("45"), 10, 1);
  EXPECT_NEAR(InkChannelMeniscus[2], 30 - 45, 1);
  program.Tap(ID_INK1_HIPRESS_VALVE[2]);
  ASSERT_TRUE(program.RunUntil([&] { return program.Value("meniscus.3") < -20; }, 20'000));
  program.RunFor(1500);
  // Under pressure the reading has the other sign, so the same sum would give more than 150. The
  // stored offset stops at 120.
  EXPECT_EQ(calibrate("150"), 120);
  program.Tap(ID_INK1_NEGPRESS_VALVE[2]);

  program.Tap(ID_VACUUM_TYPE);
  program.Answer("Pump");
  EXPECT_TRUE(Plotter.inkSupply.vacuumByPump) << "the degasser's output";
  program.Tap(ID_DEBUG_DEGASSER_POWER);
  EXPECT_FALSE(Plotter.inkSupply.vacuumByPump);

  program.Do("set main_tank.2 0");
  // The plant's tank 2 is index 1 on the page. Without ink in it the fill button is locked, and
  // the low level sign takes the place of the colour's button.
  EXPECT_TRUE(program.RunUntil([&] { return !program.IsEnabled(ID_INK1_FILL_UP[1]); }, 5000));
  EXPECT_TRUE(program.IsShown(ID_INK1_LOW_LEVEL[1]));
  EXPECT_FALSE(program.IsShown(ID_COLOR1[1]));
}

TEST(InkSupplyPage, LoadsAndDisablesBothInksOfATank) {
  TestProgram program(vx4_16);
  program.Preset("InkSupply.NumberOftanks=1");
  ASSERT_TRUE(program.StartAndHome());
  Open(program, inkSupply);

  program.Tap(ID_TARGET_TEMP1[2]);
  program.Type("41");
  EXPECT_EQ(Parm("InkSupply.Color%d.TargetTemperature", 3).GetDouble(), 41);
  // Just the parameter numbered 3 takes the typed value. The next one keeps its 32.
  EXPECT_EQ(Parm("InkSupply.Color%d.TargetTemperature", 4).GetDouble(), 32);

  // Ink 6 follows ink 1, which shares its tank, so its own button is locked and the tap below on
  // ink 1 switches both.
  EXPECT_FALSE(program.IsEnabled(ID_INK1_DISABLE_LOADING[6]));
  program.Tap(ID_INK1_DISABLE_LOADING[1]);
  EXPECT_EQ(program.State(ID_INK1_DISABLE_LOADING[6]), 1);
  EXPECT_TRUE(Plotter.inkSupply.channelDisabled[6]);
  EXPECT_FALSE(program.IsEnabled(ID_INK1_FILL_UP[6]));

  program.Press(ID_COLOR1[2]);
  EXPECT_TRUE(ThePlotter->ink.forceLoading[2]);
  // The login changes while the button is held down. The release must still end the forced
  // loading, or it would go on with nobody touching the panel.
  program.LogIn(levelAdministrator);
  program.Release();
  EXPECT_FALSE(ThePlotter->ink.forceLoading[2]);
  program.Tap(ID_COLOR1[2]);
  // Two entries fit the one press and its release, which leaves none for the tap made at the
  // administrator's level.
  EXPECT_THAT(program.Logged("ForceLoading[2]="), SizeIs(2));

  program.Tap(ID_INK1_FILL_UP[0]);
  EXPECT_FALSE(program.IsOn("capped"));
  EXPECT_TRUE(program.RunUntil([&] { return program.Value("meniscus.1") < -50; })) << "it purges";
  program.RunFor(600);
  EXPECT_EQ(program.State(ID_INK1_FILL_UP[7]), 1);
  // While ink is being loaded, the valve cannot be worked by hand, even for another ink. A second
  // tap on the fill button ends the loading and frees it.
  EXPECT_FALSE(program.IsEnabled(ID_INK1_INTERC_VALVE[3]));
  program.TakePicture("ink_supply_loading");
  program.Tap(ID_INK1_FILL_UP[0]);
  EXPECT_TRUE(program.RunUntil([&] { return program.IsEnabled(ID_INK1_INTERC_VALVE[3]); }));
}

TEST(InkSupplyPage, HasEightColumnsAtMostAndOneTabAtATime) {
  TestProgram program(corvina);
  program.Preset("HeadsLayout.NumberOfHeads=2");
  program.Preset("InkSupply.Recirculation.Installed=1");
  ASSERT_TRUE(program.Start());
  Open(program, inkSupply);
  program.RunFor(5000);
  program.TakePicture("ink_supply_pmu");
  EXPECT_TRUE(program.IsShown(ID_COLOR1[7]));
  // This id follows directly on that of the eighth column, so a ninth column would make it
  // visible.
  EXPECT_FALSE(program.IsShown(ID_CLEANING)) << "the id after that";
  EXPECT_FALSE(program.IsEnabled(ID_PMU_CALIBRATION)) << "with the precision sensor";
  EXPECT_TRUE(program.RunUntil([&] {
    // The page shows the pressure with a minus sign and the plant gives the vacuum as a positive
    // number, so a sum near 0 means that they agree.
    return std::abs(std::stod(program.Text(ID_PMU_NEG_PRESS_CURRENT)) + program.Value("vacuum")) < 10;
  }));
  EXPECT_FALSE(program.IsEnabled(ID_PMU_RESET_FAULT));
  ThePlotter->pmu.fault = 1;
  program.RunFor(600);
  program.Tap(ID_PMU_RESET_FAULT);
  EXPECT_FALSE(ThePlotter->pmu.fault);
  program.Tap(ID_PMU_PID_ENABLED);
  EXPECT_FALSE(ThePlotter->pmu.controller.enabled);

  program.Tap(ID_SPITTING_TAB);
  EXPECT_FALSE(program.IsShown(ID_PMU_STATUS));
  EXPECT_FALSE(program.IsEnabled(ID_ONIDLE_CLEAN_FREQ));
  program.Hold(ID_ONIDLE_CLEAN_ENABLE, 3700);
  EXPECT_TRUE(program.IsEnabled(ID_ONIDLE_CLEAN_FREQ));
  program.TakePicture("ink_supply_spitting");
  program.Tap(ID_RECIRCULATION_TAB);
  EXPECT_FALSE(program.IsShown(ID_SPIT_ONIDLE_ENABLE));
  EXPECT_TRUE(program.IsShown(ID_RECIRC_ENABLE));
  program.TakePicture("ink_supply_recirculation");
  program.Tap(ID_PMU_TAB);
  EXPECT_FALSE(program.IsShown(ID_RECIRC_ENABLE));
  EXPECT_TRUE(program.IsShown(ID_PMU_STATUS));
}

// Calibrates the pressure sensor on a board whose stored scale is off by a fifth: it holds 80
// where the true value is 100. The board and the plant are set up before the start, so the program
// finds them that way. A test calls Begin, answers the box, and calls ExpectRestored with the
// scale that should now apply, 0.8 meaning that the old calibration is still in use.
class PmuCalibration : public testing::Test {
 protected:
  void SetUp() override {
    board.set_hardware("01");
    board.set_calibration(1400, 80);  // the sensor reads 100 mbar there
    program.Do("set vacuum 850");
    program.Do("set pressure 5800");
    ASSERT_TRUE(program.Start());
    ASSERT_TRUE(program.RunUntil([] { return Plotter.inkSupply.valveA[0] != 0; }));
    Open(program, inkSupply);
  }

  // Holding the button leads to the box that asks for the pressure. By then the tanks must stand
  // at 69, with valve A closed so that nothing feeds ink during the measurement.
  void Begin() {
    program.Hold(ID_PMU_CALIBRATION);
    ASSERT_TRUE(program.AwaitBox("Enter current pressure"));
    EXPECT_NEAR(program.Value("meniscus.1"), 69, 1) << "the regulator gives a little less than 70";
    EXPECT_FALSE(Plotter.inkSupply.valveA[0]);
  }

  /// The sensor reads that part of the plant's pressure.
  void ExpectRestored(double scale) {
    const PmuWords& pmu = ThePlotter->pmu;
    ASSERT_TRUE(program.RunUntil([] { return Plotter.inkSupply.valveA[0] != 0; }));
    EXPECT_FALSE(pmu.calibrationHold);
    EXPECT_NEAR(program.Value("meniscus.1"), 39, 7) << "the target is 35, as the sensor reads it";
    EXPECT_NEAR(pmu.MeniscusMbar(), scale * program.Value("meniscus.1"), 0.7);
  }

  TestProgram program{vx4evo};
  sim::PressureBoard& board = program.plant.device<sim::PressureBoard>("0:9");
};

TEST_F(PmuCalibration, GivesThePlantsScaleAndStoresIt) {
  Begin();
  program.TakePicture("pmu_calibration");
  program.Type("69");
  ExpectRestored(1);
  EXPECT_NEAR(board.eeprom(0, 1), 1272, 3);
  EXPECT_EQ(board.eeprom(0, 3), 69U);

  // The board refuses one write, so the new values go to the parameters, which become the source.
  // The sign of -62 is dropped, and 62 typed for a real 69 gives the scale 0.9.
  board.refuse(0x2075, 1);
  Begin();
  program.Type("-62");
  program.AnswerBox("SDO write failure", "Continue");
  ExpectRestored(0.9);
  EXPECT_EQ(ThePlotter->pmu.calibrationSource, PmuCalibrationSource::parameters);
  EXPECT_EQ(Parm("InkSupply.PMU.Calib_InputMbarValue").GetInt(), 62);
}

TEST_F(PmuCalibration, EndsARecirculationAndStartsNoFeedLate) {
  Parm("InkSupply.Recirculation.OnIdleFreq").SetInt(1);
  Plotter.inkSupply.recirculationOnIdle = 1;
  // A frequency of 1 starts the recirculation within about a minute. The calibration then has to
  // end it, and valve A must still be closed after 12 seconds with the box open.
  ASSERT_TRUE(program.RunUntil([] { return RecirculationRunning != 0; }, 61'000));
  Begin();
  program.RunFor(12'000);
  EXPECT_FALSE(Plotter.inkSupply.valveA[0]);

  // Type returns only after the calibration. So another thread posts the feed key's command in the middle.
  std::jthread key([](const std::stop_token& stop) {
    while (Plotter.inkSupply.atmosphericValve[0] == 0 && !stop.stop_requested()) std::this_thread::yield();
    const TWFmandate::Scope scope{TWFmandate()};
    TWFapp::PostPanelUpdate(keyMediaForward, 1);
  });
  program.Type("69");
  // Assigning an empty thread asks the old one to stop and joins it, so it has finished before the
  // checks below.
  key = {};
  ExpectRestored(1);
  program.RunFor(1000);
  // The key came during the calibration, and its feed must not start afterwards either.
  EXPECT_FALSE(MediaIsFed());
}

TEST_F(PmuCalibration, KeepsTheOldOneWithoutTwoUsablePoints) {
  Begin();
  // Closing the box without a value leaves the old calibration in force, as do the two answers
  // that follow.
  program.Dismiss();
  ExpectRestored(0.8);

  Begin();
  program.Type("0");
  program.AnswerBox("must not be 0", "Ok");
  ExpectRestored(0.8);

  // With the tanks vented, both readings are those of the open air.
  Begin();
  CTRL_SetOutput(OutputCode::atmosphericValve, 1);
  // Gives the tanks time to reach the pressure of the open air. The two points then coincide and
  // yield no scale, so the 70 is turned down and the stored 1400 remains.
  program.RunFor(15'000);
  program.Type("70");
  program.AnswerBox("does not follow", "Ok");
  ExpectRestored(0.8);
  EXPECT_EQ(board.eeprom(0, 1), 1400U);
  EXPECT_EQ(ThePlotter->pmu.calibrationSource, PmuCalibrationSource::eeprom);
}

class InkSetPage : public testing::Test {
 protected:
  void SetUp() override {
    ASSERT_TRUE(program.Start());
    Open(program, "InkSet", levelAdministrator);
  }

  TestProgram program{vx4evo};

 private:
  // Needs the program's folder, hence its place after program. It stands in for drive D from
  // before the start.
  const plat::SettingOverride drive_{"drive.D", (program.folder.path() / "stick").string()};
};

TEST_F(InkSetPage, ChangesReachTheHeadsAndCountNoPowerCycle) {
  const int powerCycles = Counters.get().powerCycles;
  const auto sent = [](int column) { return TheSimulatedHeads().HeadAt(HeadPortAt(column, 0).value()); };
  program.Choose(ID_INKWAVEFORM1[1], "Simulated B.wf");
  ASSERT_TRUE(program.AwaitCommand());
  EXPECT_EQ(sent(1).waveform, FindWaveform("Simulated B.wf"));
  // The waveform belongs to one ink, so column 0 keeps its own. The pulses set next reach column 0
  // without an ink being named.
  EXPECT_EQ(sent(0).waveform, FindWaveform("Simulated A.wf"));
  program.Choose(ID_FIRE6_PULSES, "3");
  ASSERT_TRUE(program.AwaitCommand());
  EXPECT_EQ(sent(0).pulses, 3);

  const char* const colours[] = {"Black", "Yellow", "Cyan", "Magenta"};
  EXPECT_FALSE(program.IsShown(ID_ENABLE_DUAL_CMYK_MODE));
  for (int ink = 1; ink < inkChannelLimit; ++ink) {
    // The colours repeat after four inks, so ink 5 becomes Yellow like ink 1. The dual mode is
    // offered once both groups of four are complete.
    program.Choose(ID_INKCOLOR1[ink], colours[ink % 4]);
    ASSERT_TRUE(program.AwaitCommand());
  }
  EXPECT_TRUE(program.IsShown(ID_ENABLE_DUAL_CMYK_MODE));
  program.TakePicture("ink_set");

  Counters.with([](MachineCounters& counters) { counters.carriageScans = 77; });
  program.Tap(ID_SETTINGS);
  // Leaving the page must have saved the 77, and reading the counters again must not count as
  // another power cycle.
  ReloadCounters();
  EXPECT_EQ(Counters.get().carriageScans, 77);
  EXPECT_EQ(Counters.get().powerCycles, powerCycles);
}

TEST_F(InkSetPage, InstallsAWaveformWholeOrNotAtAll) {
  const std::string installed = "Inks/Simulated A.wf";
  const auto old = plat::read_file(installed);
  const std::string offered(60'000, 'w');
  const auto offer = [&](const std::string& name, const std::string& content) {
    program.folder.write("stick/Waveforms/" + name, content);
    program.RunFor(1000);
    // Leaves the question open, so that a test can pull the stick or fill the disk before it
    // answers.
    program.Choose(ID_INSTALL_WAVEFORM, name.c_str());
  };
  EXPECT_FALSE(program.IsShown(ID_INSTALL_WAVEFORM));

  offer("Simulated A.wf", "rubbish");
  program.Answer("Yes");
  program.AnswerBox("cannot be read", "Ok");

  offer("Simulated A.wf", offered);
  // The file was there when it was chosen but is gone at the Yes. The next offer creates the
  // folder again.
  std::filesystem::rename("stick", "pulled");
  program.Answer("Yes");
  program.AnswerBox("cannot be read", "Ok");

  offer("Simulated A.wf", offered);
  {
    // One byte too few for the 60,000 offered, so the copy fails at its very end. The installed
    // waveform must still have its old content.
    const FullDisk full(offered.size() - 1);
    program.Answer("Yes");
  }
  program.AnswerBox("cannot be copied", "Ok");
  EXPECT_EQ(plat::read_file(installed), old);

  offer("Simulated A.wf", offered);
  program.Answer("Yes");
  EXPECT_EQ(plat::read_file(installed), offered);
  offer("New.wf", offered);
  program.Answer("Yes");
  // A waveform with a new name has to join the list of the inks at once, without a restart.
  EXPECT_THAT(GetInks()->waveforms, Contains("New.wf"));
}

}  // namespace
