// The automation cycle of a machine with 40 boards behind two simulated gateways and 30 tasks, at a period of
// 1 ms: its work is to stay under 100 us in the median. Beside it runs an empty loop of the same period and
// priority, which shows what the computer allows: the cycle may start more than 0.5 ms late no more often.
// The memory is locked, as on the panel computer.
//   cycle_bench [SECONDS [unlocked]]

#include <sched.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <memory>
#include <string>
#include <vector>

#include "figures.h"
#include "frameworklib/automation/control/pid.h"
#include "frameworklib/automation/control/state_list.h"
#include "frameworklib/automation/cycle.h"
#include "frameworklib/core/app.h"
#include "platform/clock.h"
#include "platform/processes/memory_lock.h"
#include "simulation/bus/gateway.h"
#include "simulation/devices/boards/io_board.h"
#include "support/machine_network.h"

namespace {

constexpr int gatewayCount = 2, boardsPerGateway = 20, taskCount = 30;
constexpr std::int64_t ticksPerUs = plat::ticks_per_second / 1'000'000;
constexpr std::int64_t period = 1000 * ticksPerUs;

/// A driver of an I/O board with 16 channels in each direction and an axis.
struct Board : TWFdrv {
  Board(const std::string& name, const std::string& address) : TWFdrv(name, 1) {
    UseAxis(0);
    device = TheBus.CreateDevice(name, address, *this);
    device->AddRxPDO(&inputs);
    device->AddRxPDO(&analogInputs, 0, ACC_RXPDO::latestValue);
    device->AddTxPDO(&outputs);
    states.SetStateText(name, "IDLE,RUN,END");
    for (int bit = 0; bit < 16; ++bit) {
      AddInputBit(in[bit], inputs, bit);
      AddOutputBit(outputs, bit, out[bit]);
    }
    BindPosition(0, position);
  }
  void Process() override {
    const auto request = NextRequest(0);
    if (request) Finish(0, request->ticket);
    axes[0].position = static_cast<std::int32_t>(inputs.Get(ACC_FIELD::Dword(0)));
    states.Select(request ? 1 : 0);
  }

  ACC_IMAGE inputs, analogInputs, outputs;
  std::array<plat::Shared<std::uint8_t>, 16> in, out;
  plat::Shared<std::int32_t> position;
  TWFstateList states;
};

/// Controls a pressure and lets a light run over the outputs of a board.
struct Task {
  static void Run(void* argument) {
    auto& self = *static_cast<Task*>(argument);
    self.pid.ComputeSimple(self.board->position);
    const int step = self.cycles++ / 20;
    for (int i = 0; i < 16; ++i) self.board->out[i] = step % 16 == i;
  }
  std::shared_ptr<Board> board;
  TWFpid pid;
  int cycles = 0;
};

/// What was measured, in microseconds.
struct Series {
  explicit Series(std::size_t count) { values.reserve(count); }

  void Add(std::int64_t ticks) { values.push_back(static_cast<int>(ticks / ticksPerUs)); }
  [[nodiscard]] long Between(int from, int to) const {
    return std::ranges::count_if(values, [&](int value) { return value >= from && value < to; });
  }
  std::vector<int> values;
};

/// How late each start is after its tick. The first tick comes when the timer is made, right after this.
class Lateness {
 public:
  explicit Lateness(Series& series) : series_(series) {}

  void Start(std::int64_t now) {
    series_.Add(now - due_);
    due_ += ((now - due_) / period + 1) * period;
  }

 private:
  Series& series_;
  std::int64_t due_ = plat::ticks();
};

/// Both loops run on one core, half a period apart: what holds that core up then meets them alike, and they
/// do not meet each other. Returns at that tenth of a period.
void TakeTurn(int core, int tenth) {
  cpu_set_t cores{};
  CPU_SET(core, &cores);
  sched_setaffinity(0, sizeof cores, &cores);
  while (plat::ticks() % period / (period / 10) != tenth) {
  }
}

}  // namespace

int main(int argc, char** argv) {
  const int cycles = (argc > 1 ? std::atoi(argv[1]) : 60) * 1000;
  const bool isLocked = argc <= 2 && plat::lock_memory();
  const MachineNetwork network;
  TWFapp app;
  bool isRealTime = true;
  plat::on_priority_refused([&] { isRealTime = false; });

  std::vector<std::unique_ptr<sim::Gateway>> gateways;
  std::vector<std::shared_ptr<sim::IoBoard>> nodes;
  TWFauto automation;
  std::vector<TWFdrvPtr> drivers;
  for (int g = 1; g <= gatewayCount; ++g) {
    gateways.push_back(std::make_unique<sim::Gateway>(g));
    for (int n = 1; n <= boardsPerGateway; ++n) {
      using Module = sim::IoBoard::Module;
      nodes.push_back(std::make_shared<sim::IoBoard>(n, std::vector{Module::digital_inputs, Module::analog}));
      gateways.back()->attach(0, nodes.back());
      const std::string number = std::to_string(g) + ":" + std::to_string(n);
      drivers.push_back(std::make_shared<Board>(
          "Board " + number, "tarn_iob:" + std::to_string(g) + "->can0:" + std::to_string(n)));
    }
    if (!gateways.back()->power_on()) return 1;
  }
  if (!TheBus.Connect({})) {
    std::printf("no connection: error %d\n", TheBus.PendingError().code);
    return 1;
  }

  std::vector<std::unique_ptr<Task>> owners;
  std::vector<TWFauto::CyclicTask> tasks;
  for (int i = 0; i < taskCount; ++i) {
    owners.push_back(std::make_unique<Task>());
    owners.back()->board = std::static_pointer_cast<Board>(drivers[i]);
    owners.back()->pid.SetEnabled(true);
    tasks.push_back({Task::Run, owners.back().get()});
  }
  automation.cyclePeriod = 2;  // 1 ms, on the timer alone
  automation.overrunThreshold = 10;

  Series work(cycles), late(cycles), emptyLate(cycles);
  bool failed = false;
  const int core = sched_getcpu();
  plat::Thread cycleThread("automation", plat::Priority::highest, [&] {
    TakeTurn(core, 0);
    Lateness lateness(late);
    TWFcycle cycle(automation, drivers, tasks);
    for (int i = 0; i < cycles && !failed; ++i) {
      TWFcycle::Times times;
      failed = !cycle.RunOnce(times);
      lateness.Start(times.woken);
      work.Add(times.sent - times.woken);
    }
  });
  plat::Thread emptyThread("empty loop", plat::Priority::highest, [&] {
    TakeTurn(core, 5);
    Lateness lateness(emptyLate);
    plat::PeriodicTimer timer(period / ticksPerUs);
    for (int i = 0; i < cycles; ++i) {
      timer.wait();
      lateness.Start(plat::ticks());
    }
  });
  for (int i = 0; i < cycles / 10; ++i) {
    for (const auto& node : nodes) node->set_input(1, 1 + i % 16, i / 16 % 2 == 0);
    plat::sleep_ms(10);
  }
  cycleThread.join();
  emptyThread.join();
  if (failed) std::printf("the cycle ended with error %d\n", TheBus.PendingError().code);
  TheBus.Disconnect();
  TheBus.Free();
  if (failed) return 1;

  std::printf("start late by      cycle  empty loop\n");
  constexpr int limits[] = {0, 10, 20, 50, 100, 200, 500, 1000, 2000, 5000, 1'000'000'000};
  for (std::size_t i = 0; i + 1 < std::size(limits); ++i) {
    std::printf("from %5d us %10ld  %10ld\n", limits[i], late.Between(limits[i], limits[i + 1]),
                emptyLate.Between(limits[i], limits[i + 1]));
  }
  constexpr int tooLate = 500;
  const long count = late.Between(tooLate, 1'000'000'000),
             emptyCount = emptyLate.Between(tooLate, 1'000'000'000);
  Report("the cycle's work at 40 boards, median", Quantile(work.values, 0.5), "us", {Limit::under, 100},
         fmt::format("99 %: {} us", Quantile(work.values, 0.99)));
  // Two counts of the same rare accident differ by chance, seldom by more than this.
  const double chance = 2 * std::sqrt(count + emptyCount);
  Report(fmt::format("starts more than 0.5 ms late, of {}", cycles), static_cast<double>(count), "",
         {Limit::atMost, std::floor(static_cast<double>(emptyCount) + chance)},
         fmt::format("empty loop: {}; {} priority, memory {}", emptyCount,
                     isRealTime ? "real-time" : "normal", isLocked ? "locked" : "not locked"));
}
