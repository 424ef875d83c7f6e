#include "simulation/machines/stepper.h"

#include <chrono>
#include <thread>
#include <utility>

namespace sim {

namespace {

using namespace std::chrono_literals;

// In real time.
constexpr auto longest_step = 20ms;
constexpr auto step_without_cycle = 1ms;
constexpr auto look_period = 50us;

}  // namespace

Stepper::Stepper(plat::TestClock& clock, Machine& machine, Cycles cycles)
    : clock_(clock), machine_(machine), cycles_(std::move(cycles)) {}

Stepper::~Stepper() {
  stop();
}

void Stepper::pass(std::int64_t ms) {
  static_cast<void>(pass_until([] { return false; }, ms));
}

bool Stepper::pass_until(const std::function<bool()>& done, std::int64_t limit_ms) {
  const std::int64_t end = plat::ticks_ms() + limit_ms;
  while (!done()) {
    if (plat::ticks_ms() >= end) return false;
    if (runs_) {
      std::this_thread::sleep_for(look_period);
    } else {
      step();
    }
  }
  return true;
}

void Stepper::start() {
  if (runs_.exchange(true)) return;
  thread_ = plat::Thread("sim clock", plat::Priority::normal, [this] {
    while (runs_) step();
  });
}

void Stepper::stop() {
  if (runs_.exchange(false)) thread_.join();
}

void Stepper::step() {
  const auto limit = std::chrono::steady_clock::now() + longest_step;
  // Before the clock moves: a cycle that has had its tick does not run again until the next.
  const std::optional<std::uint32_t> before = cycles_ ? cycles_() : std::nullopt;
  clock_.advance_ms(step_ms);
  machine_.turn();
  if (!cycles_) return;
  if (!before) return std::this_thread::sleep_for(step_without_cycle);
  while (cycles_() == before && std::chrono::steady_clock::now() < limit) {
    std::this_thread::sleep_for(look_period);
  }
}

}  // namespace sim
