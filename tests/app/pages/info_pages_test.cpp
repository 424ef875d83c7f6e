// The information pages and the system settings, in the whole program.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <filesystem>

#include "frameworklib/core/app.h"
#include "machine/commands/commands.h"
#include "model/machine_info.h"
#include "model/parameters.h"
#include "model/records/climate_log.h"
#include "model/records/counters.h"
#include "model/records/head_history.h"
#include "model/records/printed_jobs.h"
#include "model/words/ink_channels.h"
#include "model/words/job_state.h"
#include "model/words/shared_variables.h"
#include "support/host/full_disk.h"
#include "support/test_program.h"

using testing::EndsWith;
using testing::HasSubstr;

namespace {

// Drives the information pages in the running program and checks the files, counters and lists
// behind them. The fixture starts the program, logs in and opens the firmware page, while a folder
// named stick plays the removable drive. That folder does not exist until a test puts a file in
// it, and renaming it acts as pulling the stick out. A restore or a software update that succeeds
// ends the program, so those tests wait for the end and then look at the files.
class InfoPages : public testing::Test {
 protected:
  void SetUp() override {
    ASSERT_TRUE(program.Start());
    program.LogIn(levelTWAdministrator);
    program.ShowPage("Info_Firmware");
  }
  void PutOnStick(const std::string& name, const std::string& content) {
    program.folder.write("stick/" + name, content);
    // The page needs a moment to notice the drive before its buttons can be used.
    program.RunFor(1000);
  }
  void Choose(int button, const char* name) {
    program.Choose(button, name);
    // Confirms the question that follows the choice. A test that must change something while the
    // question is open calls program.Choose itself.
    program.Answer("Yes");
  }

  TestProgram program{11};

 private:
  // Declared after program because it needs that folder. It is in place before SetUp starts the
  // program.
  const plat::SettingOverride drive_{"drive.E", (program.folder.path() / "stick").string()};
};

TEST_F(InfoPages, IdentityAndCountersAreEditedAndSaved) {
  program.Tap(ID_SERIAL_NUMBER);
  // Of these 24 characters the first 15 are kept, which gives "M123-far-too-lo" below.
  program.Type("M123-far-too-long-for-it");
  program.Tap(ID_INST_DATE);
  program.Type("101226");
  Counters.with([](auto& counters) { counters.printedLength = counters.printedArea = 12.5; });
  program.Tap(ID_PRINTED_METERS);
  program.Answer("No");
  EXPECT_EQ(Counters.get().printedArea, 12.5);
  program.Tap(ID_PRINTED_METERS);
  program.Answer("Yes");

  // Loading the counters anew makes sure that the page shows what was saved, not what was still in
  // memory.
  ReloadCounters();
  program.ShowPage("Info_Firmware");
  EXPECT_EQ(program.Text(ID_SERIAL_NUMBER), "Manufacturing ID: M123-far-too-lo");
  EXPECT_THAT(program.Text(ID_INST_DATE), HasSubstr("10/12/2026"));
  EXPECT_EQ(program.Text(ID_PRINTED_METERS), "Printed meters: 0.00 (0.00 sqm)");
}

TEST_F(InfoPages, ABackupGoesToTheStickAndComesBack) {
  EXPECT_FALSE(program.IsShown(ID_PARAMETERS_BACKUP));
  // The identity becomes part of the backup's file name, so each character that would form a path
  // turns into an underscore: "../M1" gives "___M1".
  MachineIdentity.with([](MachineInfo& info) { info.manufacturingId = "../M1"; });
  Parm("Settings.PrinterName").SetText("Before");
  TWFparm::SaveAll(true);
  PutOnStick("rubbish.vxx", "no backup");
  Choose(ID_PARAMETERS_RESTORE, "rubbish.vxx");
  program.AnswerBox("Restore failed!", "Ok");

  {
    // Room for 100 bytes cuts the backup short. The limit ends with this block, and the count
    // after it finds just rubbish.vxx on the stick.
    const FullDisk full(100);
    program.Tap(ID_PARAMETERS_BACKUP);
    program.AnswerBox("Backup failed!", "Ok");
  }
  EXPECT_EQ(std::distance(std::filesystem::directory_iterator("stick"), {}), 1) << "a cut backup is left";

  const std::string inks = program.folder.read("InkSet.par");
  // A parameter file that cannot be saved does not prevent the backup, but the box must name it.
  // The good content is put back before the next attempt.
  program.folder.write("InkSet.par", "damaged");
  program.Tap(ID_PARAMETERS_BACKUP);
  program.AnswerBox("Backup done, but not of the latest values!|Cannot save file|InkSet.par", "Ok");
  program.folder.write("InkSet.par", inks);
  program.Tap(ID_PARAMETERS_BACKUP);
  program.AnswerBox("Backup done.", "Ok");
  std::string name;
  for (const auto& file : std::filesystem::directory_iterator(program.folder.path() / "stick")) {
    if (file.path().extension() == ".vxbk") name = file.path().filename();
  }
  EXPECT_THAT(name, testing::MatchesRegex("___M1 [0-9]{6} [0-9]{2}_[0-9]{2}.vxbk"));
  program.TakePicture("info_firmware");

  std::filesystem::rename("stick", "pulled");
  program.RunFor(1000);
  EXPECT_FALSE(program.IsShown(ID_PARAMETERS_BACKUP));
  std::filesystem::rename("pulled", "stick");
  program.RunFor(1000);

  // Saved to the file, so that reading "Before" at the end can only come from the restored backup.
  Parm("Settings.PrinterName").SetText("After");
  TWFparm::SaveAll(true);
  Choose(ID_PARAMETERS_RESTORE, name.c_str());
  program.AwaitEnd();
  EXPECT_EQ(TWFparm::ReadFromFile("Settings.PrinterName"), "Before");
}

TEST_F(InfoPages, AnInstallerEndsTheRunOnlyWhenItWasCopied) {
  PutOnStick("TW-CalorX-3.exe", "installer");
  const auto package = plat::host_path("C:/Updates/fw_update.pkg");
  // A directory with the package's name makes the copy fail. The program must then keep running,
  // and the belt, fed on purpose beforehand, must have stopped.
  std::filesystem::create_directories(package);  // in the file's way
  ASSERT_TRUE(CTRL_Execute(CMD_MEDIA_FEED | commandWait, feedingForward));
  Choose(ID_SOFTWAREUPDATE, "TW-CalorX-3.exe");
  program.AnswerBox("cannot be copied", "Ok");
  EXPECT_FALSE(MediaIsFed()) << "nobody could stop the belt while a file is copied";

  std::filesystem::remove(package);
  Choose(ID_SOFTWAREUPDATE, "TW-CalorX-3.exe");
  program.AwaitEnd();
  EXPECT_EQ(plat::read_file("C:/Updates/fw_update.pkg"), "installer");
}

TEST_F(InfoPages, NothingIsInstalledOrRestoredIntoAJob) {
  PutOnStick("Navigo-2.1.exe", "installer");
  JobState = JobStateCode::heating;
  program.Tap(ID_SOFTWAREUPDATE);
  program.AnswerBox("Printer is not idle!", "Ok");
  JobState = JobStateCode::idle;
  // The question stays open while the job begins, so the state has to be checked a second time
  // after the Yes.
  program.Choose(ID_SOFTWAREUPDATE, "Navigo-2.1.exe");
  JobState = JobStateCode::heating;
  program.Answer("Yes");
  program.AnswerBox("Printer is not idle!", "Ok");
  JobState = JobStateCode::idle;
}

TEST_F(InfoPages, TheListsShowTheNewestJobFirstAndEachHeadOnce) {
  for (int i = 1; i <= 30; ++i) {
    PrintJobRecord job;
    job.name = "Job " + std::to_string(i);
    job.printedLength = 1250 * i;
    OpenJobRecord(job);
    CloseJobRecord(PrintJobRecord::Status::completed);
  }
  program.ShowPage("Info_PrintedJobs");
  program.TakePicture("info_jobs");
  EXPECT_THAT(program.Text(ID_LIST1[0]), EndsWith("|37.5  |  Job 30"));
  // The newest job is at index 0, so index 23 holds job 30 - 23 = 7. Job 30 has a length of 1250 *
  // 30 = 37500, shown as 37.5.
  EXPECT_THAT(program.Text(ID_LIST1[23]), EndsWith("Job 7"));

  Parm("HeadsLayout.NumberOfColors").SetInt(2);
  Parm("HeadsLayout.HeadsPerColor").SetInt(1);
  Parm("InkSet.Color%d.InkWaveform", 0).SetText("Ink A");
  InkChannelColour[0] = 24;
  EnterHeads(std::vector<FoundHead>{{0, 0, 123456}, {1, 0, 0}});
  program.ShowPage("Info_Installed_Heads");
  // Another serial number at the same place moves head 123456 from the installed heads to the
  // later rows. Numbers are padded to eight digits and split, so 777 reads 0000-0777, and 0 reads
  // "Not found".
  EnterHeads(std::vector<FoundHead>{{0, 0, 777}, {1, 0, 0}});
  program.ShowPage("Info_Installed_Heads");
  program.TakePicture("info_heads");
  EXPECT_THAT(program.Text(ID_LIST1[2]), HasSubstr("1.1|0000-0777|"));
  EXPECT_EQ(program.Text(ID_LIST1[3]), " 2.1|Not found");
  EXPECT_THAT(program.Text(ID_LIST1[14]), testing::AllOf(HasSubstr("9|0012-3456|"), EndsWith(" - Flavine")));
}

TEST_F(InfoPages, TheClimateOpensAtTheLastDayAndScrollsBack) {
  const std::int64_t first = plat::seconds_of({2023, 8, 1}, plat::Zone::local);
  const std::int64_t last = plat::seconds_of({2023, 11, 14}, plat::Zone::local);
  // 96 steps of 900 seconds fill one day. On the last day steps 20 to 23 are left out, a gap from
  // five to six o'clock, while the first reading climbs from 12 to 43 and the second falls from 80
  // to 17.
  for (int quarter = 0; quarter < 96; ++quarter) {
    AppendEnvLog(first + 900 * quarter, 20, 50);
    if (quarter / 4 != 5) AppendEnvLog(last + 900 * quarter, 12 + quarter / 3, 80 - quarter * 2 / 3);
  }
  program.ShowPage("Info_EnvHistory");
  program.TakePicture("info_climate");
  EXPECT_THAT(program.Text(ID_TEXT1), HasSubstr("14/11/23"));
  // A tap before the thumb goes back one week, from the 14th to the 7th. The records from August
  // give the page older days to scroll to.
  program.Tap(ID_SCROLL);  // before its thumb
  EXPECT_THAT(program.Text(ID_TEXT1), HasSubstr("07/11/23"));
}

}  // namespace
