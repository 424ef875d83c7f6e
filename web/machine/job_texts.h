#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "model/records/print_job_record.h"

// How the web tells of a job. A value that has no name gives an empty text.

[[nodiscard]] std::string_view JobStatusText(PrintJobRecord::Status status);
[[nodiscard]] std::string_view JobDirectionText(PrintJobRecord::Direction direction);
/// Code and sub-codes.
[[nodiscard]] std::string JobErrorText(const PrintJobRecord& job, std::string_view separator = ",");
/// 0 unless `end` is later than `start`.
[[nodiscard]] constexpr std::int64_t SecondsFrom(std::int64_t start, std::int64_t end) {
  return start >= 0 && end > start ? end - start : 0;
}
/// "01:02:03", and with days from one day on.
[[nodiscard]] std::string JobDurationText(std::int64_t seconds);

/// True for a record of the time between two jobs.
[[nodiscard]] inline bool IsIdleEntry(const PrintJobRecord& job) {
  return job.printMode == 0;
}
[[nodiscard]] inline double PrintedMetres(const PrintJobRecord& job) {
  return job.printedLength / 1000.0;
}
