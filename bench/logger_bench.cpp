// One thread: a line of the log beside its yardstick, which is to format the same text and to take a free
// lock. At most 1.5 times as much is allowed. Many threads: what callers wait while files are written;
// p99_us is to stay under 50.

#include <benchmark/benchmark.h>

#include <algorithm>
#include <array>
#include <chrono>
#include <cstdio>
#include <mutex>
#include <thread>
#include <vector>

#include "frameworklib/core/log/logger.h"
#include "platform/threads/mutex.h"
#include "timings.h"

namespace {

#define LINE "IOB204[%d]: node %d is %s, error 0x%04X", 3, 12, "operational", 0x8130

void FormatAndLock(benchmark::State& state) {
  plat::Mutex mutex;
  char text[120];
  for (auto _ : state) {
    std::snprintf(text, sizeof text, LINE);
    const std::scoped_lock lock(mutex);
    benchmark::DoNotOptimize(text);
  }
}
BENCHMARK(FormatAndLock);

void Printf(benchmark::State& state) {
  for (auto _ : state) TWFlogger::Printf(0, LINE);
}
BENCHMARK(Printf);

constexpr int threadCount = 8;
constexpr int linesPerThread = 50'000;

void PrintfFromManyThreads(benchmark::State& state) {
  using Clock = std::chrono::steady_clock;
  static std::array<std::vector<Clock::duration>, threadCount> waits;
  std::jthread disk;
  if (state.thread_index() == 0) {
    TWFlogger::Instance().OpenLogFile(false);
    disk = std::jthread([](const std::stop_token& stop) {
      while (!stop.stop_requested()) TWFlogger::Instance().Flush();
    });
  }

  auto& mine = waits[state.thread_index()];
  mine.clear();
  mine.reserve(linesPerThread);
  for (auto _ : state) {
    const auto begin = Clock::now();
    TWFlogger::Printf(0, LINE);
    mine.push_back(Clock::now() - begin);
  }

  // All threads have left their loops.
  if (state.thread_index() != 0) return;
  std::vector<Clock::duration> all;
  for (const auto& some : waits) all.insert(all.end(), some.begin(), some.end());
  std::ranges::sort(all);
  const auto percentile = [&](int part) {
    return std::chrono::duration<double, std::micro>(all[(all.size() - 1) * part / 1000]).count();
  };
  state.counters["p50_us"] = percentile(500);
  state.counters["p99_us"] = percentile(990);
  state.counters["p99.9_us"] = percentile(999);
  disk = {};
  TWFlogger::Instance().Stop();
}
BENCHMARK(PrintfFromManyThreads)->Threads(threadCount)->Iterations(linesPerThread)->UseRealTime();

}  // namespace

int main(int argc, char** argv) {
  const Timings times(argc, argv);
  ReportRatio("a line of the log", times.Ns("Printf"), "formatting and a lock", times.Ns("FormatAndLock"),
              "ns", {Limit::atMost, 1.5});
  Report("a line from one of 8 threads, 99 %", times.Counter("PrintfFromManyThreads", "p99_us"), "us",
         {Limit::under, 50});
}
