// The automation cycle of a machine with 40 boards behind two simulated gateways and 30 tasks, at a period of
// 1 ms: its work is to stay under 100 us in the median, and fewer than 1 in 10,000 cycles may start more than
// 0.5 ms late. Beside it runs an empty loop of the same period and priority, which shows what the computer
// allows. The only argument is the time in seconds (60).

#include <algorithm>
#include <array>
#include <cstdio>
#include <cstdlib>
#include <memory>
#include <string>
#include <vector>

#include "frameworklib/automation/control/pid.h"
#include "frameworklib/automation/control/state_list.h"
#include "frameworklib/automation/cycle.h"
#include "frameworklib/core/app.h"
#include "platform/clock.h"
#include "simulation/bus/gateway.h"
#include "simulation/devices/io_board.h"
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
  [[nodiscard]] int At(double part) {
    std::ranges::sort(values);
    return values[static_cast<std::size_t>(part * static_cast<double>(values.size() - 1))];
  }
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

}  // namespace

int main(int argc, char** argv) {
  const int cycles = (argc > 1 ? std::atoi(argv[1]) : 60) * 1000;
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
  const std::uint32_t received = TheBus.counters.rxMessages, sent = TheBus.counters.txMessages;
  plat::Thread cycleThread("automation", plat::Priority::highest, [&] {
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

  std::printf("%d cycles, %s priority; %u messages received, %u sent\n\n", cycles,
              isRealTime ? "real-time" : "normal", TheBus.counters.rxMessages - received,
              TheBus.counters.txMessages - sent);
  std::printf("work      median %d us, 99%% %d us, most %d us\n\n", work.At(0.5), work.At(0.99), work.At(1));
  std::printf("start late by      cycle  empty loop\n");
  constexpr int limits[] = {0, 10, 20, 50, 100, 200, 500, 1000, 2000, 5000, 1'000'000'000};
  for (std::size_t i = 0; i + 1 < std::size(limits); ++i) {
    std::printf("from %5d us %10ld  %10ld\n", limits[i], late.Between(limits[i], limits[i + 1]),
                emptyLate.Between(limits[i], limits[i + 1]));
  }
  constexpr int tooLate = 500;
  std::printf("more than %d us late: %.2f in 10,000 (empty loop %.2f)\n", tooLate,
              1e4 * late.Between(tooLate, 1'000'000'000) / cycles,
              1e4 * emptyLate.Between(tooLate, 1'000'000'000) / cycles);
  TheBus.Disconnect();
  TheBus.Free();
  return failed ? 1 : 0;
}
