#pragma once

#include <benchmark/benchmark.h>

#include <map>
#include <string>
#include <vector>

#include "figures.h"

/// Runs what is registered with Google's benchmark library, prints it in that library's way and keeps the
/// results. What failed or was filtered out is not a number, which keeps no limit.
class Timings : private benchmark::ConsoleReporter {
 public:
  Timings(int argc, char** argv) : ConsoleReporter(OO_None) {
    benchmark::Initialize(&argc, argv);
    benchmark::RunSpecifiedBenchmarks(this);
  }

  /// Of one iteration: the processor's time, unless the benchmark uses real time.
  [[nodiscard]] double Ns(const std::string& name) const {
    const auto found = runs_.find(name);
    if (found == runs_.end()) return NAN;
    const Run& run = found->second;
    const double seconds =
        run.run_name.time_type.empty() ? run.cpu_accumulated_time : run.real_accumulated_time;
    return 1e9 * seconds / static_cast<double>(run.iterations);
  }
  [[nodiscard]] double Us(const std::string& name) const { return Ns(name) / 1e3; }
  [[nodiscard]] double Ms(const std::string& name) const { return Ns(name) / 1e6; }

  [[nodiscard]] double Counter(const std::string& name, const std::string& counter) const {
    return runs_.contains(name) ? runs_.at(name).counters.at(counter).value : NAN;
  }

 private:
  void ReportRuns(const std::vector<Run>& runs) override {
    ConsoleReporter::ReportRuns(runs);
    for (const Run& run : runs) {
      if (run.error_occurred || run.run_type != Run::RT_Iteration) continue;
      const benchmark::BenchmarkName& name = run.run_name;
      runs_[name.function_name + (name.args.empty() ? "" : "/" + name.args)] = run;
    }
  }

  std::map<std::string, Run> runs_;
};
