#include "web/machine/jobs.h"

#include <gtest/gtest.h>

#include "model/records/event_list.h"
#include "model/records/print_job_record.h"
#include "support/host/temporary_folder.h"

TEST(JobEvents, FollowTheJobAndTheLog) {
  const TemporaryFolder folder;
  JobEvents events;
  const auto told = [&](int before, std::uint16_t count, std::int64_t startTime = 1) {
    PrintJobRecord job;
    job.startTime = startTime;
    job.firstEvent = before;
    job.eventCount = count;
    std::string descriptions;
    for (const EventLogRecord& event : events.Of(job)) descriptions += event.description;
    return descriptions;
  };
  for (const char* description : {"a", "b", "c"}) EventList::LogEvent(1, description, "");

  EXPECT_EQ(told(-1, 2), "ab");
  EXPECT_EQ(told(-2, 2), "a");
  EXPECT_EQ(told(0, 1), "b");
  EXPECT_EQ(told(0, 3), "bc");
  EventList::LogEvent(1, "d", "");
  EXPECT_EQ(told(0, 3), "bcd");
  folder.write("events.log", "");
  EXPECT_EQ(told(0, 3), "bcd") << "polling reads no file";

  for (const char* description : {"e", "f", "g", "h"}) EventList::LogEvent(1, description, "");
  EXPECT_EQ(told(0, 3, 2), "fgh") << "of another job in the same place, after a restore";
}
