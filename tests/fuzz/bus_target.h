#pragma once

#include <chrono>
#include <cstdint>
#include <thread>

#include "frameworklib/automation/bus/bus.h"
#include "frameworklib/core/log/logger.h"
#include "fuzz/fuzz_target.h"
#include "platform/clock.h"
#include "support/test_app.h"

/// For the readers of a bus, whose pauses take no time here.
class BusTarget : public FuzzTarget {
 protected:
  BusTarget() {
    clock_.on_wait([this] { clock_.advance_ms(250); });
  }

  /// Connects the bus, and runs cycles on what has arrived once its thread has read all. False when it did
  /// not connect. Either way it is disconnected afterwards.
  static bool RunBus() {
    std::uint32_t line = TWFlogger::Instance().LineCount();
    const bool connected = TheBus.Connect({});
    while (connected && !HasThreadEnded(line)) std::this_thread::sleep_for(std::chrono::microseconds(100));
    for (int cycle = 0; connected && cycle < 3; ++cycle) TheBus.ReceivePDOs();
    TheBus.Disconnect();
    return connected;
  }

  TestApp app;

 private:
  /// By the log from `line` on, which is moved past what was read.
  static bool HasThreadEnded(std::uint32_t& line) {
    const TWFlogger& log = TWFlogger::Instance();
    for (TWFlogLine read; line < log.LineCount() && log.ReadLine(line, read); ++line) {
      if (std::string_view(read.text) == " Callback Thread ended.") return true;
    }
    return false;
  }

  plat::TestClock clock_;
};
