/*
 * Moves simulated nodes and the automation cycle along on the test's thread and clock. Each wait
 * of that thread comes back through the clock into PassWhileWaiting, which runs a whole cycle, or
 * only the network when the automation itself is waiting, since a cycle must not start inside
 * another.
 */
#include "support/rig.h"

#include <stdexcept>
#include <utility>

namespace {

/// Sets a flag while it lives.
class Raised {
 public:
  explicit Raised(bool& flag) : flag_(flag), before_(std::exchange(flag, true)) {}
  ~Raised() { flag_ = before_; }

 private:
  bool& flag_;
  const bool before_;
};

}  // namespace

Rig::Rig() {
  ResetBus(network.Kinds());
  TWFauto_RegisterDriverErrors();
  clock.on_wait([this] { PassWhileWaiting(); });
}

Rig::~Rig() {
  // Stopping may wait too, so the hook, which refers to this rig, goes only afterwards.
  Stop();
  clock.on_wait({});
}

bool Rig::Start() {
  const Raised inside(isInAutomation_);
  waitedMs_ = 0;
  return automation.Start(TWFauto::Pace::stepped);
}

void Rig::Stop() {
  const Raised inside(isInAutomation_);
  waitedMs_ = 0;
  automation.Stop();
}

void Rig::Cycle() {
  // The nodes work first, so that the cycle sees their messages. A due action is taken out of the
  // map before it runs, and so cannot run twice if it waits and thereby starts further cycles.
  network.Pass(periodMs);
  while (!actions_.empty() && actions_.begin()->first <= Now()) actions_.extract(actions_.begin()).mapped()();
  const Raised inside(isInAutomation_);
  automation.Step();
}

void Rig::PassWhileWaiting() {
  if (isInAutomation_) {
    network.Pass(1);
    ++waitedMs_;
  } else {
    Cycle();
    waitedMs_ += periodMs;
  }
  if (waitedMs_ > patienceMs) throw std::runtime_error("a wait in the rig does not end");
}

void Rig::Step(int cycles) {
  for (int i = 0; i < cycles; ++i) {
    waitedMs_ = 0;
    Cycle();
  }
}

void Rig::RunFor(std::int64_t ms) {
  // Whole cycles only: 25 ms with a period of 10 take three cycles, thus 30 ms.
  for (const std::int64_t end = Now() + ms; Now() < end;) Step();
}

bool Rig::RunUntil(const std::function<bool()>& done, std::int64_t limitMs) {
  for (const std::int64_t end = Now() + limitMs; !done(); Step()) {
    if (Now() >= end) return false;
  }
  return true;
}

void Rig::After(std::int64_t ms, std::function<void()> action) {
  actions_.emplace(Now() + ms, std::move(action));
}

void Rig::RunBeside(const std::function<bool()>& done) {
  const auto end = std::chrono::steady_clock::now() + std::chrono::minutes(1);
  for (; !done(); Step()) {
    // The limit is real time, because the other thread does not follow the rig's clock.
    if (std::chrono::steady_clock::now() < end) continue;
    Stop();  // lets go of whoever waits for an axis
    throw std::runtime_error("another thread's wait in the rig does not end");
  }
}

std::vector<std::string> Rig::Errors() const {
  std::vector<std::string> errors;
  for (const TWFerrorEvent& event : app.events()) {
    // Only zeros at the end go: 419 with 0, 8, 0 becomes "419/0/8".
    std::vector<int> subCodes = {event.sub1, event.sub2, event.sub3};
    while (!subCodes.empty() && subCodes.back() == 0) subCodes.pop_back();
    errors.push_back(std::to_string(event.code));
    for (const int subCode : subCodes) errors.back() += "/" + std::to_string(subCode);
  }
  return errors;
}
