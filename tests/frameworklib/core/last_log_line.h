#pragma once

#include <string>

#include "frameworklib/core/log/logger.h"

/// The newest line of the log, without its channel.
inline std::string last_log_line() {
  TWFlogLine line;
  const TWFlogger& log = TWFlogger::Instance();
  if (log.LineCount() == 0 || !log.ReadLine(log.LineCount() - 1, line)) return {};
  return line.text + 1;
}
