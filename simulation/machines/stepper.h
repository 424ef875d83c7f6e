#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <functional>
#include <mutex>
#include <optional>

#include "platform/clock.h"
#include "platform/threads/thread.h"
#include "platform/threads/thread_watch.h"
#include "simulation/machines/machine.h"

namespace sim {

/// Moves a test's clock as fast as a machine and the program can follow: by 5 ms when plant, buses and a
/// running cycle have each had a turn, or after 20 real ms; and every few steps it lets all other threads
/// catch up. A clock that merely runs fast would trip the drivers' time-outs on a busy computer. Belongs to
/// the test's thread.
class Stepper {
 public:
  static constexpr int step_ms = 5;

  /// Counts the program's automation cycles; none while no cycle runs, when each step waits for all other
  /// threads, so that the program's start can follow. Called on the thread that steps:
  ///
  ///     [&]() -> std::optional<std::uint32_t> {
  ///       if (!automation.IsRunning()) return std::nullopt;
  ///       return automation.statistics.cycles.load();
  ///     }
  using Cycles = std::function<std::optional<std::uint32_t>()>;
  /// Without `cycles` there is no program to wait for.
  Stepper(plat::TestClock& clock, Machine& machine, Cycles cycles = {});
  ~Stepper();

  void pass(std::int64_t ms);
  /// False when `done` does not hold after `limit_ms` of the test's clock.
  [[nodiscard]] bool pass_until(const std::function<bool()>& done, std::int64_t limit_ms = 60'000);

  /// From start() to stop() a thread of its own steps, so that the test may call what waits for the machine,
  /// or run the panel's loop. The two above then only wait, and may see the clock some steps late.
  void start();
  void stop();

  /// From now on the test's thread steps whenever it would sleep or wait for an event, so it may call what
  /// waits for the machine and still sees every step. While it does anything else, as joining a thread, the
  /// clock creeps on at half the real speed. For the thread that made the clock.
  void step_on_wait();

  /// From now on the clock runs at most that many times as fast as real time, and steps wait for running
  /// cycles alone: for a test that keeps other threads busy all the time.
  void keep_pace(int times_real) { shortest_step_ = std::chrono::microseconds(1000 * step_ms / times_real); }

 private:
  void step();
  void let_threads_catch_up();
  void take_waits(bool take);

  plat::TestClock& clock_;
  Machine& machine_;
  const Cycles cycles_;
  std::atomic<bool> runs_ = false;
  plat::Thread thread_;

  std::mutex step_mutex_;
  plat::ThreadWatch threads_;
  unsigned steps_ = 0;
  std::atomic<std::chrono::microseconds> shortest_step_{};  ///< of real time; 0 while steps wait for threads
  std::atomic<bool> has_stepped_ = false;
  std::atomic<bool> steps_on_wait_ = false;
  plat::Thread creeper_;
};

}  // namespace sim
