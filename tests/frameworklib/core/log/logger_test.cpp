/*
 * Checks the logger from its ring of lines in memory to the files and indexes in Logs. The tests
 * log with Printf() and look at the result through ReadLine(), or on disk after Flush() or Stop().
 * The logger is one instance for the whole process, so lines and channels outlive a test; the
 * tests therefore count from LineCount() or skip themselves when others ran before. The wall clock
 * stands still unless a test moves it, which makes file names and time stamps exact.
 */
#include "frameworklib/core/log/logger.h"

#include <gmock/gmock.h>
#include <sys/resource.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <map>
#include <set>
#include <thread>

#include "frameworklib/core/last_log_line.h"
#include "frameworklib/core/upward.h"
#include "platform/clock.h"
#include "platform/files/files.h"
#include "platform/text.h"
#include "support/eventually.h"
#include "support/host/system_commands.h"
#include "support/host/temporary_folder.h"

using testing::ElementsAre;
using testing::EndsWith;
using testing::HasSubstr;
using testing::SizeIs;

namespace fs = std::filesystem;

namespace {

constexpr auto firstFile = "Logs/2024-03-05 14.07.33.log";
// A second file opened within the same second takes the next free second as its name.
constexpr auto secondFile = "Logs/2024-03-05 14.07.34.log";
// Ends a file that was full. A file that Stop() closes ends with its last logged line instead.
constexpr auto closeText = "---------- Automatic log close ----------";

// Gives each test a folder and a clock of its own around the shared logger. The destructor body
// runs before the members go, so the logger stops while both still exist.
class LoggerTest : public testing::Test {
 protected:
  LoggerTest() {
    // The rules for summer time are written out, so the expected local times don't depend on the
    // zone of the machine: 13:07:33 UTC is 14:07:33 here.
    setenv("TZ", "CET-1CEST,M3.5.0,M10.5.0/3", 1);
    tzset();
  }

  ~LoggerTest() override {
    // Only an open file lets Stop() close the indexes.
    logger_.OpenLogFile(false);
    logger_.Stop();
  }

  [[nodiscard]] std::vector<std::string> Lines(const std::string& file) const {
    return plat::text_lines(folder_.read(file));
  }

  // Starts the indexing and waits for its closing message, since the work is done on another
  // thread.
  void CreateIndex() {
    const std::uint32_t before = logger_.LineCount();
    logger_.CreateErrorLogThread();
    // The count must have grown too: after an earlier call the newest line may still be that
    // call's closing message.
    ASSERT_TRUE(Eventually(
        [&] { return logger_.LineCount() > before && last_log_line() == "CreateErrorLogThread() ended."; }));
  }

  TemporaryFolder folder_;
  plat::TestClock clock_{{1'709'644'053, 41}};  // 2024-03-05 14:07:33 in the zone of the tests
  TWFlogger& logger_ = TWFlogger::Instance();
};

// A stored text is a space and at most 117 bytes. The é takes two bytes, so after 116 x it would
// be split and is dropped whole, while after 115 it just fits. Each control character becomes one
// space, which keeps a message from starting a line of its own.
TEST_F(LoggerTest, StoresMessagesCutAndWithoutControlCharacters) {
  const struct {
    std::string message, stored;
  } cases[] = {
      {"ready", " ready"},
      {"", " "},
      {"100 %s %n", " 100 %s %n"},
      {std::string(200, 'x'), " " + std::string(117, 'x')},
      {std::string(116, 'x') + "é", " " + std::string(116, 'x')},
      {std::string(115, 'x') + "é", " " + std::string(115, 'x') + "é"},
      {"a\r\n05/03/24 14:07:33.041 TWF:  forged", " a  05/03/24 14:07:33.041 TWF:  forged"},
      {"tab\tescape\x1b[2J delete\x7f.", " tab escape [2J delete ."},
  };
  for (const auto& [message, stored] : cases) {
    EXPECT_EQ(TWFlogger::Printf(0, "%s", message.c_str()), stored);
    TWFlogLine line;
    ASSERT_TRUE(logger_.ReadLine(logger_.LineCount() - 1, line));
    EXPECT_EQ(line.text, stored);
    EXPECT_EQ(line.time, 1'709'644'053u);
    EXPECT_EQ(line.millis, 41);
  }
}

TEST_F(LoggerTest, NumbersChannelsByName) {
  EXPECT_EQ(logger_.ChannelName(0), "TWF");
  const int network = TWFlogger::RegisterChannel("Network");
  EXPECT_GE(network, 1);
  EXPECT_EQ(TWFlogger::RegisterChannel("Network"), network);
  EXPECT_NE(TWFlogger::RegisterChannel("network"), network);
  // The name of channel 0 is not found by registering it; it gets a further channel.
  EXPECT_GE(TWFlogger::RegisterChannel("TWF"), 1);

  // Names are cut to 15 characters before they are compared, so these two share one channel.
  const int longName = TWFlogger::RegisterChannel("PID: Unwinder tension");
  EXPECT_EQ(logger_.ChannelName(longName), "PID: Unwinder t");
  EXPECT_EQ(TWFlogger::RegisterChannel("PID: Unwinder torque"), longName);

  // Uses up the remaining channels. After that a new name gets channel 0, while known names keep
  // their number.
  for (int i = 0; i < TWFlogger::channelCount; ++i) TWFlogger::RegisterChannel("Driver " + std::to_string(i));
  EXPECT_EQ(TWFlogger::RegisterChannel("one too many"), 0);
  EXPECT_EQ(TWFlogger::RegisterChannel("Network"), network);

  // 256 + network equals network in its lowest eight bits, so it shows whether the range is
  // checked before the number is narrowed.
  for (const int outside : {-1, 64, 256 + network}) {
    TWFlogger::Printf(outside, "where");
    TWFlogLine line;
    ASSERT_TRUE(logger_.ReadLine(logger_.LineCount() - 1, line));
    EXPECT_EQ(line.channel, 0) << outside;
  }
}

TEST_F(LoggerTest, TellsTheEventStreamAfterEachLine) {
  // Static, so that the lambda can reach it without a capture; it must be cleared because it
  // outlives the test.
  static std::vector<std::string> told;
  told.clear();
  Upward.notifyEventStream = [](int channel) {
    // Reading the newest line here proves that it is already in the ring when the stream is told.
    TWFlogLine line;
    const TWFlogger& logger = TWFlogger::Instance();
    if (logger.ReadLine(logger.LineCount() - 1, line)) told.push_back(std::to_string(channel) + line.text);
  };
  TWFlogger::Printf(0, "first");
  // The hook belongs to the whole process and would otherwise stay set for later tests.
  Upward.notifyEventStream = nullptr;
  TWFlogger::Printf(0, "second");
  EXPECT_THAT(told, ElementsAre("7 first"));
}

TEST_F(LoggerTest, WritesWaitingLinesToTheFirstFile) {
  if (logger_.LineCount() > 1) GTEST_SKIP() << "needs a process of its own";
  const int network = TWFlogger::RegisterChannel("Network");
  TWFlogger::Printf(network, "connected to %s", "10.0.0.2");
  // A line keeps the time at which it was logged, not that of writing: this one must appear as
  // 11:46:40 although the file is written after the clock is set back.
  clock_.set_wall({1'720'000'000, 7});  // in summer
  TWFlogger::Printf(0, "later");
  // Set back before the file is opened, as its name comes from the time of opening.
  clock_.set_wall({1'709'644'053, 41});
  logger_.OpenLogFile(false);
  logger_.Flush();
  EXPECT_EQ(folder_.read(firstFile),
            "05/03/24 14:07:33.041 TWF:  Starting log\r\n"
            "05/03/24 14:07:33.041 Network:  connected to 10.0.0.2\r\n"
            "03/07/24 11:46:40.007 TWF:  later\r\n");

  TWFlogger::Printf(0, "last");
  logger_.Stop();
  TWFlogger::Printf(0, "nobody writes this");
  logger_.Flush();
  logger_.Stop();
  EXPECT_THAT(folder_.read(firstFile), EndsWith("TWF:  last\r\n"));
  // After Stop() lines still enter the ring; they just don't reach a file.
  EXPECT_GT(logger_.LineCount(), 5u);
}

TEST_F(LoggerTest, WritesAfterAMinuteOrWhenTheRingFills) {
  logger_.OpenLogFile(false);
  logger_.Flush();
  const auto size = [] { return fs::file_size(firstFile); };

  const std::size_t before = size();
  const std::int64_t start = plat::ticks();
  // One line fewer than the number that starts the writing early, so only the passing minute can
  // make the file grow.
  for (int i = 0; i < 6143; ++i) TWFlogger::Printf(0, "line");
  ASSERT_TRUE(clock_.advance_until([&] { return size() > before; }));
  EXPECT_GE(plat::ticks() - start, 60 * plat::ticks_per_second);

  logger_.Flush();
  const std::size_t middle = size();
  // 6144 is three quarters of the 8192 lines in the ring.
  for (int i = 0; i < 6144; ++i) TWFlogger::Printf(0, "line");
  // Stops at 50 seconds of the test clock, before the minute is over, so that growth can only come
  // from the filling. Each step gives the writing thread up to a real second.
  for (int seconds = 0; seconds < 50 && size() == middle; ++seconds) {
    clock_.advance_ms(1000);
    std::ignore = Eventually([&] { return size() > middle; }, std::chrono::seconds(1));
  }
  EXPECT_GT(size(), middle);
}

TEST_F(LoggerTest, SaysHowManyLinesWereLost) {
  if (logger_.LineCount() > 1) GTEST_SKIP() << "needs a process of its own";
  for (int i = 1; i <= 9000; ++i) TWFlogger::Printf(0, "line %d", i);
  const unsigned lost = logger_.LineCount() - 8192;
  logger_.OpenLogFile(false);
  logger_.Flush();
  const auto lines = Lines(firstFile);
  ASSERT_THAT(lines, SizeIs(8193));
  EXPECT_THAT(lines[0], EndsWith("TWF:  " + std::to_string(lost) + " lines lost"));
  EXPECT_THAT(lines[1], EndsWith("TWF:  line 809"));
  EXPECT_THAT(lines[8192], EndsWith("TWF:  line 9000"));

  TWFlogLine line;
  EXPECT_TRUE(logger_.ReadLine(logger_.LineCount() - 8192, line));
  // One line older than the ring reaches back. The next check asks for a line that doesn't exist
  // yet.
  EXPECT_FALSE(logger_.ReadLine(logger_.LineCount() - 8193, line));
  EXPECT_FALSE(logger_.ReadLine(logger_.LineCount(), line));
}

TEST_F(LoggerTest, ContinuesAFullFileInTheNextAndIndexesBoth) {
  logger_.SetVersion("7.84.11");
  logger_.OpenLogFile(false);
  CreateIndex();
  // Makes 140 bytes per line in the file: 5000 lines are about 700,000 bytes and stay below the
  // limit of 1,048,576, while 10,000 exceed it. Each batch fits in the ring, so none are lost
  // before the flush.
  const std::string filler(110, 'x');
  const auto fill = [&](int count) {
    for (int i = 0; i < count; ++i) TWFlogger::Printf(0, "%s", filler.c_str());
    logger_.Flush();
  };
  fill(5000);
  // The index counts lines from 0, so the number of lines before the error is the number of its
  // own line.
  const std::size_t errorLine = Lines(firstFile).size();
  TWFlogger::Printf(0, "SetError: #514 = stuck");
  fill(5000);
  TWFlogger::Printf(0, "SetError: #515 = stuck again");
  logger_.Stop();

  // Both were opened within the same second of the standing clock.
  const std::string first = folder_.read(firstFile);
  EXPECT_GT(first.size(), 1'048'576u);
  EXPECT_THAT(first, EndsWith("xxx\r\n" + std::string(closeText)));
  const auto second = Lines(secondFile);
  ASSERT_THAT(second, SizeIs(2));
  EXPECT_THAT(second[0], EndsWith("TWF:  continued from previous log (part 2)"));

  EXPECT_EQ(folder_.read("Logs/errors.index"),
            "2024-03-05 14.07.33.log;" + std::to_string(errorLine) +
                ";05/03/24 14:07:33.041 TWF:  SetError: #514 = stuck\r\n"
                "2024-03-05 14.07.34.log;1;05/03/24 14:07:33.041 TWF:  SetError: #515 = stuck again\r\n");
  // An entry holds the file name, its size in bytes, the number of errors and a title. The size
  // includes the closing text.
  EXPECT_EQ(folder_.read("Logs/history.index"), "2024-03-05 14.07.33.log;" + std::to_string(first.size()) +
                                                    ";1;Starting log Version 7.84.11\r\n"
                                                    "2024-03-05 14.07.34.log;" +
                                                    std::to_string(folder_.read(secondFile).size()) +
                                                    ";1;continued from previous log (part 2)\r\n");
}

TEST_F(LoggerTest, KeepsLinesWholeWhileManyThreadsWrite) {
  constexpr int threadCount = 4;
  constexpr int linesEach = 20'000;
  logger_.OpenLogFile(false);
  {
    std::vector<std::jthread> threads;
    threads.reserve(threadCount);
    for (int thread = 0; thread < threadCount; ++thread) {
      threads.emplace_back([thread] {
        // Each thread has its own letter and length, 0 to 60 characters, so a line mixed from two
        // threads can't match.
        const std::string tail(thread * 20, static_cast<char>('a' + thread));
        for (int i = 0; i < linesEach; ++i) TWFlogger::Printf(0, "%d %d %s|", thread, i, tail.c_str());
      });
    }
    // Flushes compete with the writers on purpose. The threads are joined at the end of this
    // block, before Stop().
    for (int i = 0; i < 200; ++i) logger_.Flush();
  }
  logger_.Stop();

  std::map<int, int> next;
  int found = 0;
  int lost = 0;
  for (const plat::FileEntry& file : plat::list_files("Logs/*.log")) {
    for (const std::string& line : Lines("Logs/" + file.name)) {
      // Without the separator, npos + 3 wraps around to 2; min() keeps the start inside a shorter
      // line.
      const std::string text = line.substr(std::min(line.size(), line.find(":  ") + 3));
      int thread = 0, i = 0, gone = 0;
      char tail[100] = "";
      if (std::sscanf(text.c_str(), "%d lines lost", &gone) == 1 && text.ends_with("lost")) {
        // Lines overwritten before they were written are allowed, as long as they are reported.
        lost += gone;
      } else if (std::sscanf(text.c_str(), "%d %d %99[a-d]", &thread, &i, tail) >= 2) {
        ASSERT_EQ(tail, std::string(thread * 20, static_cast<char>('a' + thread))) << line;
        ASSERT_TRUE(text.ends_with("|")) << line;
        // Numbers may skip lost lines but never go back. This needs the files in the order in
        // which they were written.
        ASSERT_GE(i, next[thread]) << line;
        next[thread] = i + 1;
        ++found;
      }
    }
  }
  EXPECT_GE(found + lost, threadCount * linesEach);
}

TEST_F(LoggerTest, GoesOnWithoutAFolder) {
  fs::remove_all("Logs");
  // A plain file under this name keeps the folder from being created, so no log can be opened. The
  // calls below must simply return.
  folder_.write("Logs", "a file in the way");
  logger_.OpenLogFile(false);
  logger_.CreateErrorLogThread();
  TWFlogger::Printf(0, "still here");
  logger_.Flush();
  logger_.Stop();
  EXPECT_EQ(folder_.read("Logs"), "a file in the way");
}

TEST_F(LoggerTest, WritesWholeLinesAgainWhenAFullDiskHasRoom) {
  logger_.OpenLogFile(false);
  logger_.Flush();
  const std::string before = folder_.read(firstFile);

  // Beyond the limit a write raises this signal, which ends the process by default. Ignored, the
  // write fails with an error, as on a full disk.
  std::signal(SIGXFSZ, SIG_IGN);
  rlimit unlimited{};
  getrlimit(RLIMIT_FSIZE, &unlimited);
  // Leaves room for 100 bytes, while the ten lines need 36 each: a write could get through two and
  // part of a third.
  const rlimit full{.rlim_cur = before.size() + 100, .rlim_max = unlimited.rlim_max};
  for (int i = 0; i < 10; ++i) TWFlogger::Printf(0, "line %d", i);
  // The limit holds for the whole process, so it surrounds just the flush.
  setrlimit(RLIMIT_FSIZE, &full);
  logger_.Flush();
  setrlimit(RLIMIT_FSIZE, &unlimited);
  // What was written in part has been taken back, and the lines still wait for the next flush.
  EXPECT_EQ(folder_.read(firstFile), before);

  logger_.Flush();
  const auto lines = Lines(firstFile);
  ASSERT_GE(lines.size(), 10u);
  for (int i = 0; i < 10; ++i)
    EXPECT_THAT(lines[lines.size() - 10 + i], EndsWith("line " + std::to_string(i)));
}

std::atomic<bool> standsStill = false;

/// What a fatal fault does to its thread: it stands still wherever it is.
void StandStill(int) {
  // Tells the other thread that the signal has arrived, before this one stops for good.
  standsStill = true;
  while (true) pause();
}

/// Stops a thread that logs and writes files, most likely while it holds the lock of the files, and reports.
void ReportWhileAThreadStandsStill() {
  const TemporaryFolder folder;
  TWFlogger& logger = TWFlogger::Instance();
  logger.OpenLogFile(false);
  std::signal(SIGUSR1, StandStill);
  std::atomic<int> rounds = 0;
  std::thread victim([&] {
    for (;; ++rounds) {
      TWFlogger::Printf(0, "round %d", rounds.load());
      logger.Flush();
    }
  });
  while (rounds < 100) std::this_thread::yield();
  pthread_kill(victim.native_handle(), SIGUSR1);
  while (!standsStill) std::this_thread::yield();

  // The stopped thread may hold a lock that it will never release, so this must come before the
  // next line is logged.
  logger.EnterCrashMode();
  TWFlogger::Printf(0, "FATAL ERROR");
  logger.Flush();

  const auto lines = plat::text_lines(folder.read("Logs/" + plat::list_files("Logs/*.log").at(0).name));
  // The round numbers make the lines differ, so a line written twice makes the set smaller than
  // the list.
  const std::set<std::string> different(lines.begin(), lines.end());
  const bool isReported = lines.back().ends_with("FATAL ERROR");
  const bool isWhole = different.size() == lines.size() && lines.size() >= 100;
  fs::remove_all(folder.path());
  // Ends at once, without destructors: the victim can't be joined any more, and destroying its
  // std::thread would terminate the program. That is why the folder is removed by hand above.
  _exit(isReported && isWhole ? 0 : 1);
}

TEST(LoggerDeathTest, ReportsACrashOfAThreadThatWritesTheLog) {
  // In this style the child starts the program anew instead of going on from a fork, in which the
  // logger's other threads would be missing.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  for (int i = 0; i < 3; ++i) EXPECT_EXIT(ReportWhileAThreadStandsStill(), testing::ExitedWithCode(0), "");
}

// The version comes from the MainApp line that reports booting, even after 50 empty lines, and not
// from the Version 9 of another channel. An error in a last line without a line end counts too.
TEST_F(LoggerTest, RebuildsMissingIndexes) {
  const struct {
    std::string name, content, history;
  } logs[] = {
      {"b.log", "d t TWF:  Starting log\r\nd t MainApp:  Booting Version 7.84\r\nd t X:  Version 9\r\n",
       "b.log;79;0;Starting log Version 7.84\r\n"},
      {"a.log", "d t TWF:  continued from previous log (part 3)\nd t X:  SetError: 1\nd t X:  SetError: 2",
       "a.log;86;2;continued from previous log (part 3)\r\n"},
      {"empty.log", "", "empty.log;0;0;Empty log\r\n"},
      {"late.log", std::string(50, '\n') + "d t MainApp:  Booting Version 7.84\n",
       "late.log;85;0;Starting log Version 7.84\r\n"},
      {"plain.log", "something else\r\n", "plain.log;16;0;Starting log \r\n"},
  };
  std::string history;
  auto time = fs::file_time_type::clock::now() - std::chrono::hours(10);
  for (const auto& log : logs) {
    folder_.write("Logs/" + log.name, log.content);
    // Each file is an hour newer than the one before. The names are not in alphabetical order, so
    // the expected index shows that it is sorted by time.
    fs::last_write_time("Logs/" + log.name, time += std::chrono::hours(1));
    history += log.history;
  }
  const std::string errors = "a.log;1;d t X:  SetError: 1\r\na.log;2;d t X:  SetError: 2\r\n";

  // history.index is still missing, so both indexes are rebuilt and this content is replaced. In
  // the second round both exist, and errors.index stays as it is.
  folder_.write("Logs/errors.index", "old");
  CreateIndex();
  EXPECT_EQ(folder_.read("Logs/history.index"), history);
  EXPECT_EQ(folder_.read("Logs/errors.index"), errors);

  folder_.write("Logs/errors.index", "kept");
  CreateIndex();
  EXPECT_EQ(folder_.read("Logs/errors.index"), "kept");
}

TEST_F(LoggerTest, IndexesTheFilesOfRunsThatDidNotEnd) {
  folder_.write("Logs/ended.log", "d t X:  SetError: 0\r\n");
  folder_.write("Logs/crashed.log", "d t X:  SetError: 1\r\nd t X:  SetError: 2\r\n");
  const std::string entered = "ended.log;0;d t X:  SetError: 0\r\ncrashed.log;0;d t X:  SetError: 1\r\n";
  folder_.write("Logs/errors.index", entered + "crashed.log;1;d t");
  // The title differs from what a rebuild would give, which shows that a whole entry is left
  // alone. The cut one doesn't count, so crashed.log is indexed again.
  folder_.write("Logs/history.index", "ended.log;21;1;as it was written\r\ncrashed.l");
  logger_.OpenLogFile(false);
  // The second round finds complete indexes and must add nothing twice.
  for (int start = 0; start < 2; ++start) {
    CreateIndex();
    EXPECT_THAT(Lines("Logs/history.index"),
                ElementsAre("ended.log;21;1;as it was written", "crashed.log;42;2;Starting log "));
    EXPECT_EQ(folder_.read("Logs/errors.index"), entered + "crashed.log;1;d t X:  SetError: 2\r\n");
  }
}

TEST_F(LoggerTest, IndexesErrorsThatWereWrittenBeforeTheIndexWasThere) {
  logger_.OpenLogFile(false);
  TWFlogger::Printf(0, "SetError: early");
  // Imitates the text after a channel name. An error counts only where the message itself begins
  // with SetError.
  TWFlogger::Printf(0, "Name changed from a to X:  SetError: forged");
  logger_.Flush();
  CreateIndex();
  TWFlogger::Printf(0, "bad message 2 from SetError: forged");
  TWFlogger::Printf(0, "SetError: late");
  logger_.Stop();
  const auto errors = Lines("Logs/errors.index");
  ASSERT_THAT(errors, SizeIs(2));
  EXPECT_THAT(errors[0], HasSubstr("SetError: early"));
  EXPECT_THAT(errors[1], HasSubstr("SetError: late"));
  EXPECT_THAT(Lines("Logs/history.index"), ElementsAre(HasSubstr(";2;Starting log Version")));
}

// Counted from the newest, the logs add up to 60, 90, 110 and 111 MiB, and those from 110 on must
// go. errors.index is the oldest file of all but is no log, so it stays.
TEST_F(LoggerTest, DeletesTheOldestFilesBeyondTheLimit) {
  const struct {
    std::string name;
    int mebibytes;
    bool stays;
  } files[] = {{"new.log", 60, true},
               {"old.log", 30, true},
               {"older.log", 20, false},
               {"oldest.log", 1, false},
               {"errors.index", 1, true}};
  auto time = fs::file_time_type::clock::now();
  for (const auto& file : files) {
    folder_.write("Logs/" + file.name, "");
    fs::resize_file("Logs/" + file.name, file.mebibytes << 20);
    fs::last_write_time("Logs/" + file.name, time -= std::chrono::hours(1));
  }
  logger_.CleanLog();
  for (const auto& file : files) EXPECT_EQ(fs::exists("Logs/" + file.name), file.stays) << file.name;
}

TEST_F(LoggerTest, ZipsTheFolderAndLeavesNothingBehind) {
  fs::create_directory("tmp");
  // Sends temporary files to a folder of the test, where the last check can see whether one was
  // left behind.
  setenv("TMPDIR", (folder_.path() / "tmp").c_str(), 1);
  logger_.OpenLogFile(false);
  std::optional<std::string> archives[2];
  {
    std::vector<std::jthread> callers;
    // Two calls at once must each get a complete archive of their own.
    for (auto& archive : archives) callers.emplace_back([&] { archive = logger_.ZipLogs(); });
  }
  for (const auto& archive : archives) {
    ASSERT_TRUE(archive);
    EXPECT_TRUE(archive->starts_with("PK"));
    EXPECT_THAT(*archive, HasSubstr(firstFile));
  }
  logger_.Stop();
  fs::remove_all("Logs");
  EXPECT_FALSE(logger_.ZipLogs());
  EXPECT_TRUE(fs::is_empty("tmp"));
  unsetenv("TMPDIR");
}

TEST_F(LoggerTest, GivesNoArchiveThatItsProgramCouldNotFinish) {
  // A script stands in for zip; its fourth argument is the archive. Half an archive exists here,
  // but the exit code 14 must discard it.
  const SystemCommands commands({{"zip", "echo half >\"$4\"; exit 14"}});
  EXPECT_FALSE(logger_.ZipLogs());
}

TEST_F(LoggerTest, ALogThatIsDeletedMeanwhileDoesNotSpoilTheArchive) {
  // Exit code 18 is accepted, and what was packed is handed over unchanged.
  const SystemCommands commands({{"zip", "echo all others >\"$4\"; exit 18"}});
  EXPECT_EQ(logger_.ZipLogs(), "all others\n");
}

TEST_F(LoggerTest, PackingEndsWhenItIsCalledOff) {
  const SystemCommands commands({{"zip", "touch begun; sleep 60"}});
  const auto begin = std::chrono::steady_clock::now();
  // Calls off only once the script has made its file, so the packing is surely running. Returning
  // within 50 seconds shows that its sleep of 60 was not waited for.
  EXPECT_FALSE(logger_.ZipLogs([] { return fs::exists("begun"); }));
  EXPECT_LT(std::chrono::steady_clock::now() - begin, std::chrono::seconds(50));
}

}  // namespace
