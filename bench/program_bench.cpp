// The whole program at the model with most devices, a Corvina: what its cycle costs, how soon a stop reaches
// a drive, how soon it shows its first page, and what it takes of the computer while it is idle.

#include <poll.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <ctime>
#include <fstream>
#include <string>
#include <thread>
#include <vector>

#include "figures.h"
#include "frameworklib/automation/allocations.h"
#include "machine/plotter.h"
#include "model/words/job_state.h"
#include "support/eventually.h"
#include "support/simulated_run.h"
#include "support/test_program.h"

namespace {

using namespace std::chrono_literals;

/// Of a process: the field with that number in "stat", as proc(5) counts them.
double StatusField(int process, int number) {
  std::ifstream status("/proc/" + std::to_string(process) + "/stat");
  std::string field;
  for (int i = 0; i < number; ++i) status >> field;
  return std::stod(field);
}

/// The same for a time, which it has in the ticks of the system's statistics.
double StatusSeconds(int process, int number) {
  return StatusField(process, number) / static_cast<double>(sysconf(_SC_CLK_TCK));
}

double SecondsOf(clockid_t clock) {
  timespec time{};
  clock_gettime(clock, &time);
  return static_cast<double>(time.tv_sec) + static_cast<double>(time.tv_nsec) / 1e9;
}

double ThreadSeconds() {
  return SecondsOf(CLOCK_THREAD_CPUTIME_ID);
}

/// The processor's seconds that it takes merely to wake every millisecond: many in a virtual computer.
double RunEmptyLoop(int seconds) {
  double used = 0;
  plat::Thread("empty loop", plat::Priority::highest, [&] {
    plat::PeriodicTimer timer(1000);
    for (const auto end = plat::ticks_ms() + 1000 * seconds; plat::ticks_ms() < end;) timer.wait();
    used = ThreadSeconds();
  }).join();
  return used;
}

TEST(Program, StartsAtOnceAndRestsWhenIdle) {
  constexpr int userTime = 14, systemTime = 15, startTime = 22, residentPages = 24;
  const SimulatedRun run("-vxkR8");
  // The web server starts after the page is shown.
  ASSERT_TRUE(Eventually([&] { return run.ServesItsPanel(); }));
  const double served = SecondsOf(CLOCK_BOOTTIME);
  const int program = run.ProgramId();
  const auto processorSeconds = [&] {
    return StatusSeconds(program, userTime) + StatusSeconds(program, systemTime);
  };
  Report("from the program's start to the served start-up page", served - StatusSeconds(program, startTime),
         "s", {Limit::under, 1}, fmt::format("{:.2f} s of the processor", processorSeconds()));

  ASSERT_TRUE(Eventually([&] { return run.HasStarted(sim::corvina); }));
  ASSERT_TRUE(run.Initialize());
  ASSERT_TRUE(Eventually([&] { return run.HasLogged("CMD_SET_CAPPING = DONE"); }, 3min));
  std::this_thread::sleep_for(3s);
  constexpr int restSeconds = 10;
  const double before = processorSeconds();
  const double empty = RunEmptyLoop(restSeconds);
  Report("homed and idle", 100 * (processorSeconds() - before) / restSeconds, "% of a core",
         {Limit::under, 10}, fmt::format("an empty loop of 1 ms: {:.1f} %", 100 * empty / restSeconds));
  Report("  memory", StatusField(program, residentPages) * getpagesize() / 1e6, "MB", {Limit::under, 150});
}

/// What the calling thread has used of the processor to fall asleep and to wake.
thread_local double secondsInSleep = 0;

// The linker leads all waits of the platform through here.
extern "C" decltype(ppoll) __real_ppoll;
extern "C" int __wrap_ppoll(pollfd* items, nfds_t count, const timespec* limit, const sigset_t* signals) {
  const double before = ThreadSeconds();
  const int ready = __real_ppoll(items, count, limit, signals);
  secondsInSleep += ThreadSeconds() - before;
  return ready;
}

/// One more task, which reads the processor time of the cycle's thread from one cycle to the next, without
/// that of its sleep.
struct CycleMeter {
  static void Run(void* argument) {
    auto& self = *static_cast<CycleMeter*>(argument);
    const double now = 1e6 * (ThreadSeconds() - secondsInSleep);
    const long allocated = Allocations();
    if (self.isOn && !self.IsFull()) {
      self.allocations += allocated - self.allocatedBefore;
      self.us[self.count] = now - self.before;
      ++self.count;
    }
    self.before = now;
    self.allocatedBefore = allocated;
  }
  [[nodiscard]] bool IsFull() const { return count == us.size(); }

  std::vector<double> us = std::vector<double>(10'000);
  std::atomic<std::size_t> count = 0;
  std::atomic<bool> isOn = false;
  double before = 0;
  long allocations = 0, allocatedBefore = 0;
};

/// The cycles that the timer has begun. Between two of them there are as many others as devices have sent
/// something, which tell nothing of the time that passes.
std::uint32_t Ticks() {
  const TWFauto::Statistics& statistics = ThePlotter->statistics;
  return statistics.cycles - statistics.eventWakeups;
}

/// From `act` until each of the drives at `places` has another control word or speed.
std::uint32_t TicksToTheWire(TestProgram& program, const std::vector<const char*>& places,
                             const std::function<void()>& act) {
  const auto orders = [&](const char* place) {
    const sim::Node& drive = program.plant.device(place);
    return std::pair(drive.value(0x6040), drive.value(0x60ff));
  };
  std::vector<decltype(orders(""))> before;
  std::ranges::transform(places, std::back_inserter(before), orders);
  const std::uint32_t first = Ticks();
  act();
  // Sockets and devices get their time between two cycles, so that they add none.
  EXPECT_TRUE(program.RunUntil([&] {
    for (int turn = 0; turn < 2; ++turn) {
      std::this_thread::sleep_for(1ms);
      program.plant.turn();
    }
    return std::ranges::equal(places, before, std::not_equal_to(), orders);
  }));
  return Ticks() - first;
}

TEST(Cycle, IsCheapAndPassesAStopOnAtOnce) {
  constexpr const char *carriage = "0:11", *belt = "0:12", *unwinder = "1:14";
  CycleMeter meter;
  TestProgram program(sim::corvina);
  program.Launch();
  ASSERT_TRUE(program.RunUntil([] { return ThePlotter->YAxis.IsSet(); }));
  ThePlotter->AddTask(CycleMeter::Run, &meter);
  ASSERT_TRUE(program.AwaitStart());
  ASSERT_TRUE(program.Home());

  program.Press(ID_LEFT);
  program.RunFor(1000);
  const std::uint32_t jog = TicksToTheWire(program, {carriage}, [&] { program.Release(); });
  Report("a released jog is on the wire after", jog, "ticks", {Limit::atMost, 3});
  program.RunFor(2000);

  program.Give(ID_FULLDENSITY);
  ASSERT_TRUE(program.RunUntil([] { return PrintedSwathes == 1; }, 600'000));
  meter.isOn = true;
  while (!meter.IsFull() && JobIsPrinting()) {
    program.clock.advance_ms(1);
    program.plant.turn();
    std::this_thread::sleep_for(1ms);
  }
  ASSERT_TRUE(meter.IsFull()) << "the job has ended";
  Report("the cycle's work in a job, median", Quantile(meter.us, 0.5), "us", {Limit::under, 50});
  Report("  99 %", Quantile(meter.us, 0.99), "us", {Limit::under, 250});
  Report("  allocations", static_cast<double>(meter.allocations), "", {Limit::atMost, 0});
  program.Give(ID_ABORTPRINT);
  ASSERT_TRUE(program.RunUntil([] { return !JobRuns(); }, 600'000));

  program.Give(ID_LOCAL);
  program.Give(ID_MEDIA_FEED_FWD);
  program.Do("set key.unwinder_forward 1");
  program.RunFor(3000);
  const std::uint32_t stop =
      TicksToTheWire(program, {belt, unwinder}, [&] { program.Do("set emergency 1"); });
  Report("an emergency is at belt and unwinder after", stop, "ticks", {Limit::atMost, 3});
  program.RunFor(2000);
  while (program.Box()) program.Dismiss();
}

}  // namespace
