#include "web/machine/job_list.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include "model/records/printed_jobs.h"
#include "platform/clock.h"
#include "platform/settings.h"
#include "support/host/temporary_folder.h"
#include "support/host/time_zone.h"

namespace {

class JobList : public testing::Test {
 protected:
  static PrintJobRecord Job(std::int64_t start, const char* name = "") {
    PrintJobRecord job;
    job.status = PrintJobRecord::Status::completed;
    job.startTime = start;
    job.name = name;
    return job;
  }
  /// The export when these are all jobs.
  [[nodiscard]] std::string CsvOf(std::initializer_list<PrintJobRecord> jobs, int timeRange) const {
    std::string bytes;
    for (const PrintJobRecord& job : jobs) bytes += job.Bytes();
    folder_.write("printjobs6.dat", bytes);
    LoadPrintJobs();
    TWFhttpRequest request;
    request.path = "/PrintedJobs.csv";
    request.arguments = {{"time_range", std::to_string(timeRange)}};
    return TWF_HTTP_HTML_PrintJob_List().Invoke(request).body;
  }

 private:
  const TemporaryFolder folder_;
};

TEST_F(JobList, AMonthGoesFromMidnightToMidnightOfTheCalendarThatIsShown) {
  const TimeZone zone("CET-1CEST,M3.5.0,M10.5.0/3");
  const plat::TestClock clock({plat::seconds_of({2023, 11, 14}, plat::Zone::utc), 0});
  const struct {
    int month;
    const char* panelComputer;  ///< it shows UTC
    int hoursAheadAtBegin, hoursAheadAtEnd;
  } cases[] = {{1, "off", 1, 1}, {3, "off", 1, 2}, {7, "off", 2, 2}, {10, "off", 2, 1}, {7, "on", 0, 0}};

  for (const auto& [month, panelComputer, aheadAtBegin, aheadAtEnd] : cases) {
    const plat::SettingOverride computer("panel_computer", panelComputer);
    const std::int64_t begin = plat::seconds_of({2023, month}, plat::Zone::utc) - aheadAtBegin * 3600;
    const std::int64_t end = plat::seconds_of({2023, month + 1}, plat::Zone::utc) - aheadAtEnd * 3600;
    EXPECT_EQ(CsvOf({Job(begin - 1), Job(begin), Job(end), Job(end + 1)}, 12 - month),
              fmt::format("Date,Name,Meters,Duration,Ink Used,Status\r\n"
                          "01/{:02}/23 00:00,Job #2,,,0.000,\r\n01/{:02}/23 00:00,Job #1,,,0.000,\r\n",
                          month + 1, month));
  }
}

TEST_F(JobList, TheWholeExportIsInOneCharacterSet) {
  constexpr int all = 0;
  const auto holds = [](const std::string& csv, std::string_view name) {
    return csv.find(fmt::format(",\"{}\",", name)) != std::string::npos;
  };
  const std::string western = CsvOf({Job(1, "Café"), Job(2, "20 €")}, all);
  EXPECT_TRUE(holds(western, "Caf\xE9") && holds(western, "20 \x80")) << western;
  const std::string mixed = CsvOf({Job(1, "Café"), Job(2, "Ωı")}, all);
  EXPECT_TRUE(holds(mixed, "Café") && holds(mixed, "Ωı")) << mixed;
}

}  // namespace
