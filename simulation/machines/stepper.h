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

/// Moves a test's clock as fast as the simulated machine and the program can follow. Each step moves the
/// clock by 5 ms and lets plant and buses follow. Then the step waits until the program's automation cycle
/// has run, for 20 ms of real time at most. Every few steps the program's other threads can catch up as well.
/// A clock that simply ran fast would let the drivers' time-outs end too early on a busy computer. Only the
/// test's thread may use a Stepper.
class Stepper {
 public:
  static constexpr int step_ms = 5;

  /// Returns how many automation cycles the program has run, or nothing while no cycle runs. Without a cycle
  /// each step waits for the program's other threads, so that the program's start can follow. Called on the
  /// thread that steps. An example:
  ///
  ///     [&]() -> std::optional<std::uint32_t> {
  ///       if (!automation.IsRunning()) return std::nullopt;
  ///       return automation.statistics.cycles.load();
  ///     }
  using Cycles = std::function<std::optional<std::uint32_t>()>;
  /// Without `cycles` there is no program that a step has to wait for.
  Stepper(plat::TestClock& clock, Machine& machine, Cycles cycles = {});
  ~Stepper();

  /// Lets this time of the test's clock pass.
  void pass(std::int64_t ms);
  /// Lets time pass until `done` returns true. Returns false when that takes longer than `limit_ms` of the
  /// test's clock.
  [[nodiscard]] bool pass_until(const std::function<bool()>& done, std::int64_t limit_ms = 60'000);

  /// Starts a thread that steps until stop() is called. So the test may call what waits for the machine, or
  /// run the panel's loop. Meanwhile pass() and pass_until() only wait, and may see the clock some steps
  /// late.
  void start();
  void stop();

  /// From now on the test's thread steps whenever it would sleep or wait for an event. So the test may call
  /// what waits for the machine, and still sees every step. While the test's thread does anything else, such
  /// as joining a thread, the clock goes on at half the speed of real time. To be called on the thread that
  /// made the clock.
  void step_on_wait();

  /// From now on the clock runs at most `times_real` times as fast as real time while an automation cycle
  /// runs. A step then waits only for this cycle, and not for other threads. This is for a test that keeps
  /// other threads busy all the time. While no cycle runs, each step still waits for the other threads.
  void keep_pace(int times_real) { shortest_step_ = std::chrono::microseconds(1000 * step_ms / times_real); }

 private:
  /// Moves the clock by one step, and waits for whatever has to follow.
  void step();
  /// Waits until all other threads sleep. Threads of a lower priority than the caller's do not count, because
  /// nothing relies on them being in time. Gives up after 80 ms of real time.
  void let_threads_catch_up();
  /// Decides whether the test's thread steps whenever it would sleep, or really sleeps. Does nothing unless
  /// step_on_wait() has been called.
  void take_waits(bool take);

  plat::TestClock& clock_;
  Machine& machine_;
  const Cycles cycles_;
  std::atomic<bool> runs_ = false;  ///< true from start() to stop(), while `thread_` steps
  plat::Thread thread_;

  /// Held during a step, because the test's thread, `thread_` and `creeper_` may all want to step.
  std::mutex step_mutex_;
  plat::ThreadWatch threads_;
  unsigned steps_ = 0;
  std::atomic<std::chrono::microseconds> shortest_step_{};  ///< in real time; 0 unless keep_pace() was called
  std::atomic<bool> has_stepped_ = false;                   ///< a step was made since `creeper_` last looked
  std::atomic<bool> steps_on_wait_ = false;                 ///< step_on_wait() was called
  plat::Thread creeper_;  ///< moves the clock slowly while the test's thread neither steps nor sleeps
};

}  // namespace sim
