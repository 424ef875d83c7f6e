// What the monitors cost the automation cycle of a machine with 40 boards: with all of them open and the
// graph sampling every millisecond its work is to rise by less than 1 us, and it is to allocate nothing.
// Rounds with and without them take turns. The only argument is the time of a round in seconds (5).

#include <QEventLoop>
#include <cstdlib>
#include <vector>

#include "figures.h"
#include "frameworklib/automation/allocations.h"
#include "frameworklib/automation/cycle.h"
#include "frameworklib/ui/monitors/graph.h"
#include "frameworklib/ui/monitors/hud_touch.h"
#include "frameworklib/ui/monitors/monitors.h"
#include "frameworklib/ui/offscreen_application.h"
#include "platform/clock.h"
#include "support/test_app.h"
#include "support/watched_machine.h"

namespace {

constexpr int boardsPerGateway = 20, rounds = 3;

struct Work {
  [[nodiscard]] double MedianUs() { return 1e6 * Quantile(ticks, 0.5) / plat::ticks_per_second; }
  std::vector<std::int64_t> ticks;
  long allocations = 0;
};

void OpenAll(TWFmonitors& monitors) {
  enum GraphButton { run = 1, everyMs = 6 };
  monitors.phases.Open();
  monitors.gateways.Open();
  monitors.automation.Open();
  for (const TWFautoMonitor::Line& line : monitors.automation.Lines()) {
    if (line.action) line.action();
  }
  TheGraph.Open(0, 0);
  for (const int button : {run, everyMs}) ClickButton(TheGraph, button);
}

/// Runs the cycle on its thread, and the windows on this one, while the boards' inputs change.
void Measure(WatchedMachine& machine, int cycles, Work& work) {
  QEventLoop windows;
  plat::Shared<bool> isOver = false;
  const plat::Thread inputs("inputs", plat::Priority::normal, [&] {
    for (int i = 0; !isOver; ++i) {
      for (const auto& board : machine.boards) board->set_analog_input(machine.analog, 1, i % 40);
      plat::sleep_ms(10);
    }
  });
  work.ticks.reserve(work.ticks.size() + cycles);
  const plat::Thread cycleThread("automation", plat::Priority::highest, [&] {
    TWFcycle cycle(machine.automation, machine.automation.Drivers(), {});
    const long before = Allocations();
    for (int i = 0; i < cycles; ++i) {
      TWFcycle::Times times;
      if (!cycle.RunOnce(times)) std::abort();
      work.ticks.push_back(times.sent - times.woken);
    }
    work.allocations += Allocations() - before;
    isOver = true;
    QMetaObject::invokeMethod(&windows, &QEventLoop::quit, Qt::QueuedConnection);
  });
  windows.exec();
}

}  // namespace

int main(int argc, char** argv) {
  const int cycles = (argc > 1 ? std::atoi(argv[1]) : 5) * 1000;
  const OffscreenApplication application;
  const TestApp app;
  WatchedMachine machine(boardsPerGateway);
  TWFmonitors monitors;
  machine.Build();
  machine.automation.cyclePeriod = 2;  // 1 ms, on the timer alone
  if (!TheBus.Connect({})) return 1;
  for (const auto& driver : machine.drivers)
    TheGraph.AddTrace(driver->Name().c_str(), &driver->axes[0].position, 0, 100);

  Work closed, open;
  qsizetype windows = 0;
  for (int round = 0; round < rounds; ++round) {
    Measure(machine, cycles, closed);
    OpenAll(monitors);
    windows = HudWindows().size();
    Measure(machine, cycles, open);
    HUDwnd::CloseAll();
    // Controllers go on recording for a window that is closed.
    for (const auto& driver : machine.drivers) driver->pid.historyInterval = 0;
  }
  TheGraph.RemoveTraces();

  constexpr double mostMoreUs = 1;
  const double alone = closed.MedianUs();
  Report(fmt::format("the cycle's work with {} windows open", windows), open.MedianUs(), "us",
         {Limit::under, alone + mostMoreUs}, fmt::format("{:.4g} with none open", alone));
  Report("  allocations", static_cast<double>(open.allocations), "", {Limit::atMost, 0});
}
