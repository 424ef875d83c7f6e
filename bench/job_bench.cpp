// How long a job leaves the machine standing between two moves: from the end of one command's wait to its
// next command, as a thread that watches the log sees it in real time. The yardstick is 20 ms. It also
// holds while ten years of records are read flat out over the web, and so does the panel's: a page within a
// frame of the screen (16 ms).

#include <fmt/format.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <optional>
#include <string_view>
#include <thread>
#include <vector>

#include "frameworklib/core/log/logger.h"
#include "frameworklib/ui/panel/page.h"
#include "frameworklib/ui/panel/panel.h"
#include "model/job_state.h"
#include "model/parameters.h"
#include "platform/process.h"
#include "support/test_program.h"
#include "ten_years.h"

namespace {

using std::chrono::steady_clock;

double MsSince(steady_clock::time_point begin) {
  return std::chrono::duration<double, std::milli>(steady_clock::now() - begin).count();
}

/// ms, until the job's last swathe.
std::vector<double> WatchGaps(int swathes, const std::stop_token& stop) {
  const TWFlogger& log = TWFlogger::Instance();
  std::vector<double> gaps;
  std::optional<steady_clock::time_point> done;
  for (std::uint32_t number = log.LineCount(); PrintedSwathes < swathes && !stop.stop_requested();) {
    TWFlogLine line;
    if (number == log.LineCount() || !log.ReadLine(number, line)) continue;
    ++number;
    const std::string_view text = line.text;
    if (text.ends_with("_POSITION = DONE")) done = steady_clock::now();
    if (done && text.starts_with(" Executing")) {
      gaps.push_back(MsSince(*done));
      done.reset();
    }
  }
  return gaps;
}

/// ms from asking the panel for the list of printed jobs until it has drawn it; again and again.
std::vector<double> WatchPanel(TestProgram& program, const std::stop_token& stop) {
  const auto list = std::ranges::find(TWFpage::All(), "Info_PrintedJobs", &TWFpage::Name);
  std::vector<double> times;
  while (!stop.stop_requested()) {
    const auto asked = steady_clock::now();
    program.OnPanel([&] { ThePanel->DisplayPage(*list); });
    times.push_back(MsSince(asked));
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
  }
  return times;
}

/// Fetches a path again and again, while it lives.
class Reader {
 public:
  Reader(const TestProgram& program, std::string_view path)
      : address_(fmt::format("http://simulator:simulator@127.0.0.1:{}/{}", program.WebPort(), path)) {}

 private:
  const std::string address_;
  const std::jthread thread_{[this](const std::stop_token& stop) {
    while (!stop.stop_requested())
      EXPECT_TRUE(plat::run({"curl", "-sf", "-o", "/dev/null", address_}).succeeded());
  }};
};

void Report(const char* what, const char* circumstances, std::vector<double> times, double limit) {
  ASSERT_FALSE(times.empty());
  std::ranges::sort(times);
  std::printf("%s, %s: median of %zu %.3f ms, longest %.3f ms (at most %.0f)\n", what, circumstances,
              times.size(), times[times.size() / 2], times.back(), limit);
  EXPECT_LT(times.back(), limit);
}

void Measure(TestProgram& program, const char* circumstances) {
  const int swathes = PrintedSwathes + 20;
  std::vector<double> gaps, pages;
  {
    const std::jthread job([&](const std::stop_token& stop) { gaps = WatchGaps(swathes, stop); });
    const std::jthread panel([&](const std::stop_token& stop) { pages = WatchPanel(program, stop); });
    ASSERT_TRUE(program.RunUntil([=] { return PrintedSwathes >= swathes; }, 600'000));
  }
  Report("a job's next command", circumstances, gaps, 20);
  Report("a page of the panel", circumstances, pages, 16);
}

TEST(Job, GivesItsNextCommandAtOnceAlsoWhileRecordsAreRead) {
  TestProgram program(12);
  ASSERT_TRUE(WriteTenYearsOfRecords());
  ASSERT_TRUE(program.StartAndHome());
  Parm("TestWidth").SetInt(100);
  Parm("TestLength").SetInt(20'000);
  Parm("InkSupply.Spitting.OnPrintEnable").SetInt(0);
  program.Give(ID_FULLDENSITY);
  ASSERT_TRUE(program.RunUntil([] { return PrintedSwathes == 1; }));

  Measure(program, "alone");
  const Reader jobs(program, "PrintedJobs.csv?time_range=0"), events(program, "xml/events");
  Measure(program, "while all jobs and events are exported");
}

}  // namespace
