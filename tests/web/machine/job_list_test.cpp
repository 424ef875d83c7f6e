#include "web/machine/job_list.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include "model/records/printed_jobs.h"
#include "platform/clock.h"
#include "platform/settings.h"
#include "support/host/temporary_folder.h"
#include "support/host/time_zone.h"

TEST(JobList, AMonthGoesFromMidnightToMidnightOfTheCalendarThatIsShown) {
  const TemporaryFolder folder;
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
    std::string jobs;
    for (const std::int64_t start : {begin - 1, begin, end, end + 1}) {
      PrintJobRecord job;
      job.status = PrintJobRecord::Status::completed;
      job.startTime = start;
      jobs += job.Bytes();
    }
    folder.write("printjobs6.dat", jobs);
    LoadPrintJobs();

    TWFhttpRequest request;
    request.path = "/PrintedJobs.csv";
    request.arguments = {{"time_range", std::to_string(12 - month)}};
    EXPECT_EQ(TWF_HTTP_HTML_PrintJob_List().Invoke(request).body,
              fmt::format("Date,Name,Meters,Duration,Ink Used,Status\r\n"
                          "01/{:02}/23 00:00,Job #2,,,0.000,\r\n01/{:02}/23 00:00,Job #1,,,0.000,\r\n",
                          month + 1, month));
  }
}
