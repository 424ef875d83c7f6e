/*
 * Saves and loads the machine's records in a test folder and compares the bytes on disk with
 * expected ones laid out by offset. The tests write files or call the model, load again and read
 * the lists back; the clock is moved by hand, so times are exact sums from start. The later tests
 * put the same round trip under strain: foreign content, a full disk, a write-protected disk, a
 * killed process and several threads. These share SaveEverything, so their counts of jobs, errors
 * and records depend on what it writes.
 */
#include "model/machine_data.h"

#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <filesystem>
#include <map>
#include <thread>

#include "frameworklib/core/write_filter.h"
#include "model/data_fixture.h"
#include "model/inks.h"
#include "model/machine_info.h"
#include "model/records/climate_log.h"
#include "model/records/counters.h"
#include "model/records/events.h"
#include "model/records/head_history.h"
#include "model/records/printed_jobs.h"
#include "model/words/head_state.h"
#include "model/words/job_state.h"
#include "platform/files/files.h"
#include "support/host/full_disk.h"
#include "support/host/protected_disk.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using MachineData = DataTest;
using Status = PrintJobRecord::Status;

PrintJobRecord Job(std::string name) {
  PrintJobRecord job;
  job.name = std::move(name);
  job.printMode = 1;
  return job;
}

// Opens and closes in one go, so each call leaves one completed entry that starts and ends at the
// same clock time.
void Print(std::string name) {
  OpenJobRecord(Job(std::move(name)));
  CloseJobRecord(Status::completed);
}

// Touches eight files: printjobs6.dat, events.log, events2.dat, counters2.dat, info.dat,
// heads.dat, envlog.dat and headtemp.dat. The full-disk test expects one error for each, so a file
// added here changes that number. A repeated call adds a job and an event, while the unchanged
// head keeps its single record.
void SaveEverything() {
  Print("job");
  LogEvent(eventError, "error");
  SaveEventList();
  SaveCounters();
  SaveInfo();
  EnterHeads({{{0, 0, 1}}});
  AppendEnvLog(plat::now().seconds, 20, 50);
  AppendHeadTemp();
}

// Counters, identity and inks.

TEST_F(MachineData, CountersAreReadAndACycleIsCountedOncePerRun) {
  // Builds the leading 96-byte record of counters2.dat; the ink records, of the same size, follow
  // it.
  const auto counters = [](int cycles, int seconds, int scans, std::int64_t savedAt) {
    return Layout(96)
        .Number(0, cycles)
        .Number(4, seconds)
        .Number(8, scans)
        .Number(16, 4.5)
        .Number(24, 5)
        .Number(32, 6.5)
        .Number(40, 7.5)
        .Number(48, savedAt)
        .Marked();
  };
  const std::string ink =
      Layout(96).Text(0, "A.wf").Text(32, "\x08\x03").Number(36, 2).Number(40, 1).Number(48, 9.5).Marked();
  folder.write("counters2.dat", counters(1, 100, 3, 1234) + ink);
  // Nothing has been loaded yet, so the save must be refused; otherwise blank counters would
  // replace the stored ones.
  EXPECT_FALSE(SaveCounters());

  LoadCounters();
  Counters.with([](MachineCounters& now) { ++now.carriageScans; });
  // A second load must neither count another power cycle nor lose the scan counted in memory:
  // cycles go from 1 to 2 and scans from 3 to 4.
  LoadCounters();
  // Two steps of 1.5 s must add 3 s, from 100 to 103. Cutting each step to whole seconds would
  // lose the halves and give 102.
  for (int save = 0; save < 2; ++save) {
    clock.advance_ms(1500);
    EXPECT_TRUE(SaveCounters());
  }
  EXPECT_EQ(folder.read("counters2.dat"), counters(2, 103, 4, start + 3) + ink);
  // The time comes from the file as first loaded, not from the start + 3 that the saves have
  // written since.
  EXPECT_EQ(PowerOffTime(), 1234);
  EXPECT_EQ(GetInkUsage().at(0).InkToClean(), 5);

  // LoadMachineData takes over what the file says, unlike the repeated LoadCounters above. This
  // run's cycle has been counted already, so 50 stays 50, and without an ink record the usage list
  // is empty.
  folder.write("counters2.dat", counters(50, 0, 0, 0));
  LoadMachineData();
  EXPECT_EQ(Counters.get().powerCycles, 50);
  EXPECT_THAT(GetInkUsage(), IsEmpty());
}

TEST_F(MachineData, TheIdentityKeepsItsFields) {
  // The first text has 19 characters for a field of 16 bytes, so 15 are kept and a zero ends it.
  MachineIdentity.set({"1234567890123456789", 77, "B2"});
  EXPECT_TRUE(SaveInfo());
  EXPECT_EQ(folder.read("info.dat"),
            Layout(36).Text(0, "123456789012345").Number(16, 77).Text(20, "B2").Bytes());
  MachineIdentity.set({});
  // LoadCounters also reads info.dat, which brings the cleared identity back.
  LoadCounters();
  EXPECT_EQ(MachineIdentity.get().orderNumber, "B2");
}

TEST_F(MachineData, InksFollowTheFolderAndTheChannels) {
  for (const char* name : {"Inks/B.wf", "Inks/A.wf", "Inks/notes.txt", "Inks/WFtest/T.wf"})
    folder.write(name, "x");
  constexpr int cmyk[] = {8, 11, 6, 1};
  // Channels 4 to 7 repeat the inks of 0 to 3. Usage is kept per ink and not per channel, so eight
  // channels make four entries, and the 2.5 printed on channel 0 and the 1 on channel 4 add up to
  // 3.5.
  for (int channel = 0; channel < 8; ++channel) SetInk(channel, "A.wf", cmyk[channel % 4]);
  LoadMachineData();
  const auto before = GetInks();
  EXPECT_THAT(*Parm("InkSet.Color%d.InkWaveform", 7).choices(), ElementsAre("A.wf", "B.wf"));
  EXPECT_EQ(GetInkUsage().size(), 4U);
  CountInkPrinted(0, 2.5);
  CountInkPrinted(4, 1);
  CountInkCleaning(4, 2);

  // Three channels drop out for different reasons: 0 names a waveform that is not in the folder, 4
  // has no colour, and 7 lies beyond the seven colours set next. The snapshot taken before must
  // not change with them.
  SetInk(0, "Gone.wf", 8);
  SetInk(4, "B.wf", 0);
  Parm("HeadsLayout.NumberOfColors").SetInt(7);
  LoadInks(true);
  EXPECT_TRUE(before->dualCmykCapable);
  EXPECT_FALSE(GetInks()->dualCmykCapable);
  EXPECT_THAT(GetInks()->present, ElementsAre(false, true, true, true, false, true, true, false));

  ReloadCounters();
  const InkUsageEntry unloaded = GetInkUsage().at(0);
  // Loaded channels count from 1, and 0 means that no channel holds the ink. Channel index 5
  // shares its ink with index 1, the first to hold it, hence the 2 below.
  EXPECT_EQ(unloaded.loadedChannel, 0);
  EXPECT_EQ(unloaded.inkToPrint, 3.5);
  EXPECT_THAT(unloaded.cleanings, ElementsAre(0, 0, 1));
  EXPECT_EQ(InkUsageOf(5)->loadedChannel, 2);
  EXPECT_FALSE(InkUsageOf(4));
}

// Printed jobs.

TEST_F(MachineData, AJobIsStoredByteForByte) {
  PrintJobRecord job = Job(std::string(300, 'n'));
  job.uuid = "uuid";
  job.error = {1, 2, 3};
  job.user = "user";
  job.printedLength = 9000;
  job.mediaName = "media";
  job.headGap = 15;
  job.orderNumber = "order";
  job.mediaCounterAtEnd = 88;
  job.inks[7] = {"A.wf", "PN", 8, 1, 2, 3, 4.5F, 5.5F};
  // This event and the one logged after closing lie outside the job, so its event count stays 2.
  LogEvent(eventMachineReady, "before");
  OpenJobRecord(job);
  AddEvent(eventJobStart);
  AddEvent(eventJobEnd);
  EXPECT_EQ(CurrentJobRecord.get().eventCount, 2);
  clock.advance_ms(5000);
  CloseJobRecord(Status::terminatedFromPrinter);
  LogEvent(eventError, "after");
  // The record is closed by now; saving again must not alter the stored bytes.
  SaveJobRecord();

  // Texts are cut to leave room for the ending zero: 255 of the 300 letters fit before the next
  // field at 256. The status is the byte at 296, and the eighth ink takes bytes 940 to 999.
  Layout expected(1024);
  expected.Text(0, std::string(255, 'n'))
      .Text(256, "uuid")
      .Text(296, "\x03")
      .Number(300, job.error)
      .Text(312, "user");
  expected.Number(344, 1).Number(360, 9000).Number(368, start).Number(376, start + 5).Text(384, "media");
  expected.Number(448, 15).Number(464, 0).Number(468, 2).Text(470, "order").Number(516, 88);
  expected.Text(940, "A.wf")
      .Text(972, "PN")
      .Text(988, "\x08\x01\x02\x03")
      .Number(992, 4.5F)
      .Number(996, 5.5F);
  EXPECT_EQ(folder.read("printjobs6.dat"), expected.Marked());
  LoadPrintJobs();
  EXPECT_EQ(GetPrintJobs()[0].Bytes(), expected.Marked());
}

TEST_F(MachineData, IdleTimeIsAnEntryButNoJob) {
  Print("first");
  OpenIdleRecord();
  AddEvent(eventPause);
  clock.advance_ms(60'000);
  // Idle time that is already running must not begin a second entry: both calls together give one,
  // which ends at start + 60. The current job record stays that of the last real job.
  OpenIdleRecord();
  EXPECT_EQ(CurrentJobRecord.get().name, "first");
  Print("second");

  LoadPrintJobs();
  ASSERT_EQ(GetPrintJobs().size(), 3U);
  const PrintJobRecord idle = GetPrintJobs()[1];
  EXPECT_EQ(std::tuple(idle.name, idle.printMode, idle.endTime, idle.firstEvent, idle.eventCount),
            std::tuple("#IDLE#", 0, start + 60, -1, 1));
  ASSERT_EQ(GetPrintJobs(true).size(), 2U);
  EXPECT_EQ(GetPrintJobs(true)[1].name, "second");
}

TEST_F(MachineData, ACutOffJobFailsAndATornOneGivesUpItsPlace) {
  std::string jobs;
  PrintJobRecord job = Job("old");
  job.startTime = 1;
  // With 1023 stored jobs, the next one is number 1024 and the one after it number 1025, so the
  // two jobs printed below fall on either side of a block's end.
  for (int i = 0; i < 1023; ++i) {
    job.status = i == 600 ? Status::inProgress : Status::completed;
    jobs += job.Bytes();
  }
  folder.write("printjobs6.dat", jobs + "torn");
  LoadPrintJobs();
  EXPECT_EQ(GetPrintJobs()[600].status, Status::error);

  Print("fills a block");
  OpenJobRecord(Job("begins a block"));
  // A list once handed out is a snapshot: its last job stays in progress even after the record is
  // closed, while a new call shows it completed.
  const PrintJobs earlier = GetPrintJobs(true);
  CloseJobRecord(Status::completed);
  ASSERT_EQ(earlier.size(), 1025U);
  EXPECT_EQ(earlier.back().status, Status::inProgress);
  EXPECT_EQ(GetPrintJobs(true).back().status, Status::completed);

  // Loading has changed the interrupted job's status byte on disk to 4, an error. The four torn
  // bytes are gone because the next job was written over them.
  jobs[600 * 1024 + 296] = 4;
  EXPECT_TRUE(folder.read("printjobs6.dat") == jobs + earlier[1023].Bytes() + GetPrintJobs().back().Bytes());
}

// Heads and climate.

TEST_F(MachineData, AnExchangedHeadBecomesHistory) {
  SetInk(0, "Ink A", 3);
  // Each entry holds two position indexes and a serial number. The serial is also stored as text,
  // filled up to eight digits and split: 123456 becomes 0012-3456.
  EnterHeads({{{0, 0, 123456}, {1, 0, 123456}, {2, 1, 7}}});
  EXPECT_EQ(folder.read("heads.dat").substr(0, 496), Layout(496)
                                                         .Number(0, 123456)
                                                         .Number(4, start)
                                                         .Number(8, start)
                                                         .Text(12, "Ink A#3")
                                                         .Text(44, "0012-3456")
                                                         .Number(64, 0x101)
                                                         .Marked());
  clock.advance_ms(10'000);
  // Position 0,0 gets another head, 1,0 reports serial 0 and so becomes empty, and 2,1 keeps its
  // head and its installation time. The identical call ten seconds later must not move any
  // installation date.
  EnterHeads({{{0, 0, 99}, {1, 0, 0}, {2, 1, 7}}});
  clock.advance_ms(10'000);
  EnterHeads({{{0, 0, 99}, {1, 0, 0}, {2, 1, 7}}});

  LoadHeads();
  const auto heads = GetHeadHistory();
  EXPECT_EQ(heads->At(0, 0)->installed, start + 10);
  EXPECT_EQ(heads->At(1, 0)->serial, 0);
  EXPECT_EQ(heads->At(2, 1)->installed, start);
  EXPECT_EQ(heads->At(2, 0), nullptr);
  EXPECT_EQ(heads->Replaced(3, 1).size(), 2U);
  ASSERT_EQ(heads->Replaced(3, 2).size(), 1U);
  const HeadHistoryRecord& old = *heads->Replaced(3, 2)[0];
  EXPECT_EQ(std::tuple(old.lastSeen, old.InkName(), old.InkColourCode()), std::tuple(start + 10, "Ink A", 3));
}

TEST_F(MachineData, ClimateDaysSpanAllSamplesInTheLocalCalendar) {
  constexpr int day = 86400, today = start / day;
  // Collects the quarters that hold a sample, a temperature of 0 meaning none. It also checks that
  // the days follow each other without a gap, even those without samples.
  const auto samples = [] {
    std::vector<std::tuple<int, int, int>> found;
    const auto days = ReadEnvLog();
    for (std::size_t i = 0; i < days.size(); ++i) {
      EXPECT_EQ(days[i].day, days[0].day + static_cast<int>(i));
      for (int quarter = 0; quarter < 96; ++quarter) {
        const int temperature = days[i].quarters[quarter].temperature;
        if (temperature != 0) found.emplace_back(days[i].day - today, quarter, temperature);
      }
    }
    return found;
  };
  // Records take 8 bytes, so these four are a torn end, and the first sample must be written over
  // them.
  folder.write("envlog.dat", "torn");
  AppendEnvLog(start, 20, 50);
  EXPECT_EQ(folder.read("envlog.dat"), Layout(8).Number(0, start).Text(4, "\x14\x32").Bytes());
  AppendEnvLog(start - 3 * day, 22, 50);
  clock.set_wall({start + 3 * day + 3600, 0});
  AppendEnvLog(start + 3 * day, 23, 50);
  AppendEnvLog(start + 3 * day + 3600, 24, 50);
  // With a wrong clock for a while: the year 2056 would hide all others.
  clock.set_wall({start + 10'950LL * day, 0});
  // An instant in 2056 exceeds a signed 32-bit count of seconds, so reading the day back also
  // shows that the four stored bytes keep it whole.
  AppendEnvLog(start + 10'950LL * day, 99, 50);
  EXPECT_EQ(ReadEnvLog().back().day, today + 10'950);
  // With the clock right again, samples later than now are left out. The one appended next falls
  // into the same quarter as the first and replaces its 20 by 21, although days were logged in
  // between.
  clock.set_wall({start + 3 * day + 3600, 0});
  AppendEnvLog(start + 1, 21, 50);

  // The start is 23:13 local time, minute 1393, and 1393 / 15 gives quarter 92. An hour later it
  // is 00:13, so that sample belongs to quarter 0 of the following day.
  const std::vector<std::tuple<int, int, int>> expected = {
      {-3, 92, 22}, {0, 92, 21}, {3, 92, 23}, {4, 0, 24}};
  EXPECT_EQ(samples(), expected);
  LoadClimateLog();
  EXPECT_EQ(samples(), expected);
}

TEST_F(MachineData, TheRingKeepsAMonthOfMinutes) {
  // The ring has 31 * 1440 = 44640 slots of 40 bytes, one per minute, and a minute's slot is its
  // number modulo the ring.
  constexpr int minute = 23 * 60 + 13, ring = 31 * 1440;
  EXPECT_THAT(ReadHeadTemp(0), IsEmpty());
  HeadPositionInUse[1][0] = HeadPositionInUse[1][2] = true;
  HeadLinkTemperature[1][0] = 3000;
  HeadLinkTemperature[1][2] = 3100;
  HeadSetPoint[1][0] = HeadSetPoint[1][2] = 3200;
  AppendHeadTemp();
  // The two positions in use are averaged: 3000 and 3100 give 3050. The two-byte values begin at
  // offset 4, so offsets 6 and 22 are the indexes 1 and 9 of a sample.
  const std::string record = Layout(40).Number(0, start / 60).Number(6, 3050).Number(22, 3200).Marked();
  EXPECT_TRUE(folder.read("headtemp.dat") == Layout(ring * 40).Text(start / 60 % ring * 40, record).Bytes());

  // This is a full ring and one minute later, so the new record lands one slot behind the old one.
  // The old slot now stands for a minute of today, and only the minute stored in it tells that it
  // is 31 days old.
  clock.set_wall({start + ring * 60 + 60, 0});
  AppendHeadTemp();
  EXPECT_EQ(ReadHeadTemp(0).at(minute), HeadTempSample());
  EXPECT_EQ(ReadHeadTemp(0).at(minute + 1)[9], 3200);
  EXPECT_EQ(ReadHeadTemp(-31).at(minute)[1], 3050);

  // The days are those of the room's log.
  AppendEnvLog(start, 20, 50);
  // Day 0 was the clock's day while the room's log was empty; now it is the last day logged there,
  // which is that of start.
  EXPECT_EQ(ReadHeadTemp(0).at(minute)[1], 3050);
}

// What can happen to any file.

TEST_F(MachineData, FilesOfOthersAreSetAsideWhole) {
  // Some of these have a plausible size but foreign content, others a wrong length, so neither
  // check alone would find them all.
  const std::pair<std::string, std::string> files[] = {
      {"printjobs6.dat", Job("ours").Bytes() + std::string(1024, 'x')},
      {"heads.dat", std::string(496, 'x')},
      {"counters2.dat", Layout(96).Marked() + "torn"},
      {"headtemp.dat", std::string(31 * 1440 * 40, 'x')},
      {"info.dat", "short"},
  };
  for (const auto& [name, content] : files) {
    folder.write(name, content);
    EXPECT_TRUE(IsDamagedDataFile(name, content)) << name;
    EXPECT_EQ(IsDamagedDataFile(name, ""), name != "heads.dat") << name;
  }
  EXPECT_TRUE(IsDamagedDataFile("printjobs6.dat", std::string(2048, '\0'))) << "without a job";
  LoadMachineData();
  EXPECT_TRUE(GetPrintJobs().empty());
  SaveEverything();
  for (const auto& file : plat::list_files("*.dat"))
    EXPECT_FALSE(IsDamagedDataFile(file.name, folder.read(file.name))) << file.name;
  LoadMachineData();
  EXPECT_EQ(GetPrintJobs().size(), 1U);

  // The second round of damage must go to .old2 and leave the first copy in .old untouched.
  for (const auto& file : files) folder.write(file.first, "?");
  LoadMachineData();
  for (const auto& [name, content] : files) {
    EXPECT_TRUE(folder.read(name + ".old") == content) << name;
    EXPECT_EQ(folder.read(name + ".old2"), "?") << name;
  }
  EXPECT_THAT(app.errors(), IsEmpty());
}

TEST_F(MachineData, AFullDiskIsToldOncePerFileAndLosesNoJob) {
  LoadMachineData();
  SaveEverything();
  const auto contents = [&] {
    std::string all;
    for (const auto& file : plat::list_files("*.dat|events.log")) all += folder.read(file.name);
    return all;
  };
  const std::string before = contents();
  {
    // The disk has room again when this object leaves its scope, so the saves refused inside can
    // succeed afterwards.
    const FullDisk full(10);
    SaveEverything();
    SaveEverything();
    EXPECT_EQ(LogEvent(eventError, "later"), -1);
    SaveFailedFiles();
  }
  EXPECT_TRUE(contents() == before);
  // Each of the eight files is reported once, although every one was refused more than once. The
  // jobs come first because SaveEverything begins with them.
  EXPECT_EQ(app.errors().size(), 8U);
  EXPECT_EQ(app.errors().at(0), "211,0,0,<Cannot save file>|printjobs6.dat");
  EXPECT_EQ(app.events().at(0).flags, 0x60U);

  SaveFailedFiles();
  for (const auto& file : plat::list_files("*.dat|events.log"))
    EXPECT_FALSE(IsUnsaved(file.name)) << file.name;
  EXPECT_EQ(folder.read("heads.dat").size(), 496U) << "what was refused is there now";
  const EventLog events = EventList::ReadLog();
  EXPECT_EQ(events[events.size() - 1].description, "later");
  LoadPrintJobs();
  // One job was stored before the disk filled up and two were held in memory meanwhile.
  EXPECT_EQ(GetPrintJobs().size(), 3U);
}

TEST_F(MachineData, AProtectedDiskIsNotWornOutByLogs) {
  ProtectedDisk computer;
  if (!computer.IsThere()) GTEST_SKIP() << "no overlay can be mounted here";
  ASSERT_TRUE(WriteFilter_Init());
  LoadMachineData();
  SaveEverything();
  const char* const logs[] = {"printjobs6.dat", "events.log", "envlog.dat", "headtemp.dat"};
  for (const std::string log : logs) {
    // A hard link follows a file that is changed in place, but keeps the former content when a new
    // file takes over the name. Equal contents after the restart therefore prove that the logs
    // were extended and not rewritten.
    std::filesystem::create_hard_link(computer.OnDisk() / log, computer.OnDisk() / (log + ".first"));
  }
  clock.set_wall({start + 60, 0});
  SaveEverything();
  std::map<std::string, std::string> saved;
  for (const std::string log : logs) saved[log] = plat::read_file(log).value();

  ASSERT_TRUE(computer.StartAnew());
  for (const auto& [log, content] : saved) {
    EXPECT_TRUE(plat::read_file(log) == content) << log;
    EXPECT_TRUE(plat::read_file(log + ".first") == content) << log << " was written whole";
  }
  WriteFilter_Deinit();
}

TEST_F(MachineData, AKillWhileSavingLeavesEveryFileWhole) {
  LoadMachineData();
  SaveEverything();
  for (int round = 0; round < 20; ++round) {
    const std::size_t jobs = GetPrintJobs().size();
    const pid_t child = fork();
    // The child never leaves this loop, so it cannot run the rest of the test; only the signal
    // ends it.
    while (child == 0) {
      SaveEverything();
      MEDIA_SaveProfile(defaultMediaName);
    }
    // This must come before kill: after a failed fork the id is -1, and kill(-1) would signal
    // every process that it may reach.
    ASSERT_GT(child, 0);
    // The delay grows from 1 ms to 25.7 ms, so that the rounds interrupt the saving at different
    // points.
    std::this_thread::sleep_for(std::chrono::microseconds(1000 + 1300 * round));
    kill(child, SIGKILL);
    // Waiting makes sure that the child is gone before its files are loaded.
    waitpid(child, nullptr, 0);

    LoadMachineData();
    ASSERT_GE(GetPrintJobs().size(), jobs);
    EXPECT_NE(GetPrintJobs().back().status, Status::inProgress);
    EXPECT_EQ(Counters.get().powerCycles, 1);
    EXPECT_EQ(GetHeadHistory()->records.size(), 1U);
    EXPECT_EQ(folder.read("events2.dat").size(), 1600U);
  }
  EXPECT_THAT(plat::list_files("*.old"), IsEmpty());
  EXPECT_THAT(app.errors(), IsEmpty());
}

TEST_F(MachineData, AnyThreadReplacesTheListsWhileOthersReadAndWrite) {
  LoadMachineData();
  // The reader takes the last job and the first event without asking whether there are any, so the
  // lists must be filled before it starts.
  SaveEverything();
  std::atomic<bool> done = false;
  const std::jthread reader([&] {
    while (!done) {
      EXPECT_EQ(GetPrintJobs(true).back().name, "job");
      EXPECT_EQ(GetHeadHistory()->At(0, 0)->serial, 1);
      EXPECT_EQ(ReadEnvLog().size(), 1U);
      EXPECT_EQ(ReadEventLog()[0].description, "error");
      EXPECT_THAT(GetInks()->waveforms, IsEmpty());
    }
  });
  std::jthread restorer([] {
    for (int i = 0; i < 5; ++i) LoadMachineData();
  });
  for (int i = 0; i < 5; ++i) SaveEverything();
  // The reader has to run until the last restore is over. Setting done afterwards is essential,
  // since its destructor joins and would otherwise wait for ever.
  restorer.join();
  done = true;
  EXPECT_THAT(app.errors(), IsEmpty());
}

}  // namespace
