// How long a job leaves the machine standing between two moves: from the end of one command's wait to its
// next command, as a thread that watches the log sees it in real time. The limit is 20 ms. It also
// holds while ten years of records are read flat out over the web, and so does the panel's: a page within a
// frame of the screen (16 ms).

#include <fmt/format.h>

#include <algorithm>
#include <chrono>
#include <string>
#include <string_view>
#include <thread>
#include <vector>

#include "figures.h"
#include "frameworklib/core/log/logger.h"
#include "frameworklib/ui/panel/page.h"
#include "frameworklib/ui/panel/panel.h"
#include "model/parameters.h"
#include "model/words/job_state.h"
#include "platform/processes/process.h"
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
  constexpr steady_clock::time_point never;
  steady_clock::time_point done = never;
  for (std::uint32_t number = log.LineCount(); PrintedSwathes < swathes && !stop.stop_requested();) {
    TWFlogLine line;
    if (number == log.LineCount() || !log.ReadLine(number, line)) {
      // The machine's time waits for threads that work.
      std::this_thread::sleep_for(std::chrono::microseconds(50));
      continue;
    }
    ++number;
    const std::string_view text = line.text;
    if (text.ends_with("_POSITION = DONE")) done = steady_clock::now();
    if (done != never && text.starts_with(" Executing")) {
      gaps.push_back(MsSince(done));
      done = never;
    }
  }
  return gaps;
}

/// ms from asking the panel for the list of printed jobs until it has drawn it; again and again.
std::vector<double> WatchPanel(TestProgram& program, const std::stop_token& stop) {
  const auto list = std::ranges::find(TWFpage::All(), "Info_PrintedJobs", &TWFpage::Name);
  program.OnPanel([&] { ThePanel->DisplayPage(*list); });  // its pictures are loaded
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

void ReportLongest(const std::string& what, std::vector<double> times, double limit) {
  ASSERT_FALSE(times.empty());
  Report(what, Quantile(times, 1), "ms", {Limit::under, limit},
         fmt::format("median of {}: {:.3f} ms", times.size(), Quantile(times, 0.5)));
}

void Measure(TestProgram& program, const std::string& circumstances) {
  const int swathes = PrintedSwathes + 80;
  std::vector<double> gaps, pages;
  {
    const std::jthread job([&](const std::stop_token& stop) { gaps = WatchGaps(swathes, stop); });
    const std::jthread panel([&](const std::stop_token& stop) { pages = WatchPanel(program, stop); });
    ASSERT_TRUE(program.RunUntil([=] { return PrintedSwathes >= swathes; }, 600'000));
  }
  ReportLongest("the longest gap between two commands of a job" + circumstances, gaps, 20);
  ReportLongest("the longest wait for a page of the panel" + circumstances, pages, 16);
}

TEST(Job, GivesItsNextCommandAtOnceAlsoWhileRecordsAreRead) {
  TestProgram program(12);
  ASSERT_TRUE(WriteTenYearsOfRecords());
  ASSERT_TRUE(program.StartAndHome());
  Parm("TestWidth").SetInt(100);
  Parm("TestLength").SetInt(100'000);
  Parm("InkSupply.Spitting.OnPrintEnable").SetInt(0);
  program.Give(ID_FULLDENSITY);
  ASSERT_TRUE(program.RunUntil([] { return PrintedSwathes == 1; }));

  Measure(program, "");
  // On a clock that rushes, the cycle would work all the time, ahead of panel and web server, and a thread
  // that is held up for a few ms would miss its device's answer.
  program.time.keep_pace(100);
  const Reader jobs(program, "PrintedJobs.csv?time_range=0"), events(program, "xml/events");
  Measure(program, ", during exports");
}

}  // namespace
