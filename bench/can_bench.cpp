// What 16 nodes cost the automation cycle on the computer's own CAN bus, and behind a gateway: at most twice
// as much on the former, and no memory. Every input changes each millisecond. Outputs are measured twice: one
// changes in each cycle, as in a machine, and all 16, which is more than a real bus could carry. The only
// argument is the time for each measurement in seconds (5).

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "figures.h"
#include "frameworklib/automation/allocations.h"
#include "frameworklib/automation/board.h"
#include "frameworklib/automation/cycle.h"
#include "platform/clock.h"
#include "simulation/bus/can_node.h"
#include "simulation/bus/gateway.h"
#include "support/machine_network.h"
#include "support/test_app.h"

namespace {

constexpr int nodeCount = 16;
constexpr double ticksPerUs = plat::ticks_per_second / 1e6;

struct Cost {
  double median = 0;  ///< µs
  long allocations = 0;
};

/// `changes`: so many outputs in each cycle. None when the bus failed.
std::optional<Cost> Measure(bool isDirect, int changes, int cycles) {
  const MachineNetwork network;
  std::vector<std::shared_ptr<sim::Node>> boards;
  sim::Gateway gateway(1);
  std::optional<sim::CanNodes> nodes;
  const TestApp app;
  std::vector<std::shared_ptr<BoardDriver>> drivers;
  for (int id = 1; id <= nodeCount; ++id) {
    boards.push_back(std::make_shared<Board>(id));
    const std::string address = (isDirect ? "ixxat_can:" : "tarn_iob:1->can0:") + std::to_string(id);
    drivers.push_back(std::make_shared<BoardDriver>(address, address));
    drivers.back()->device->rxPdos[0].flags = ACC_RXPDO::latestValue;
    if (!isDirect) gateway.attach(0, boards.back());
  }
  if (isDirect) nodes.emplace(boards);
  TWFauto automation;
  automation.cyclePeriod = 2;  // 1 ms, on the timer alone
  if ((!isDirect && !gateway.power_on()) || !TheBus.Connect({})) return std::nullopt;

  std::vector<std::int64_t> work;
  work.reserve(cycles);
  long allocations = 0;
  plat::Event done;
  plat::Thread cycleThread("automation", plat::Priority::highest, [&] {
    TWFcycle cycle(automation, {drivers.begin(), drivers.end()}, {});
    const long before = Allocations();
    for (int i = 1; i <= cycles; ++i) {
      for (int k = 0; k < changes; ++k) drivers[(i + k) % nodeCount]->output.Store(i);
      TWFcycle::Times times;
      if (!cycle.RunOnce(times)) break;
      work.push_back(times.sent - times.woken);
    }
    allocations = Allocations() - before;
    done.set();
  });
  for (std::uint32_t value = 0; !done.wait(1); ++value) {
    for (const auto& board : boards) board->set(inputObject, 1, value);
  }
  cycleThread.join();
  if (!app.errors().empty()) return std::nullopt;
  return Cost{Quantile(work, 0.5) / ticksPerUs, allocations};
}

}  // namespace

int main(int argc, char** argv) {
  const int cycles = std::max(argc > 1 ? std::atoi(argv[1]) : 5, 1) * 1000;
  plat::on_priority_refused([] { std::printf("at normal priority\n"); });
  for (const int changes : {1, nodeCount}) {
    const auto direct = Measure(true, changes, cycles), gateway = Measure(false, changes, cycles);
    if (!direct || !gateway) {
      std::printf("the %s failed\n", direct ? "gateway" : "direct bus");
      return 1;
    }
    const std::string what = fmt::format("the direct bus, {} of its outputs changing", changes);
    ReportRatio(what, direct->median, "a gateway", gateway->median, "us", {Limit::atMost, 2});
    Report("  allocations", static_cast<double>(direct->allocations), "", {Limit::atMost, 0});
  }
}
