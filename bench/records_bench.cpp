// The machine's lists after ten years: 100,000 jobs, 500,000 events, a climate sample every quarter of an
// hour. The yardstick of loading is reading the bytes of the file.

#include <benchmark/benchmark.h>

#include <cstdlib>
#include <cstring>

#include "model/records/climate_log.h"
#include "model/records/events.h"
#include "model/records/printed_jobs.h"
#include "platform/files/files.h"
#include "support/host/temporary_folder.h"
#include "ten_years.h"
#include "timings.h"

namespace {

void MakeTenYears() {
  // Static, so the folder lasts until the program ends and serves all the benchmarks.
  static const TemporaryFolder folder;
  // The library may call a benchmark several times; the jobs file tells that the work is done.
  if (plat::file_exists("printjobs6.dat")) return;

  if (!WriteTenYearsOfRecords()) std::abort();

  // 96 samples a day for 3,650 days are 350,400 records of 8 bytes. The loop overwrites the first
  // four bytes of each with its time, 900 s after the one before; the other four keep 0x14.
  std::string climate(8 * 96 * 3650, '\x14');
  for (std::uint32_t i = 0; i < climate.size() / 8; ++i) {
    const std::uint32_t time = 1'400'000'000 + 900 * i;
    std::memcpy(&climate[8 * i], &time, sizeof time);
  }
  folder.write("envlog.dat", climate);
  // Loaded here too, so that TakeJobs and SearchJobs find jobs even when the loading benchmarks
  // are filtered out.
  LoadPrintJobs();
  LoadClimateLog();
}

void Records(benchmark::State& state, void (*work)()) {
  MakeTenYears();
  for (auto _ : state) work();
}

void ReadJobsFile() {
  benchmark::DoNotOptimize(plat::read_file("printjobs6.dat"));
}

void TakeJobs() {
  benchmark::DoNotOptimize(GetPrintJobs(true));
}

void SearchJobs() {
  const PrintJobs jobs = GetPrintJobs();
  for (std::size_t i = 0; i < jobs.size(); ++i) benchmark::DoNotOptimize(jobs[i].name.find("poster"));
}

void WalkEvents() {
  const EventLog log = ReadEventLog();
  // The decrement within the condition lets an unsigned index run from the last event down to 0,
  // and skips an empty log.
  for (std::size_t i = log.size(); i-- > 0;) benchmark::DoNotOptimize(log[i]);
}

void ReadOneEvent() {
  benchmark::DoNotOptimize(ReadEventLog()[250'000]);
}

// The second argument becomes part of the name, as in "Records/LoadPrintJobs", by which main looks
// the results up.
#define MEASURE(work) BENCHMARK_CAPTURE(Records, work, work)->Unit(benchmark::kMicrosecond)
MEASURE(ReadJobsFile);
MEASURE(LoadPrintJobs);
MEASURE(LoadClimateLog);
MEASURE(TakeJobs);
MEASURE(SearchJobs);
MEASURE(WalkEvents);
MEASURE(ReadOneEvent);

}  // namespace

int main(int argc, char** argv) {
  const Timings times(argc, argv);
  ReportRatio("loading 100,000 jobs", times.Ms("Records/LoadPrintJobs"), "reading their file",
              times.Ms("Records/ReadJobsFile"), "ms");
  Report("searching their names", times.Ms("Records/SearchJobs"), "ms");
  Report("walking 500,000 events", times.Ms("Records/WalkEvents"), "ms");
}
