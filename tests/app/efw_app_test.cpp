/*
 * Runs the whole application against a simulated machine and checks its life from boot to exit
 * code. Each test makes a TestProgram for one model and set of switches, may lay out files,
 * presets or faults before the start, and then works the program through its panel, its commands
 * and the globals it keeps, such as MachineState, Counters and ThePlotter. What a test does
 * between the request to end and the exit code shows what the program waits for, calls off or
 * refuses. The last tests share variables with a peer and restore backups while other things go
 * on.
 */
#include "app/efw_app.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <thread>

#include "frameworklib/core/data_files.h"
#include "frameworklib/core/exchange/share.h"
#include "frameworklib/ui/panel/panel_api.h"
#include "frameworklib/ui/window/gui_thread.h"
#include "machine/commands/apply.h"
#include "machine/commands/commands.h"
#include "machine/commands/events.h"
#include "machine/commands/long_functions.h"
#include "machine/commands/modes.h"
#include "machine/commands/parking.h"
#include "machine/plotter.h"
#include "machine/units/cleaning/heads_cleaning.h"
#include "model/codes/error_flags.h"
#include "model/codes/machine_errors.h"
#include "model/machine_model.h"
#include "model/media_profile.h"
#include "model/words/head_state.h"
#include "model/words/job_state.h"
#include "model/words/shared_variables.h"
#include "pages/mechanics/speed_calibration.h"
#include "platform/text.h"
#include "support/eventually.h"
#include "support/test_program.h"

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::SizeIs;

namespace {

constexpr int vx4evo = 11;
// The Switches table pins what these two do: the first leaves neither drivers nor cycles, the
// second keeps both while the belt stands still. EndDeathTest tells them apart by comparing
// pointers, so pass these constants themselves and not literals that spell the same.
constexpr const char* withoutMachine = "-simulator -no_ctrl";
constexpr const char* withoutDevices = "-simulator -debug_auto";

// Reads the log at each call and keeps its order, so a test can compare the whole sequence of
// events written up to that moment.
std::vector<int> EventCodes() {
  std::vector<int> codes;
  const EventLog log = ReadEventLog();
  for (std::size_t i = 0; i < log.size(); ++i) codes.push_back(log[i].code);
  return codes;
}

TEST(Boot, BringsTheMachineUpAndLeavesItAtRest) {
  TestProgram program(vx4evo);
  program.Preset("Status.Dryer=1");
  ASSERT_TRUE(program.Start());
  // A start alone does not home the axes, so the machine still asks for initialization although
  // the heads are ready. Tests that need homed axes call StartAndHome instead.
  EXPECT_EQ(MachineState, MachineStateCode::initializationRequired);
  EXPECT_EQ(HeadsInitState, HeadsStateCode::ready);
  EXPECT_EQ(TheApp->machineName.get(), "VX4evo'17");
  EXPECT_EQ(TheApp->login.get().userLevel, levelAdministrator);
  EXPECT_THAT(program.Get("/xml/devices").body, HasSubstr("IOB204"));

  // One second more than a minute, so that one of the saves made every minute falls into the run
  // and takes the counter to at least 60.
  program.RunFor(61'000);
  ASSERT_TRUE(Eventually([] { return Counters.get().powerOnTime >= 60; })) << "saved every minute";
  EXPECT_EQ(program.End(), 0);
  EXPECT_EQ(Counters.get().powerCycles, 1);
  EXPECT_THAT(EventCodes(), ElementsAre(eventInitializing, eventMachineReady, eventPowerOff));
  EXPECT_EQ(HeadsInitState, HeadsStateCode::off);
  EXPECT_FALSE(ThePlotter->IsRunning());
}

TEST(Boot, FailsIntoTheErrorStateWithoutADrive) {
  TestProgram program(vx4evo);
  // The drive has to be gone before Start, which then returns false and leaves an error box open.
  // The end must not wait for anyone to answer that box.
  program.Do("unplug 0:11");
  EXPECT_FALSE(program.Start());
  EXPECT_EQ(MachineState, MachineStateCode::error);
  ASSERT_TRUE(program.Box());
  EXPECT_EQ(program.End(), 0) << "with the box open";
}

class DamagedFile : public testing::TestWithParam<std::string> {};
// The contents are of different sizes, so each picture gets a name of its own: 3000 for the zero
// bytes, and 52 for the UTF-16 line, which is a mark of 2 bytes and 25 characters of 2 bytes.
INSTANTIATE_TEST_SUITE_P(, DamagedFile,
                         testing::Values("", std::string(3000, '\0'),
                                         "\xFF\xFE" + plat::utf16le("Motion.Belt.JogSpeed=20\r\n")));

TEST_P(DamagedFile, IsToldOfAtTheStartAndLeftAlone) {
  TestProgram program(vx4evo);
  program.folder.write("Motion.par", GetParam());
  // Launch does not wait for the start to finish, so the box can be caught while the program comes
  // up. AwaitStart succeeds with the box still open: the damaged file holds nothing up.
  program.Launch();
  ASSERT_TRUE(program.AwaitBox("Motion.par"));
  program.TakePicture("damaged_file_" + std::to_string(GetParam().size()));
  ASSERT_TRUE(program.AwaitStart());
  program.Answer("Continue");
  // A changed parameter gives the program a reason to save within the next 12 seconds. The file
  // must still equal the damaged content byte for byte, and the operator is told that saving
  // failed.
  Parm("Motion.Belt.JogSpeed").SetInt(30);
  program.RunFor(12'000);
  EXPECT_TRUE(program.folder.read("Motion.par") == GetParam());
  program.AnswerBox("Cannot save", "Continue");
}

TEST(Boot, DoesNotHoldTheEndUpWhileItLooksForAGateway) {
  TestProgram program(vx4evo);
  program.Do("unplug gateway1");
  program.Launch();
  // Ends the program in the middle of the search: first the motion has to be busy, then two more
  // seconds pass. Asked any earlier, the end might come before the search has begun.
  ASSERT_TRUE(program.RunUntil([] { return ThePlotter->MotionBusy.load(); }));
  program.RunFor(2000);
  const std::int64_t asked = plat::ticks_ms();
  EXPECT_EQ(program.End(), 0);
  EXPECT_LT(plat::ticks_ms() - asked, 41'000) << "one search takes that long";
  EXPECT_THAT(program.Logged("SetError"), IsEmpty());
}

// EXPECT_EXIT runs the lambda in a child process and passes only if that process exits by itself
// with code 4. If End returned, the lambda would run to its end and the test would fail.
TEST(EndDeathTest, IsForcedUponAPanelThatHangs) {
  const auto hang = [](const char* switches) {
    TestProgram program(vx4evo, switches);
    program.Launch();
    // What caps the heads hangs as well where there is no cycle.
    const bool hasCycle = switches != withoutMachine;
    // With a cycle this waits until it runs; without a machine the condition is that none runs.
    // The result is dropped because the hang below is what counts.
    std::ignore = program.RunUntil([=] { return ThePlotter->IsRunning() == hasCycle; });
    // Without a cycle, a cleaning that never finishes stands in for the second thing that the end
    // waits for.
    ThePlotter->ink.cleaningRunning = !hasCycle;
    // Runs on the panel's thread, which takes the lock of the heads' way and then waits for an
    // event that nobody sets. So the panel never answers and never gives the lock back.
    UI_Post([] {
      CTRL_WayOfHeads().lock();  // as an arrow that takes them out
      plat::Event never;
      while (true) static_cast<void>(UI_Wait(never, plat::forever));
    });
    program.End();
  };
  for (const char* const switches : {withoutMachine, withoutDevices})
    EXPECT_EXIT(hang(switches), testing::ExitedWithCode(4), "");
}

TEST(OrderlyEnd, WaitsForACleaningThatHasBegunByItself) {
  TestProgram program(vx4evo, withoutDevices);
  ASSERT_TRUE(program.Start());
  // Set before the thread starts, so End cannot find the cleaning already over. The thread clears
  // it after 50 seconds, and End has to last at least as long.
  ThePlotter->ink.cleaningRunning = 1;
  std::thread cleaning([] {
    plat::sleep_ms(50'000);
    ThePlotter->ink.cleaningRunning = 0;
  });
  const std::int64_t asked = plat::ticks_ms();
  EXPECT_EQ(program.End(), 0);
  EXPECT_GE(plat::ticks_ms() - asked, 50'000);
  cleaning.join();
}

TEST(OrderlyEnd, CallsOffALongFunctionThatThePanelWaitsFor) {
  TestProgram program(vx4evo, withoutMachine);
  ASSERT_TRUE(program.Start());
  // The posted function keeps the panel inside a LongSequence until that is called off. The 500 ms
  // let it get into the loop, so End has to call it off or would wait for the panel in vain.
  UI_Post([] {
    const LongSequence sequence;
    while (!LongSequence::IsCalledOff()) UI_Sleep(100);
  });
  program.RunFor(500);
  EXPECT_EQ(program.End(), 0);
}

/// With an error's box open, or without one.
class EndWithOpenHeads : public testing::TestWithParam<bool> {};
INSTANTIATE_TEST_SUITE_P(, EndWithOpenHeads, testing::Bool());

TEST_P(EndWithOpenHeads, CapsThemUnlessAnErrorIsShown) {
  const bool hasError = GetParam();
  TestProgram program(vx4evo);
  ASSERT_TRUE(program.StartAndHome());
  // The heads must be out of the capping first, or "capped" would be true without any work by the
  // end. With an error shown the end leaves them where they are.
  ASSERT_TRUE(CTRL_SetCapping(cappingOpen));
  if (hasError) {
    TheApp->RaiseErrorText(errorCappingMotion, "");
    ASSERT_TRUE(program.AwaitBox("Capping motion error"));
  }
  EXPECT_EQ(program.End(), 0);
  EXPECT_EQ(program.IsOn("capped"), !hasError);
}

TEST(OrderlyEnd, LetsNoCleaningBeginByItself) {
  TestProgram program(vx4evo);
  ASSERT_TRUE(program.StartAndHome());
  Parm("Color%dManualCleaning", 0).SetInt(1);
  // Asks for the end without waiting for it, so the cleaning is tried while the program is already
  // closing. It has to be refused, although manual cleaning is set for color 0, and the heads
  // still get capped.
  ThePanel->EndModal(TWFpanelApi::closed);
  EXPECT_FALSE(WIPING_CleanHeads(cleaningSoft));
  EXPECT_EQ(program.AwaitEnd(), 0);
  EXPECT_TRUE(program.IsOn("capped"));
}

/// What takes the heads out of the capping, and brings them back when the program is asked to end.
struct Outing {
  const char* name;
  int model;
  void (*begin)(TestProgram&);
};
// GoogleTest finds this by the argument's type. PrintToStringParamName makes the test's name out
// of it, so an outing's name must be unique and hold only letters, digits and underscores.
void PrintTo(const Outing& outing, std::ostream* out) {
  *out << outing.name;
}
class SlowCarriage : public testing::TestWithParam<Outing> {};
const Outing outings[] = {
    {"Job", 3, [](TestProgram& program) { program.Give(ID_FULLDENSITY); }},
    {"House", 3,
     [](TestProgram& program) {
       // Holds the carriage out until it is past 1800 and then sends it home, so here the end is
       // asked for during a homing and not on the way out.
       program.Press(ID_LEFT);
       EXPECT_TRUE(program.RunUntil([&] { return program.Value("x") > 1800; }));
       program.Release();
       program.Tap(ID_HOME);
     }},
    {"Calibration", 3, [](TestProgram&) { UI_Post(UI_PAGE_SpeedCalibration::Calibrate); }},
    {"EncoderCheck", 12, [](TestProgram&) { CTRL_ToggleDualXCheck(); }},
};
INSTANTIATE_TEST_SUITE_P(OrderlyEnd, SlowCarriage, testing::ValuesIn(outings),
                         testing::PrintToStringParamName());

TEST_P(SlowCarriage, IsWaitedForUntilTheHeadsAreCapped) {
  TestProgram program(GetParam().model);
  // Both presets slow the carriage, so that it is still under way when the end is asked for. They
  // have to be made before the start.
  program.Preset("Settings.Carriage.SpeedLimit=10");
  program.Preset("Motion.Carriage.JogSpeed=4");
  ASSERT_TRUE(program.StartAndHome());
  const double capping = program.Value("x");
  GetParam().begin(program);
  // The distance is taken from where the homed carriage stood, in either direction, so one check
  // serves models and outings that leave the capping on different sides.
  ASSERT_TRUE(program.RunUntil([&] { return std::abs(program.Value("x") - capping) > 300; }));
  EXPECT_EQ(program.End(), 0);
  EXPECT_TRUE(program.IsOn("capped"));
}

// What a set of switches has to lead to. "hasDrivers" is checked by the Y axis, "cycles" by the
// plotter's count of cycles, and "movesMachine" by the simulated belt after a feed command.
struct SwitchCase {
  const char* name;
  int model;
  const char* switches;
  bool hasDrivers, cycles, movesMachine;
  HeadsStateCode heads = HeadsStateCode::ready;
};
void PrintTo(const SwitchCase& one, std::ostream* out) {
  *out << one.name;
}
class Switches : public testing::TestWithParam<SwitchCase> {};

TEST_P(Switches, DecideWhatRuns) {
  const SwitchCase& wanted = GetParam();
  TestProgram program(wanted.model, wanted.switches);
  ASSERT_TRUE(program.Start());
  EXPECT_EQ(static_cast<int>(ModelIndex.load()), wanted.model);
  EXPECT_EQ(HeadsInitState, wanted.heads);
  EXPECT_EQ(ThePlotter->YAxis.IsSet(), wanted.hasDrivers);
  EXPECT_EQ(ThePlotter->statistics.cycles > 0, wanted.cycles);
  CTRL_Execute(CMD_MEDIA_FEED, feedingForward);
  // A belt that must stand still costs the whole time limit, so that is only 1 second there. Where
  // it has to move, it gets 20.
  const auto beltMoves =
      program.RunUntil([&] { return program.Value("belt") > 0; }, wanted.movesMachine ? 20'000 : 1000);
  EXPECT_EQ(static_cast<bool>(beltMoves), wanted.movesMachine) << beltMoves.message();
  program.AllowDamage();  // the rolls stand
  program.End();
}

// The rows keep the three answers apart: "no_auto" has drivers but no cycles, "no_motion" has
// cycles but no drivers, and "debug_auto" has both and still moves nothing.
INSTANTIATE_TEST_SUITE_P(
    , Switches,
    testing::Values(SwitchCase{"none", 8, "", true, true, true, HeadsStateCode::failed},
                    SwitchCase{"no_heads", 8, "-no_heads", true, true, true, HeadsStateCode::simulation},
                    SwitchCase{"no_ctrl", 11, "-simulator -no_ctrl", false, false, false},
                    SwitchCase{"debug_auto", 11, "-simulator -debug_auto", true, true, false},
                    SwitchCase{"no_auto", 11, "-simulator -no_auto", true, false, false},
                    SwitchCase{"no_motion", 0, "-simulator -no_motion", false, true, false},
                    SwitchCase{"no_inksupply", 7, "-simulator -no_inksupply", true, true, true}));

struct EndCase {
  TWFpanelApi::RunResult result;
  int exitCode;
};
void PrintTo(const EndCase& one, std::ostream* out) {
  *out << one.result;
}
class End : public testing::TestWithParam<EndCase> {};

TEST_P(End, GivesTheExitCodeAndSavesUnlessDataWereRestored) {
  TestProgram program(vx4evo, withoutMachine);
  ASSERT_TRUE(program.Start());
  // The file is read before the end is asked for, so the comparison shows whether the end wrote
  // it. After a restore it must stay as it was, since saving the counters in memory would
  // overwrite the restored ones.
  const std::string before = program.folder.read("counters2.dat");
  ThePanel->EndModal(GetParam().result);
  EXPECT_EQ(program.AwaitEnd(), GetParam().exitCode);
  EXPECT_EQ(program.folder.read("counters2.dat") == before, GetParam().result == TWFpanelApi::dataRestored);
  EXPECT_THAT(program.Logged("startup..."), SizeIs(1)) << "no result restarts the machine";
}

INSTANTIATE_TEST_SUITE_P(, End,
                         testing::Values(EndCase{TWFpanelApi::sessionEnded, 2},
                                         EndCase{TWFpanelApi::modelChosen, -1},
                                         EndCase{TWFpanelApi::installWanted, 1},
                                         EndCase{TWFpanelApi::dataRestored, 3}));

TEST(ErrorHook, StopsTheMachineUntilTheLastBoxIsClosed) {
  TestProgram program(vx4evo, withoutMachine);
  ASSERT_TRUE(program.Start());
  // The argument given with the error takes the place of "$m": "K:" and 3 give "K: No ink #700,3"
  // in the box. The log keeps the angle brackets that the box drops.
  ERR_Register(700, "$m <No ink>", errorContinueButton);
  ERR_Register(701, "Look", errorContinueButton | errorFiltered);
  JobState = JobStateCode::starting;

  CTRL_EnterRemoteMode();
  TheApp->RaiseErrorText(errorNameTaken, "");
  ASSERT_TRUE(program.AwaitBox("Username already taken"));
  // A taken name leaves remote mode alone. The filtered error 701 ends it, yet sets neither the
  // error event nor the flag of an open error box.
  EXPECT_TRUE(CTRL_IsRemoteMode());
  TheApp->RaiseErrorText(701, "");
  ASSERT_TRUE(program.AwaitBox("Look"));
  EXPECT_FALSE(CTRL_IsRemoteMode() || ErrorEvent().is_set() || ErrorBoxOpen);
  EXPECT_THAT(program.Logged("EnterLocalMode due to filtered error #701"), SizeIs(1));

  TheApp->RaiseErrorArg(700, 3, "K:");
  ASSERT_TRUE(program.AwaitBox("K: No ink #700,3"));
  TheApp->RaiseErrorArg(700, 4, "C:");
  // Four boxes are open now. Closing the one for "C:" is not enough, because the one for "K:" is
  // an unfiltered error too; once that is closed the event clears, although the two lesser boxes
  // remain.
  program.AnswerBox("C: No ink", "Continue");
  EXPECT_TRUE(ErrorEvent().is_set() && ErrorBoxOpen);
  program.Answer("Continue");
  EXPECT_FALSE(ErrorEvent().is_set() || ErrorBoxOpen);
  program.Answer("Continue");
  program.Answer("Continue");

  EXPECT_THAT(program.Logged("SetError"), ElementsAre("SetError: #700,3 = K: <No ink>", HasSubstr("#700,4")));
  // The job keeps its first real error: neither 701, which came before, nor 700,4, which came
  // after, is in its place. The event log likewise holds just the two errors 700.
  EXPECT_THAT(CurrentJob.firstError.get(), ElementsAre(700, 3, 0));
  EXPECT_THAT(EventCodes(), ElementsAre(eventInitializing, eventMachineReady, eventError, eventError));
  JobState = JobStateCode::idle;
}

TEST(ErrorHook, CarriesOutWhatTheOperatorChooses) {
  TestProgram program(vx4evo, withoutMachine);
  ASSERT_TRUE(program.Start());
  // Registers 700 anew each time, so the same error shows the buttons that the flags ask for.
  const auto choose = [&](unsigned flags, std::string_view button) {
    ERR_Register(700, "Trouble", flags);
    TheApp->RaiseErrorText(700, "");
    program.AnswerBox("Trouble", button);
  };

  // The first start is already in the log, so each of the four choices has to add exactly one
  // line.
  std::size_t starts = 1;
  for (const auto& [flag, button] : {std::pair(errorRestartButton, "Restart"),
                                     {errorResetButton, "Reset"},
                                     {errorReinitButton, "Reinit"},
                                     {errorRecoveryButton, "Recovery"}}) {
    choose(flag | errorContinueButton, button);
    ASSERT_TRUE(program.AwaitStart());
    EXPECT_THAT(program.Logged("startup..."), SizeIs(++starts)) << button;
    EXPECT_EQ(TheBus.recovery, flag == errorRecoveryButton);
  }
  choose(errorMaintenanceButton, "Maintenance");
  EXPECT_EQ(MachineState, MachineStateCode::maintenance);
  Parm("FeedingCompensation").SetDouble(0.5, true);
  choose(errorPowerOffButton, "Power off");
  EXPECT_EQ(PowerOffRequest, 1);
  program.RunFor(600);
  EXPECT_EQ(EventCodes().back(), eventPowerOff) << "before the power goes";
  // Loads the profile again, so that 0.5 comes from what was saved and not from the value set
  // above.
  MEDIA_LoadProfile(defaultMediaName);
  EXPECT_EQ(CurrentMedia.feedingCompensation, 0.5) << "saved by then as well";

  choose(errorRestartProgramButton, "Restart");
  EXPECT_EQ(program.AwaitEnd(), 3);
  // The end that follows the power-off request must not log a second power-off.
  EXPECT_EQ(std::ranges::count(EventCodes(), eventPowerOff), 1);
}

TEST(Exchange, OtherProgramsFollowSettingsAndTheFeedButChangeNothing) {
  TestProgram program(vx4evo, withoutMachine);
  ASSERT_TRUE(program.Start());
  for (const char* name : {"MediaFeeding", "MediaFeedingSpeed", "AverageProductionSpeed", "PrintingON",
                           "MediaIsMoving", "MediaFeedForward"}) {
    ASSERT_TRUE(TWFshvar::Find(name)) << name;
    EXPECT_FALSE(TWFshvar::Find(name)->writable) << name;
  }

  TWFparm limit("", 10, 50, 100, TWFunbound<int>, 0, "%.0lf");
  TWFvar<int> feeding;
  // Declared after the two values it writes to, so it is destroyed before them.
  TWFshare peer;
  peer.SubscribeParm("Settings.Carriage.SpeedLimit", limit, false);
  peer.SubscribeVariable("MediaFeeding", feeding, false);
  peer.StartClient("Peer", 1, true, 0);
  // Waits for the first value, which shows that the subscription works, before anything is
  // changed.
  EXPECT_TRUE(Eventually([&] { return limit.GetInt() == 100; }));
  Parm("Settings.Carriage.SpeedLimit").SetInt(64);
  MediaFeeding.Set(feedingReverse);
  EXPECT_TRUE(Eventually([&] { return limit.GetInt() == 64 && feeding.Value() == feedingReverse; }));
  peer.Close();
}

TEST(Backup, RestoresWhatItBackedUpButNotIntoAJob) {
  TestProgram program(2, "-no_ctrl");
  program.folder.write("Languages.csv", "English,Italian\nEnglish,Italiano\n");
  program.Preset("Settings.LanguageString=<Italian>");
  ASSERT_TRUE(program.Start());
  auto& app = static_cast<EfwApp&>(*TheApp);
  app.backupName.set("17");
  std::string name, extensions, message;
  app.GetBackupName(name, extensions);
  EXPECT_EQ(name, "VXK2-17");
  EXPECT_EQ(extensions, ".vxbk,.vxx");

  // A backup takes the counters from their file, as the damaged one below shows, so a count has to
  // be saved before it can get into a backup.
  const auto countScans = [](int scans) {
    Counters.with([=](MachineCounters& counters) { counters.carriageScans = scans; });
    EXPECT_TRUE(SaveCounters());
  };
  countScans(5);
  EXPECT_EQ(app.AddAccount(TWFapp::users, "Anna", "a", "a", levelUser), 0);
  // The argument decides whether the accounts go in: restoring the first file leaves Anna out,
  // restoring the second brings her back.
  EXPECT_TRUE(BACKUP_WriteFile("own.vxbk", app.BackupParameters(false).bytes));
  EXPECT_TRUE(BACKUP_WriteFile("full.vxbk", app.BackupParameters(true).bytes));
  countScans(9);
  EXPECT_TRUE(Parm("Settings.LanguageString").SetFromText("<English>"));
  app.SetLanguage(0);
  const std::string usersWithAnna = program.folder.read(usersFile);
  EXPECT_TRUE(app.RemoveAccount("Anna"));
  // The file names Anna again while the running program does not, so restoring a backup without
  // accounts must not bring her in from there.
  program.folder.write(usersFile, usersWithAnna);  // as if the change could not be written

  JobState = JobStateCode::heating;
  EXPECT_FALSE(app.RestoreBackup("own.vxbk", TWFbackupSelection(1024, true), message));
  EXPECT_EQ(message, "Printer is not idle!");
  EXPECT_EQ(Counters.get().carriageScans, 9);
  JobState = JobStateCode::idle;

  // With no selection given, everything in the backup is restored: the language goes back from 0
  // to 1 and the scans from 9 to 5.
  EXPECT_TRUE(app.RestoreBackup("own.vxbk", {}, message)) << message;
  EXPECT_EQ(app.Language(), 1);
  EXPECT_EQ(Counters.get().carriageScans, 5);
  EXPECT_FALSE(app.AccountExists("Anna"));
  EXPECT_TRUE(app.RestoreBackup("full.vxbk", {}, message)) << message;
  EXPECT_TRUE(app.AccountExists("Anna"));

  const std::string sound = program.folder.read("counters2.dat");
  // Only the backup gets the damaged copy, as the sound file is put back at once. Restoring then
  // has to leave that entry out, say so and keep the count of 5.
  program.folder.write("counters2.dat", "damaged");
  EXPECT_TRUE(BACKUP_WriteFile("damaged.vxbk", app.BackupParameters(false).bytes));
  program.folder.write("counters2.dat", sound);
  EXPECT_FALSE(app.RestoreBackup("damaged.vxbk", {}, message));
  EXPECT_EQ(message, "Left out: counters2.dat");
  EXPECT_EQ(Counters.get().carriageScans, 5);

  EXPECT_TRUE(app.MayBeRestored("debug.dat") && app.MayBeRestored("events.dat"));
  std::string older = app.BackupParameters(false).bytes;
  // Renames the entry without moving the bytes behind it: "debug.dat" has 9 characters and 4 zeros
  // fill it up to the 13 of "counters2.dat". The explicit length is needed to copy those zeros.
  older.replace(older.find("counters2.dat"), 13, "debug.dat\0\0\0\0", 13);
  program.folder.write("older.vxbk", older);
  EXPECT_TRUE(app.RestoreBackup("older.vxbk", {}, message)) << message;
  const std::string restored = program.folder.read("debug.dat").substr(0, 384);
  // Saving writes the flags from memory. That the file keeps its beginning shows that the restore
  // loaded the flags as well as writing them.
  ThePlotter->SaveDebugFlags();
  EXPECT_EQ(program.folder.read("debug.dat").substr(0, restored.size()), restored);
  EXPECT_FALSE(app.RestoreBackup("none.vxbk", {}, message));
  EXPECT_EQ(message, "<Backup file not found>");
}

TEST(Backup, ARestoreKeepsWhatAnotherBrowserSetsMeanwhile) {
  TestProgram program(2, "-no_ctrl");
  ASSERT_TRUE(program.Start());
  std::string message;
  Parm("Settings.EndOfPrintFeeding").SetInt(7);
  ASSERT_TRUE(BACKUP_WriteFile("own.vxbk", TheApp->BackupParameters(false).bytes));
  const auto backup = TheApp->ReadBackupFile("own.vxbk", message);
  ASSERT_TRUE(backup) << message;
  TWFbackupSelection settings;
  // One flag for each entry, in the order of the backup; only the settings are chosen, so nothing
  // else may be put back.
  for (const TWFbackupEntry& entry : backup->entries) settings.push_back(entry.path == "Settings.par");

  std::atomic<bool> isRestored = false;
  std::thread browser([&] {
    TWFparm& width = Parm("Status.PrintWidth");
    // Goes 10, 20 and so on to 1000 and then back to 10, since 1000 % 1000 + 10 is 10. A restore
    // that touched this parameter would show as a difference one millisecond later.
    for (int mm = 10; !isRestored; mm = mm % 1000 + 10) {
      width.SetInt(mm);
      std::this_thread::sleep_for(1ms);
      EXPECT_EQ(width.GetInt(), mm);
    }
  });
  // Only EXPECT is used while the thread runs: a failing ASSERT would return before the join, and
  // destroying a joinable thread ends the process.
  for (int round = 0; round < 5; ++round) {
    Parm("Settings.EndOfPrintFeeding").SetInt(8);
    EXPECT_TRUE(TheApp->RestoreBackup("own.vxbk", settings, message)) << message;
    EXPECT_EQ(Parm("Settings.EndOfPrintFeeding").GetInt(), 7);
  }
  isRestored = true;
  browser.join();
}

}  // namespace
