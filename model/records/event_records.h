#pragma once

#include <cstdint>
#include <string>

/// One entry of the event log, "events.log".
struct EventLogRecord {
  std::int32_t time = 0;      ///< s since 1970
  std::int32_t duration = 0;  ///< s, 0 = none
  float position = 0;         ///< the media counter at the event, in m; 0 = none
  std::uint8_t code = 0;      ///< an EventCode, or the code of an EventReason
  std::string description{};  ///< the file keeps 37 bytes
  std::string notes{};        ///< the file keeps 76 bytes

  bool operator==(const EventLogRecord&) const = default;
};

/// One of the reasons that the operator can choose from when he is asked why the machine has stood still.
struct EventReason {
  std::uint8_t code = 0;         ///< 0 = this entry of the table of reasons is not in use
  bool remarksRequired = false;  ///< the operator also has to type a remark
  std::string description{};     ///< the file keeps 37 bytes

  bool operator==(const EventReason&) const = default;
};
