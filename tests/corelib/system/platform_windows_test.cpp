#include "corelib/system/platform_windows.h"

#include <gmock/gmock.h>
#include <sched.h>
#include <sys/resource.h>
#include <unistd.h>

#include <thread>

#include "corelib/system/message_box.h"
#include "corelib/text.h"
#include "platform/clock.h"
#include "platform/files/files.h"
#include "platform/host.h"
#include "support/eventually.h"
#include "support/host/temporary_folder.h"

namespace {

using namespace tw::system;
using tw::text::wide_to_utf8;

TEST(Platform, NamesFoldersWithBackslashes) {
  const TemporaryFolder folder;
  EXPECT_TRUE(platform().getExecutableFolder().ends_with(L"\\bin\\"));
  EXPECT_TRUE(plat::file_exists(wide_to_utf8(platform().executableFilePath(L"corelib_tests"))));
  setenv("XDG_CONFIG_HOME", "/home/ä/settings", 1);
  EXPECT_EQ(platform().getAppDataFolder(), L"\\home\\ä\\settings");
  unsetenv("XDG_CONFIG_HOME");
  unsetenv("HOME");
  EXPECT_TRUE(platform().getAppDataFolder().ends_with(L"\\.config")) << "as of a system service";

  for (const std::wstring place : {L"", L"C:\\"}) {
    const std::wstring name = platform().getTempFileName(place);
    EXPECT_TRUE(name.starts_with(place.empty() ? platform().getTempFolder() : place));
    EXPECT_EQ(plat::read_file(wide_to_utf8(name)), "");
    plat::remove_file(wide_to_utf8(name));
  }
  EXPECT_EQ(platform().getTempFileName(L"Q:\\"), L"");
  EXPECT_EQ(platform().getTempFileName(L"missing"), L"");
  EXPECT_FALSE(platform().openFile("missing", "rb"));
  EXPECT_EQ(platform().getLastErrorText(), "No such file or directory");

  EXPECT_EQ(join_windows_path(L"C:/a", L"ä/c"), L"C:\\a\\ä\\c");
  EXPECT_EQ(normalize_folder(L"a/b", true), L"a\\b\\");
  EXPECT_EQ(normalize_folder(L"a/", true), L"a\\");
  EXPECT_EQ(normalize_folder(L"", true), L"");
}

TEST(Platform, FormatsByteSizesWithoutRoundingUp) {
  const std::pair<std::uint64_t, const char*> cases[] = {
      {0, "0 byte"},
      {1023, "1023 byte"},
      {1024, "1.00 KB"},
      {1536, "1.50 KB"},
      {10239, "9.99 KB"},
      {10240, "10.0 KB"},
      {102400, "100 KB"},
      {1023999, "999 KB"},
      {1024000, "0.97 MB"},
      {1048576, "1.00 MB"},
      {1ull << 40, "1.00 TB"},
      {(5ull << 30) + 123, "5.00 GB"},
      {999ull << 50, "999 PB"},
      {1000ull << 50, "0.97 EB"},
      {~0ull, "15.99 EB"},
  };
  for (const auto& [bytes, text] : cases) EXPECT_EQ(IPlatform::formatByteSize(bytes), text);
}

TEST(Platform, MeasuresTheProcessOverAllProcessors) {
  plat::TestClock clock;
  const std::int64_t before = *plat::processor_ticks();
  PlatformWindows platform;
  EXPECT_EQ(platform.getCpuUsage(), std::nullopt);

  constexpr int busy_ms = 100;
  const std::int64_t enough = *plat::processor_ticks() + busy_ms * 10'000;
  while (*plat::processor_ticks() < enough) continue;
  const double start = platform.getMilliseconds();
  clock.advance_ms(busy_ms);
  clock.set_wall({0, 0});
  EXPECT_NEAR(platform.getMilliseconds() - start, busy_ms, 0.001);
  const int percent = platform.getCpuUsage().value();
  EXPECT_GE(percent, 100 / platform.processorCount());
  EXPECT_LE(percent, (*plat::processor_ticks() - before) / 10'000 / platform.processorCount());
  EXPECT_EQ(platform.getCpuUsage(), percent);

  // Whoever finds that time has passed finds an hour, of which the process was busy for nothing.
  const auto ask = [&] {
    for (int i = 0; i < 2000; ++i) {
      clock.advance_ms(3'600'000);
      ASSERT_EQ(platform.getCpuUsage(), 0);
    }
  };
  std::jthread other(ask);
  ask();
  other.join();

  const std::size_t memory = platform.getMemoryUsage().value();
  const std::vector<char> more(64 << 20);
  EXPECT_GE(platform.getMemoryUsage(), memory + more.size() / 2);
}

TEST(Platform, KnowsThreadsAndProcesses) {
  std::jthread([] {
    const std::uint32_t id = platform().getCurrentThreadId();
    EXPECT_NE(id, platform().getCurrentProcessId());
    for (const auto& [level, policy] :
         {std::pair<int, int>{7, SCHED_OTHER}, {priority_lowest, SCHED_BATCH}, {priority_idle, SCHED_IDLE}}) {
      const bool is_set = platform().setThreadPriority(id, level);
      EXPECT_TRUE(is_set || getpriority(PRIO_PROCESS, 0) > 0) << "only a process started nice may be refused";
      EXPECT_EQ(sched_getscheduler(0), policy);
    }
  }).join();
  for (const std::uint32_t none : {0u, 0x7FFFFFFFu, 0xFFFFFFFFu}) {
    EXPECT_FALSE(platform().setThreadPriority(none, priority_normal));
    EXPECT_FALSE(platform().isProcessAlive(none));
  }
  EXPECT_TRUE(platform().isProcessAlive(getppid()));
  EXPECT_TRUE(is_process_running("CORELIB_TESTS.exe"));
  EXPECT_EQ(to_windows_priority(priority_idle), -15);
  EXPECT_EQ(to_windows_priority(-1), 0);
}

TEST(Platform, LoadsALibraryFromWhereItIsToldOnly) {
  const TemporaryFolder folder;
  for (const char* name : {"probe_module.so", "libc.so.6", "", "Q:\\x.so"}) {
    EXPECT_FALSE(platform().loadLibrary(name)) << name;
  }
  ASSERT_TRUE(plat::copy_file(wide_to_utf8(platform().executableFilePath(L"probe_module.so")), "here.so"));
  IPlatform::Library library = platform().loadLibrary("here.so");
  ASSERT_TRUE(library);
  EXPECT_EQ(reinterpret_cast<int (*)()>(platform().getProcAddress(library, "probe_answer"))(), 42);
  EXPECT_EQ(platform().getProcAddress(library, "other"), nullptr);
  EXPECT_NE(platform().freeLibrary(std::move(library)), 0);
}

TEST(Platform, ExecutesWithoutAShell) {
  const TemporaryFolder folder;
  EXPECT_TRUE(platform().execute("touch", "\"a b\" c;d $(e)", 1, true));
  for (const char* name : {"a b", "c;d", "$(e)"}) EXPECT_TRUE(plat::file_exists(name)) << name;
  EXPECT_TRUE(platform().execute("false", "", 1, true));
  EXPECT_FALSE(platform().execute("touch f", "", 1, true));
  EXPECT_FALSE(platform().execute("C:\\a b", "", 1, false));
  EXPECT_TRUE(platform().execute("touch", "later", 0, false));
  EXPECT_TRUE(Eventually([] { return plat::file_exists("later"); }));
}

TEST(Platform, KnowsContentTypes) {
  std::string text = "old";
  EXPECT_FALSE(platform().getMimeType("css", text) || platform().getMimeType(".no-such", text));
  EXPECT_FALSE(platform().getMimeExtension("text/xyz", text) || platform().getMimeExtension("text/", text));
  EXPECT_EQ(text, "old");
  EXPECT_TRUE(platform().getMimeType(".HTML", text));
  EXPECT_EQ(text, "text/html");
  EXPECT_TRUE(platform().getMimeExtension(text, text));
  EXPECT_EQ(text, ".html");
  if (!plat::file_exists("/etc/mime.types")) GTEST_SKIP() << "this computer has no list of content types";
  EXPECT_TRUE(platform().getMimeType(".Jpg", text));
  EXPECT_EQ(text, "image/jpeg");
  EXPECT_TRUE(platform().getMimeExtension("Image/PNG", text));
  EXPECT_EQ(text, ".png");
}

TEST(Platform, ShowsMessagesThroughItsHook) {
  testing::internal::CaptureStderr();
  platform().showErrorMessage("no screen");
  EXPECT_EQ(testing::internal::GetCapturedStderr(), "Error: no screen\n");

  static std::vector<std::tuple<MessageKind, std::string, std::string>> shown;
  message_box = [](MessageKind kind, std::string_view caption, std::string_view text) {
    shown.emplace_back(kind, caption, text);
  };
  platform().showErrorMessage("bad");
  platform().showInfoMessage("good");
  message_box = nullptr;
  EXPECT_THAT(shown, testing::ElementsAre(std::tuple(MessageKind::error, "Error", "bad"),
                                          std::tuple(MessageKind::information, "", "good")));
}

}  // namespace
