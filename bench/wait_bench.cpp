// Waits and shared words, each beside what it replaces. The limits: a wake-up through Event costs at most
// twice one through a condition variable, a Shared word costs what a plain one does, and 99 of 100 ticks of a
// 1 ms timer wake a real-time thread within 200 us (late_p99_us).

#include "platform/wait.h"

#include <benchmark/benchmark.h>

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <mutex>
#include <thread>
#include <vector>

#include "platform/shared.h"
#include "platform/thread.h"

namespace {

using Clock = std::chrono::steady_clock;

/// An automatic event made of a bare condition variable.
class ConditionEvent {
 public:
  void set() {
    {
      const std::scoped_lock lock(mutex_);
      set_ = true;
    }
    condition_.notify_one();
  }
  void wait() {
    std::unique_lock lock(mutex_);
    condition_.wait(lock, [this] { return set_; });
    set_ = false;
  }

 private:
  std::mutex mutex_;
  std::condition_variable condition_;
  bool set_ = false;
};

/// Two threads wake each other in turn; one iteration is two wake-ups.
template <class E>
void wake_thread(benchmark::State& state) {
  E there;
  E back;
  plat::Shared<bool> stop = false;
  std::thread partner([&] {
    while (true) {
      there.wait();
      if (stop) return;
      back.set();
    }
  });
  for (auto _ : state) {
    there.set();
    back.wait();
  }
  stop = true;
  there.set();
  partner.join();
}
BENCHMARK(wake_thread<ConditionEvent>)->UseRealTime();
BENCHMARK(wake_thread<plat::Event>)->UseRealTime();

template <class Word>
void read_word(benchmark::State& state) {
  Word word = 1;
  for (auto _ : state) {
    benchmark::DoNotOptimize(&word);
    benchmark::ClobberMemory();
    const int value = word;
    benchmark::DoNotOptimize(value);
  }
}
BENCHMARK(read_word<int>);
BENCHMARK(read_word<plat::Shared<int>>);

template <class Word>
void write_word(benchmark::State& state) {
  Word word = 1;
  int value = 0;
  for (auto _ : state) {
    benchmark::DoNotOptimize(&word);
    word = ++value;
    benchmark::ClobberMemory();
  }
}
BENCHMARK(write_word<int>);
BENCHMARK(write_word<plat::Shared<int>>);

constexpr std::chrono::nanoseconds period = std::chrono::milliseconds(1);

/// The system's own way to keep a period.
class SleepUntil {
 public:
  void wait() {
    std::this_thread::sleep_until(next_);
    next_ += ((Clock::now() - next_) / period + 1) * period;
  }

 private:
  Clock::time_point next_ = Clock::now();
};

class Timer {
 public:
  void wait() { timer_.wait(); }

 private:
  plat::PeriodicTimer timer_{period / std::chrono::microseconds(1)};
};

template <class T>
void tick(benchmark::State& state) {
  std::vector<double> late_us;
  plat::Thread("ticks", plat::Priority::highest, [&] {
    Clock::time_point due = Clock::now();
    T timer;
    for (auto _ : state) {
      timer.wait();
      const auto late = Clock::now() - due;
      late_us.push_back(std::chrono::duration<double, std::micro>(late).count());
      due += (late / period + 1) * period;
    }
  }).join();
  std::ranges::sort(late_us);
  state.counters["late_p50_us"] = late_us[late_us.size() / 2];
  state.counters["late_p99_us"] = late_us[late_us.size() * 99 / 100];
  state.counters["late_max_us"] = late_us.back();
}
BENCHMARK(tick<SleepUntil>)->Iterations(3000)->UseRealTime();
BENCHMARK(tick<Timer>)->Iterations(3000)->UseRealTime();

}  // namespace
