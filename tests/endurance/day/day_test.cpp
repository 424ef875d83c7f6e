// A day of work. The suite has its short form; scripts/work-a-day runs the whole.
#include <fmt/format.h>
#include <malloc.h>

#include <filesystem>
#include <fstream>
#include <set>
#include <thread>

#include "endurance/day/working_day.h"
#include "model/records/printed_jobs.h"

namespace {

struct Resources {
  std::multiset<std::string> threads;  ///< by their names
  int descriptors;
  std::size_t heap;  ///< bytes in use
  std::size_t jobs;

  static Resources Now() {
    std::multiset<std::string> threads;
    for (const auto& task : std::filesystem::directory_iterator("/proc/self/task")) {
      if (std::string name; std::getline(std::ifstream(task.path() / "comm"), name)) threads.insert(name);
    }
    int descriptors = 0;
    for (const auto& descriptor : std::filesystem::directory_iterator("/proc/self/fd")) {
      std::error_code closed;
      const std::string file = std::filesystem::read_symlink(descriptor, closed).string();
      // The test's clock watches threads there, for a while also those that have ended.
      if (!closed && !file.starts_with("/proc/")) ++descriptors;
    }
    const struct mallinfo2 memory = mallinfo2();
    return {threads, descriptors, memory.uordblks + memory.hblkhd, GetPrintJobs().size()};
  }

  void Print(std::string_view when) const {
    fmt::print("{}: {} threads, {} descriptors, {} kB of heap, {} jobs\n", when, threads.size(), descriptors,
               heap / 1000, jobs);
  }
};

/// With the onlookers gone, whose connections have threads.
Resources AtRest(TestProgram& program, WorkingDay& day) {
  day.Detach();
  // By the computer's clock sockets time out, and the threads that Qt has drawn a box with end after 30 s.
  for (int second = 0; second < 35; ++second) {
    program.RunFor(1000);
    std::this_thread::sleep_for(std::chrono::seconds(1));
  }
  // The simulated devices keep a list of what was written to them.
  for (const sim::Station& station : program.plant.stations()) std::ignore = station.node->take_writes();
  return Resources::Now();
}

TEST(Day, AJobAndACleaningComeThroughTheirTroubles) {
  const sim::Build build(12);
  TestProgram program(build);
  WorkingDay day(program, build, 1);
  ASSERT_TRUE(program.Start());
  day.Begin();
  day.AttachPeer();
  day.WorkBriefly({.cause = "set main_tank.3 0", .mend = "set main_tank.3 1", .errors = {}});
  ASSERT_EQ(GetPrintJobs().size(), 1);
  EXPECT_EQ(GetPrintJobs().back().status, PrintJobRecord::Status::completed);

  // It leaves the wiper in the way of the capping.
  day.CleanBriefly({.cause = "set fold 1", .mend = "set fold 0", .errors = {"Fold detected"}},
                   [] { return true; });
  EXPECT_TRUE(program.IsOn("capped"));
}

TEST(Day, HeadsThatLoseTheirPowerOnTheWiperAreLiftedAndCapped) {
  constexpr double onWiper = -2.9;  // mm
  const sim::Build build(11);
  TestProgram program(build);
  WorkingDay day(program, build, 1);
  ASSERT_TRUE(program.Start());
  day.Begin();
  day.CleanBriefly(
      {.cause = "set cover 1",
       .mend = "set cover 0",
       .errors = {"Carriage unit|Driver not ready", "Cannot close capping", "STO activated while powered"}},
      [&] { return program.Value("z") < onWiper; });
  EXPECT_TRUE(program.IsOn("capped"));
}

TEST(Day, DISABLED_InFull) {
  constexpr std::int64_t minute = 60'000, hour = 60 * minute;
  // The list of jobs stays in memory. The rest is for what happens to be there at the moment.
  constexpr std::size_t bytesOfAJob = 1500, heapAllowance = 300'000;
  const sim::Build build(static_cast<int>(RunSetting("ELKFW_MODEL", 11)));
  TestProgram program(build);
  WorkingDay day(program, build, RunSetting("ELKFW_SEED", 1));
  ASSERT_TRUE(program.Start());
  day.Begin();
  const auto attach = [&] {
    day.AttachPeer();
    day.AttachBrowser();
  };
  attach();
  day.WarmUp();
  const Resources morning = AtRest(program, day);
  morning.Print("morning");

  const auto workFor = [&](std::int64_t time) {
    attach();
    for (const std::int64_t end = plat::ticks_ms() + time; plat::ticks_ms() < end;) {
      day.Work(std::min(hour, end - plat::ticks_ms()));
      Resources::Now().Print("at work");
    }
    return AtRest(program, day);
  };
  const std::int64_t halfADay = RunSetting("ELKFW_MINUTES", 480) * minute / 2;
  const Resources noon = workFor(halfADay);
  noon.Print("noon");
  const Resources last = workFor(halfADay);
  last.Print("evening");
  for (const auto& [what, count] : day.Tally()) fmt::print("{:5} x {}\n", count, what);
  EXPECT_EQ(last.threads, morning.threads);
  // The morning ends with a restart of the machine. Until the diagnostics page is built again, it keeps the
  // washer of the start before.
  EXPECT_LE(last.descriptors, morning.descriptors);
  // Until noon the panel keeps more and more of the text and pictures that it has drawn.
  EXPECT_LE(last.heap, noon.heap + (last.jobs - noon.jobs) * bytesOfAJob + heapAllowance);
}

}  // namespace
