#pragma once

#include <cstdint>
#include <string>

/// One entry of "events.log".
struct EventLogRecord {
  std::int32_t time = 0;      ///< s since 1970
  std::int32_t duration = 0;  ///< s, 0 = none
  float position = 0;         ///< m of media, 0 = none
  std::uint8_t code = 0;      ///< an EventCode, or that of a reason
  std::string description{};  ///< the file keeps 37 bytes
  std::string notes{};        ///< the file keeps 76 bytes

  bool operator==(const EventLogRecord&) const = default;
};

/// One of the reasons for a standstill that the operator chooses from.
struct EventReason {
  std::uint8_t code = 0;  ///< 0 = the entry is not in use
  bool remarksRequired = false;
  std::string description{};  ///< the file keeps 37 bytes

  bool operator==(const EventReason&) const = default;
};
