#pragma once

#include <chrono>
#include <future>

#include "platform/clock.h"

/// Calls what sleeps on the test's clock, on another thread, and moves the clock until it has returned.
auto WhileTimePasses(plat::TestClock& clock, auto call) {
  auto result = std::async(std::launch::async, call);
  while (result.wait_for(std::chrono::milliseconds(1)) != std::future_status::ready) clock.advance_ms(20);
  return result.get();
}
