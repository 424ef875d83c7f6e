// The whole program at the model with most devices, a Corvina: what its cycle costs, how soon a stop reaches
// a drive, how soon it shows its first page, and what it takes of the computer while it is idle.

#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdio>
#include <ctime>
#include <fstream>
#include <string>
#include <thread>
#include <vector>

#include "frameworklib/automation/allocations.h"
#include "machine/plotter.h"
#include "model/job_state.h"
#include "support/eventually.h"
#include "support/simulated_run.h"
#include "support/test_program.h"

namespace {

using namespace std::chrono_literals;
using std::chrono::steady_clock;
using Seconds = std::chrono::duration<double>;

/// Of a process: the field with that number in "stat", as proc(5) counts them.
double StatusField(int process, int number) {
  std::ifstream status("/proc/" + std::to_string(process) + "/stat");
  std::string field;
  for (int i = 0; i < number; ++i) status >> field;
  return std::stod(field);
}

TEST(Program, StartsAtOnceAndRestsWhenIdle) {
  constexpr int userTime = 14, systemTime = 15, residentPages = 24;
  const auto begin = steady_clock::now();
  const SimulatedRun run("-vxkR8");
  ASSERT_TRUE(Eventually([&] { return run.ServesItsPanel(); }));
  // The web server starts after the page is shown, and the simulator before the program.
  const double start = Seconds(steady_clock::now() - begin).count();
  std::printf("the start-up page is served after %.2f s (under 1)\n", start);
  EXPECT_LT(start, 1);

  ASSERT_TRUE(Eventually([&] { return run.HasStarted(sim::corvina); }));
  ASSERT_TRUE(run.Initialize());
  ASSERT_TRUE(Eventually([&] { return run.HasLogged("CMD_SET_CAPPING = DONE"); }, 3min));
  std::this_thread::sleep_for(3s);
  const int program = run.ProgramId();
  const auto processorSeconds = [&] {
    return (StatusField(program, userTime) + StatusField(program, systemTime)) /
           static_cast<double>(sysconf(_SC_CLK_TCK));
  };
  constexpr Seconds rest = 10s;
  const double before = processorSeconds();
  std::this_thread::sleep_for(rest);
  const double percent = 100 * (processorSeconds() - before) / rest.count();
  const double megabytes = StatusField(program, residentPages) * getpagesize() / 1e6;
  std::printf("homed and idle: %.1f %% of a core (under 10), %.0f MB (under 150)\n", percent, megabytes);
  EXPECT_LT(percent, 10);
  EXPECT_LT(megabytes, 150);
}

/// One more task, which reads the processor time of the cycle's thread from one cycle to the next. That
/// includes the cost of going to sleep and of waking.
struct CycleMeter {
  static void Run(void* argument) {
    auto& self = *static_cast<CycleMeter*>(argument);
    timespec time{};
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
    const double now = 1e6 * static_cast<double>(time.tv_sec) + static_cast<double>(time.tv_nsec) / 1e3;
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

/// From `act` until the drive at `place` has another control word or speed.
std::uint32_t CyclesToTheWire(TestProgram& program, const char* place, const std::function<void()>& act) {
  const sim::Node& drive = program.plant.device(place);
  const auto orders = [&] { return std::pair(drive.value(0x6040), drive.value(0x60ff)); };
  const auto before = orders();
  const std::uint32_t first = ThePlotter->statistics.cycles;
  act();
  // Sockets and devices get their time between two cycles, so that they add none.
  EXPECT_TRUE(program.RunUntil([&] {
    for (int turn = 0; turn < 2; ++turn) {
      std::this_thread::sleep_for(1ms);
      program.plant.turn();
    }
    return orders() != before;
  }));
  return ThePlotter->statistics.cycles - first;
}

TEST(Cycle, IsCheapAndPassesAStopOnAtOnce) {
  CycleMeter meter;
  TestProgram program(sim::corvina);
  program.Launch();
  ASSERT_TRUE(program.RunUntil([] { return ThePlotter->YAxis.IsSet(); }));
  ThePlotter->AddTask(CycleMeter::Run, &meter);
  ASSERT_TRUE(program.AwaitStart());
  ASSERT_TRUE(program.Home());

  program.Press(ID_LEFT);
  program.RunFor(1000);
  const std::uint32_t jog = CyclesToTheWire(program, "0:11", [&] { program.Release(); });
  std::printf("a released jog is on the wire after %u cycles (at most 3)\n", jog);
  EXPECT_LE(jog, 3U);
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
  std::ranges::sort(meter.us);
  const double median = meter.us[meter.count / 2], most = meter.us[meter.count * 99 / 100];
  std::printf(
      "%zu cycles of a job: median %.0f us (under 50), 99 %% %.0f us (under 250), %ld allocations (0)\n",
      meter.count.load(), median, most, meter.allocations);
  EXPECT_LT(median, 50);
  EXPECT_LT(most, 250);
  EXPECT_EQ(meter.allocations, 0);
  program.Give(ID_ABORTPRINT);
  ASSERT_TRUE(program.RunUntil([] { return !JobRuns(); }, 600'000));

  program.Give(ID_LOCAL);
  program.Give(ID_MEDIA_FEED_FWD);
  program.RunFor(3000);
  const std::uint32_t stop = CyclesToTheWire(program, "0:12", [&] { program.Do("set emergency 1"); });
  std::printf("an emergency is on the wire after %u cycles (at most 3)\n", stop);
  EXPECT_LE(stop, 3U);
  program.RunFor(2000);
  while (program.Box()) program.Dismiss();
}

}  // namespace
