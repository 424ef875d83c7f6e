// Waits and shared words, each beside what it replaces. The limits: a wake-up through Event costs at most
// twice one through a condition variable, a Shared word costs what a plain one does, and 99 of 100 ticks of a
// 1 ms timer wake a real-time thread within 200 us (late_p99_us).

#include "platform/threads/wait.h"

#include <benchmark/benchmark.h>

#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <mutex>
#include <thread>
#include <vector>

#include "platform/clock.h"
#include "platform/threads/shared.h"
#include "platform/threads/thread.h"
#include "timings.h"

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

constexpr long period_us = 1000;

/// The system's own way to keep a period.
class SleepUntil {
 public:
  [[nodiscard]] std::int64_t due() const { return next_.time_since_epoch() / std::chrono::nanoseconds(100); }
  void wait() {
    constexpr std::chrono::microseconds period(period_us);
    std::this_thread::sleep_until(next_);
    next_ += ((Clock::now() - next_) / period + 1) * period;
  }

 private:
  Clock::time_point next_ = Clock::now();
};

class Timer {
 public:
  [[nodiscard]] std::int64_t due() const { return *timer_.ready_at(); }
  void wait() { timer_.wait(); }

 private:
  plat::PeriodicTimer timer_{period_us};
};

template <class T>
void tick(benchmark::State& state) {
  std::vector<double> late_us;
  plat::Thread("ticks", plat::Priority::highest, [&] {
    T timer;
    for (auto _ : state) {
      const std::int64_t due = timer.due();
      timer.wait();
      late_us.push_back(static_cast<double>(plat::ticks() - due) / 10);
    }
  }).join();
  state.counters["late_p50_us"] = Quantile(late_us, 0.5);
  state.counters["late_p99_us"] = Quantile(late_us, 0.99);
  state.counters["late_max_us"] = Quantile(late_us, 1);
}
BENCHMARK(tick<SleepUntil>)->Iterations(3000)->UseRealTime();
BENCHMARK(tick<Timer>)->Iterations(3000)->UseRealTime();

}  // namespace

int main(int argc, char** argv) {
  const Timings times(argc, argv);
  ReportRatio("a wake-up through an Event", times.Us("wake_thread<plat::Event>") / 2, "a condition variable",
              times.Us("wake_thread<ConditionEvent>") / 2, "us", {Limit::atMost, 2});
  ReportRatio("reading a Shared word", times.Ns("read_word<plat::Shared<int>>"), "a plain one",
              times.Ns("read_word<int>"), "ns");
  ReportRatio("writing a Shared word", times.Ns("write_word<plat::Shared<int>>"), "a plain one",
              times.Ns("write_word<int>"), "ns");
  Report("a timer's tick is late, 99 %", times.Counter("tick<Timer>", "late_p99_us"), "us",
         {Limit::under, 200},
         fmt::format("sleep_until: {:.0f} us", times.Counter("tick<SleepUntil>", "late_p99_us")));
}
