/*
 * Lets a separate probe program fault in a named way and checks what it leaves behind. crash()
 * starts the probe in a temporary folder, expects it to exit with code 3, and returns the lines of
 * screen.txt together with the text of the log files. One parameterized test holds these against a
 * table of faults, and two single tests cover a probe without memory and one whose report
 * callbacks fault too. The faults happen in a child process, so the test program outlives them.
 */
#include "frameworklib/core/crash.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <filesystem>
#include <ostream>

#include "platform/files/files.h"
#include "platform/processes/process.h"
#include "platform/processes/program.h"
#include "platform/text.h"
#include "support/host/temporary_folder.h"

using testing::HasSubstr;
using testing::MatchesRegex;

namespace {

struct Crashed {
  std::vector<std::string> screen;
  std::string log;
};

/// Lets the probe program crash in the given way.
Crashed crash(const char* fault) {
  // The probe opens screen.txt by a relative name, and the listing of the logs below is relative
  // too, so the folder has to exist before the probe starts.
  const TemporaryFolder folder;
  const std::filesystem::path probe =
      std::filesystem::path(plat::program_path()).parent_path() / "crash_probe";
  const plat::RunResult result = plat::run({probe, fault});
  EXPECT_EQ(result.outcome, plat::RunResult::Outcome::exited);
  // Only expected, not asserted, so that the files are still read and the log can explain the
  // failure.
  EXPECT_EQ(result.exit_code, 3);
  Crashed crashed{plat::text_lines(folder.read("screen.txt")), {}};
  for (const plat::FileEntry& file : plat::list_files("Logs/*.log"))
    crashed.log += folder.read("Logs/" + file.name);
  return crashed;
}

struct Case {
  // Must be a key of the probe's table, as the probe looks it up with at().
  const char* fault;
  const char* text;
  const char* next;  ///< what the line after it matches
};

// GoogleTest finds this by its name and shows the fault instead of the raw bytes of the pointers.
void PrintTo(const Case& example, std::ostream* out) {
  *out << example.fault;
}

class CrashTest : public testing::TestWithParam<Case> {};

TEST_P(CrashTest, LeavesCallStackInLogAndOnScreen) {
#ifdef __SANITIZE_THREAD__
  // The comparison needs a std::string, since two char pointers would be compared by address.
  if (GetParam().fault == std::string("logging")) GTEST_SKIP() << "may stop in the sanitizer with its locks";
#endif
  const Crashed crashed = crash(GetParam().fault);
  ASSERT_GE(crashed.screen.size(), 2u) << crashed.log;
  EXPECT_EQ(crashed.screen[0], std::string(" FATAL ERROR: ") + GetParam().text);
  // The pattern has to match the whole line, hence the leading blanks; a frame counts only with
  // its function name and line number.
  EXPECT_THAT(crashed.screen[1], MatchesRegex(GetParam().next));
  // Bounds the report of an endless recursion, whose stack holds far more frames.
  EXPECT_LE(crashed.screen.size(), 99u);
  EXPECT_THAT(crashed.log, HasSubstr("TWF:  local mode\r\n"));
  for (const std::string& line : crashed.screen) EXPECT_THAT(crashed.log, HasSubstr("TWF: " + line + "\r\n"));
}

INSTANTIATE_TEST_SUITE_P(
    Faults, CrashTest,
    testing::Values(Case{"write", "EXCEPTION_ACCESS_VIOLATION (WRITE)", "     .*writeToNull\\(\\):[0-9]+"},
                    Case{"read", "EXCEPTION_ACCESS_VIOLATION (READ)", "     .*readFromNull\\(\\):[0-9]+"},
                    Case{"call", "EXCEPTION_ACCESS_VIOLATION (READ)", "     .*callNull\\(\\):[0-9]+"},
                    Case{"divide", "EXCEPTION_INT_DIVIDE_BY_ZERO", "     .*divideByZero\\(\\):[0-9]+"},
                    Case{"overflow", "EXCEPTION_STACK_OVERFLOW", "     .*recurse\\(int\\).*:[0-9]+"},
                    Case{"overflow of a thread", "EXCEPTION_STACK_OVERFLOW",
                         "     .*recurse\\(int\\).*:[0-9]+"},
                    Case{"abort", "EXCEPTION_UNKNOWN", "     .*giveUp\\(\\):[0-9]+"},
                    Case{"exception", "EXCEPTION_UNKNOWN", " std::runtime_error: no ink"},
                    Case{"pure virtual", "EXCEPTION_UNKNOWN", "     .*callPureVirtual\\(\\):[0-9]+"},
                    Case{"no descriptors", "EXCEPTION_UNKNOWN", "     .*giveUp\\(\\):[0-9]+"},
                    Case{"write while others log", "EXCEPTION_ACCESS_VIOLATION (WRITE)",
                         "     .*writeToNull\\(\\):[0-9]+"},
                    Case{"loading a library", "EXCEPTION_UNKNOWN", "     startUp\\(\\):[0-9]+"},
                    Case{"logging", "EXCEPTION_UNKNOWN", "    .*"}),
    [](const auto& info) {
      // Test names take no blanks: "overflow of a thread" becomes "overflow_of_a_thread".
      std::string name = info.param.fault;
      std::ranges::replace(name, ' ', '_');
      return name;
    });

TEST(CrashTest, NeedsNeitherMemoryNorThreads) {
#ifdef __SANITIZE_ADDRESS__
  GTEST_SKIP() << "the sanitizer ends a program that has no memory left";
#endif
  const Crashed crashed = crash("no memory");
  ASSERT_GE(crashed.screen.size(), 3U) << crashed.log;
  EXPECT_EQ(crashed.screen[0], " FATAL ERROR: EXCEPTION_UNKNOWN");
  // The text of the probe's own exception needs memory as well, so bad_alloc arrives in its place.
  EXPECT_THAT(crashed.screen[1], HasSubstr("bad_alloc"));
  EXPECT_THAT(crashed.log, HasSubstr(crashed.screen.back()));
}

// The callback and the screen fault as well.
TEST(CrashTest, FaultsOfTheReportItselfDoNotStopIt) {
  // Only the log is looked at, because the screen callback of this fault aborts instead of writing
  // lines.
  EXPECT_THAT(crash("faulty report").log, HasSubstr("writeToNull():"));
}

}  // namespace
