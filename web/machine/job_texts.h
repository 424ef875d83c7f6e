#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "model/records/print_job_record.h"

// These functions turn the record of a job into texts and figures for the web. An unknown status or direction
// has an empty text.

[[nodiscard]] std::string_view JobStatusText(PrintJobRecord::Status status);
[[nodiscard]] std::string_view JobDirectionText(PrintJobRecord::Direction direction);
/// Returns the first error of the job: its code and its two sub-codes, with `separator` between them.
[[nodiscard]] std::string JobErrorText(const PrintJobRecord& job, std::string_view separator = ",");
/// Returns the seconds from `start` to `end`, or 0 when `end` is not later than `start` or `start` is
/// negative. Both are times in seconds since 1970.
[[nodiscard]] constexpr std::int64_t SecondsFrom(std::int64_t start, std::int64_t end) {
  return start >= 0 && end > start ? end - start : 0;
}
/// Returns a duration as text, like "01:02:03". The text for a day or more begins with the number of days.
[[nodiscard]] std::string JobDurationText(std::int64_t seconds);

/// Returns true for an entry of the job list that stands for the time between two jobs.
[[nodiscard]] inline bool IsIdleEntry(const PrintJobRecord& job) {
  return job.printMode == 0;
}
[[nodiscard]] inline double PrintedMetres(const PrintJobRecord& job) {
  return job.printedLength / 1000.0;
}
