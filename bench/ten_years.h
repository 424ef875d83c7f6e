/*
 * Makes the two files in memory and writes them at the end. One running time dates both jobs and
 * events, and the events are copies of a single logged record in which only the time differs.
 */
#pragma once

#include <cstdint>
#include <cstring>
#include <string>

#include "model/records/events.h"
#include "model/records/print_job_record.h"
#include "platform/clock.h"
#include "platform/files/files.h"

/// Writes 100,000 jobs and 500,000 events into a working folder that has none, spread over the ten years
/// until now.
[[nodiscard]] inline bool WriteTenYearsOfRecords() {
  // 100,000 * 5 * 630 s are 315,000,000 s, about 3,646 days.
  constexpr int jobCount = 100'000, eventsPerJob = 5, secondsPerEvent = 630;
  std::int64_t time = plat::now().seconds - std::int64_t{jobCount} * eventsPerJob * secondsPerEvent;

  PrintJobRecord job;
  job.name = "Café: a job with a name of the usual length";
  job.status = PrintJobRecord::Status::completed;
  job.printMode = 1;
  job.printedLength = 25'000;
  job.eventCount = eventsPerJob;
  job.inks.fill({"Simulated A.wf", "", 1});
  LogEvent(eventHeadsCleaning, "Heads cleaning (Soft)", "Inks: 1, 2, 3, 4, 5, 6");
  // Read back as the pattern of a record, which is why the log must have been empty before.
  std::string event = plat::read_file("events.log").value();

  std::string jobs, events;
  for (int number = 0; number < jobCount; ++number) {
    job.firstEvent = number * eventsPerJob - 1;
    job.startTime = time;
    for (int i = 0; i < eventsPerJob; ++i, time += secondsPerEvent) {
      std::memcpy(event.data(), &time, sizeof(std::int32_t));  // a record begins with its time
      events += event;
    }
    // Also the start of the next job, so the jobs follow each other without a gap.
    job.endTime = time;
    jobs += job.Bytes();
  }
  return plat::replace_file("printjobs6.dat", jobs) && plat::replace_file("events.log", events);
}
