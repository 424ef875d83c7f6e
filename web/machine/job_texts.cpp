#include "web/machine/job_texts.h"

#include <fmt/format.h>

#include <span>

#include "frameworklib/core/utilities.h"

namespace {

/// Returns the text with this index, or an empty text when there is none.
std::string_view TextAt(std::span<const std::string_view> texts, int index) {
  return index >= 0 && index < std::ssize(texts) ? texts[index] : "";
}

}  // namespace

std::string_view JobStatusText(PrintJobRecord::Status status) {
  static constexpr std::string_view texts[] = {"in progress...", "completed", "terminated from RIP",
                                               "terminated from printer", "error"};
  return TextAt(texts, static_cast<int>(status));
}

std::string_view JobDirectionText(PrintJobRecord::Direction direction) {
  static constexpr std::string_view texts[] = {"Uni", "Bidi", "SmartBidi"};
  return TextAt(texts, static_cast<int>(direction));
}

std::string JobErrorText(const PrintJobRecord& job, std::string_view separator) {
  return fmt::format("{1}{0}{2}{0}{3}", separator, job.error[0], job.error[1], job.error[2]);
}

std::string JobDurationText(std::int64_t seconds) {
  // The duration is written like the time of day in the first hours of 1970. Local time would add the hours
  // of the time zone.
  constexpr bool utc = true;
  return TIME_Format(seconds < 24 * 3600 ? timeOfDay : timeDuration, seconds, 0, utc);
}
