// How long a job leaves the machine standing between two moves: from the end of one command's wait to its
// next command, as a thread that watches the log sees it in real time. The yardstick is 20 ms.

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <optional>
#include <string_view>
#include <thread>
#include <vector>

#include "frameworklib/core/log/logger.h"
#include "model/job_state.h"
#include "model/parameters.h"
#include "support/test_program.h"

namespace {

using std::chrono::steady_clock;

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
      gaps.push_back(std::chrono::duration<double, std::milli>(steady_clock::now() - *done).count());
      done.reset();
    }
  }
  return gaps;
}

TEST(Job, GivesItsNextCommandAtOnce) {
  constexpr int swathes = 20;
  constexpr double yardstickMs = 20;
  TestProgram program(12);
  ASSERT_TRUE(program.StartAndHome());
  Parm("TestWidth").SetInt(100);
  Parm("InkSupply.Spitting.OnPrintEnable").SetInt(0);
  program.Give(ID_FULLDENSITY);
  ASSERT_TRUE(program.RunUntil([] { return PrintedSwathes == 1; }));

  std::vector<double> gaps;
  {
    const std::jthread watcher([&](const std::stop_token& stop) { gaps = WatchGaps(swathes, stop); });
    ASSERT_TRUE(program.RunUntil([] { return PrintedSwathes >= swathes; }, 600'000));
  }
  ASSERT_FALSE(gaps.empty());
  std::ranges::sort(gaps);
  std::printf("%zu gaps: median %.3f ms, longest %.3f ms (yardstick %.0f ms)\n", gaps.size(),
              gaps[gaps.size() / 2], gaps.back(), yardstickMs);
  EXPECT_LT(gaps.back(), yardstickMs);
}

}  // namespace
