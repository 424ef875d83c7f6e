#include "simulation/machines/stepper.h"

#include <algorithm>
#include <chrono>
#include <thread>
#include <utility>

namespace sim {

namespace {

using namespace std::chrono_literals;

// These times are real time, and not that of the test's clock.
constexpr auto longest_step = 20ms;  // how long a step waits for the automation cycle at most
/// While a step waits for other threads, the pause between two looks at them grows up to this.
constexpr auto longest_look_period = 1ms;
constexpr auto look_period = 20us;   // between two looks at what a step waits for
constexpr auto creep_period = 10ms;  // between two steps while the test's thread is busy

/// The other threads catch up once in this many steps, because looking at all threads takes as long as a
/// step.
constexpr int steps_between_rests = 4;

}  // namespace

Stepper::Stepper(plat::TestClock& clock, Machine& machine, Cycles cycles)
    : clock_(clock), machine_(machine), cycles_(std::move(cycles)) {}

Stepper::~Stepper() {
  stop();
  // take_waits() comes first, because it does nothing when `steps_on_wait_` is false. The flag also ends the
  // thread `creeper_`, and the destructor of `creeper_` waits for that.
  take_waits(false);
  steps_on_wait_ = false;
}

void Stepper::pass(std::int64_t ms) {
  static_cast<void>(pass_until([] { return false; }, ms));
}

bool Stepper::pass_until(const std::function<bool()>& done, std::int64_t limit_ms) {
  const std::int64_t end = plat::ticks_ms() + limit_ms;
  while (!done()) {
    if (plat::ticks_ms() >= end) return false;
    if (runs_) {
      std::this_thread::sleep_for(look_period);  // `thread_` moves the clock meanwhile
    } else {
      step();
    }
  }
  return true;
}

void Stepper::start() {
  if (runs_.exchange(true)) return;
  take_waits(false);  // from now on `thread_` steps, so the test's thread sleeps as usual
  thread_ = plat::Thread("sim clock", plat::Priority::normal, [this] {
    while (runs_) step();
  });
}

void Stepper::stop() {
  if (runs_.exchange(false)) thread_.join();
  take_waits(true);  // after a call of step_on_wait() the test's thread steps again while it waits
}

void Stepper::step_on_wait() {
  if (steps_on_wait_.exchange(true)) return;
  take_waits(!runs_);  // while `thread_` steps, the test's thread sleeps as usual
  creeper_ = plat::Thread("sim creep", plat::Priority::normal, [this] {
    while (steps_on_wait_) {
      std::this_thread::sleep_for(creep_period);
      // When a step is under way, or was made since the last look, the clock moves without this thread. The
      // lock is held only for this look, because step() takes the lock itself.
      if (const std::unique_lock lock(step_mutex_, std::try_to_lock); !lock || has_stepped_.exchange(false))
        continue;
      step();
      has_stepped_ = false;  // otherwise this thread would take its own step for that of another one
    }
  });
}

void Stepper::take_waits(bool take) {
  if (steps_on_wait_) clock_.on_wait(take ? [this] { step(); } : std::function<void()>());
}

void Stepper::let_threads_catch_up() {
  const auto limit = std::chrono::steady_clock::now() + steps_between_rests * longest_step;
  for (auto pause = look_period; !threads_.others_sleep() && std::chrono::steady_clock::now() < limit;) {
    std::this_thread::sleep_for(pause);
    pause = std::min<std::chrono::microseconds>(2 * pause, longest_look_period);
  }
}

void Stepper::step() {
  const std::scoped_lock lock(step_mutex_);
  has_stepped_ = true;  // `creeper_` sees by this that the clock moves without it
  const std::chrono::microseconds shortest_step = shortest_step_;
  // Every few steps the program's other threads can catch up, unless keep_pace() has set `shortest_step_`. A
  // test that calls keep_pace() keeps these threads busy, so a wait for them could last to its limit.
  if (cycles_ && shortest_step == 0us && ++steps_ % steps_between_rests == 0) let_threads_catch_up();
  const auto begin = std::chrono::steady_clock::now(), limit = begin + longest_step;
  // The cycles are counted before the clock moves, because the next cycle runs as soon as the clock has
  // moved. Counted later, this cycle might be over already, and the wait below would last to its limit.
  const std::optional<std::uint32_t> before = cycles_ ? cycles_() : std::nullopt;
  clock_.advance_ms(step_ms);
  machine_.turn();
  if (!cycles_) return;  // there is no program to wait for
  if (!before) {
    // No automation cycle runs, as during the program's start. The thread that starts the machine talks to
    // its devices over sockets. A thread that a socket has just woken may still look asleep, so it gets a
    // moment first.
    std::this_thread::sleep_for(look_period);
    return let_threads_catch_up();
  }
  while (cycles_() == before && std::chrono::steady_clock::now() < limit) {
    std::this_thread::sleep_for(look_period);
  }
  std::this_thread::sleep_until(begin + shortest_step);  // returns at once unless keep_pace() was called
}

}  // namespace sim
