#pragma once

#include <boost/date_time/posix_time/ptime.hpp>
#include <cstdint>
#include <string>
#include <utility>

#include "corelib/object.h"

namespace tw::log {

/// One message of the log, with the time and the place in the source code where it was logged. The program
/// decides what the two texts and the level mean, because it both logs the messages and connects the sinks
/// that get them.
struct Message : Object {
  Message(std::string text1, std::string text2, std::uint32_t level, boost::posix_time::ptime time,
          std::string file, int line, std::string function)
      : text1(std::move(text1)),
        text2(std::move(text2)),
        level(level),
        time(time),
        function(std::move(function)),
        file(std::move(file)),
        line(line) {}

  const std::string text1;
  const std::string text2;
  const std::uint32_t level;
  const boost::posix_time::ptime time;  ///< local time
  const std::string function;
  const std::string file;
  const int line;
};

}  // namespace tw::log
