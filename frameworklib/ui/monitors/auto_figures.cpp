#include "frameworklib/ui/monitors/auto_figures.h"

#include <fmt/format.h>

#include "frameworklib/automation/automation.h"
#include "frameworklib/automation/gateway/function_block.h"
#include "frameworklib/automation/gateway/gateway.h"
#include "frameworklib/automation/softplc/plc_bus.h"
#include "platform/clock.h"

namespace {

using Figure = TWFautoFigures::Figure;
using Count = plat::Shared<std::uint32_t>;

/// Returns the two counts as "sent / received".
std::string Traffic(const Count& sent, const Count& received) {
  return fmt::format("{} / {}", sent.load(), received.load());
}

/// Returns the count with its percentage in brackets.
std::string Share(const Count& count, const Count& percent) {
  return fmt::format("{} ({}%)", count.load(), percent.load());
}

std::string Ms(double ms) {
  return fmt::format("{:.2f} ms", ms);
}

/// Returns the figures of the cycle. A slow cycle is one that took longer than the threshold. A fast one
/// began early, because new data had arrived. Both kinds are counted since the program's start. The
/// percentage in brackets is their share of the cycles in the last period of the statistics, which is usually
/// one second long. Only the two greatest times can be reset.
std::vector<Figure> CycleFigures(const TWFauto::Statistics& statistics) {
  return {
      {"Slow Counter Threshold:",
       fmt::format("{} ms", TheAutomation ? TheAutomation->overrunThreshold.load() : 0)},
      {"Slow Cycles Counter:", Share(statistics.overruns, statistics.overrunPercent)},
      {"Fast Cycles Counter:", Share(statistics.eventWakeups, statistics.eventWakeupPercent)},
      {"Average Cycle Time:", Ms(statistics.averagePeriod)},
      {"Max Average Cycle Time:", Ms(statistics.maxAveragePeriod),
       [] {
         if (TheAutomation) TheAutomation->statistics.maxAveragePeriod = 0;
       }},
      {"Max Absolute Cycle Time:",
       Ms(1000.0 * static_cast<double>(statistics.maxCycle) / plat::ticks_per_second),
       [] {
         if (TheAutomation) TheAutomation->statistics.maxCycle = 0;
       }},
  };
}

/// Returns the figures of all drivers that have a device. A device of the soft PLC is reached through shared
/// memory ("shm"), where no messages are counted.
std::vector<TWFautoFigures::Driver> DriverFigures(const TWFauto& automation) {
  std::vector<TWFautoFigures::Driver> figures;
  const std::vector<TWFdrvPtr> drivers = automation.Drivers();
  // The statistics count each driver's messages by its place in this list.
  for (std::size_t slot = 0; slot < drivers.size(); ++slot) {
    const TWFdrvPtr& driver = drivers[slot];
    if (!driver->device) continue;
    const ACC_BUSTYPE bus = driver->device->busType;
    if (bus == busSoftPlc) {
      figures.push_back({driver, driver->Name() + " (shm)", true, ""});
      continue;
    }
    figures.push_back(
        {driver, driver->Name() + (bus == busModbus ? " (mbus)" : ""), false,
         Traffic(automation.statistics.driverTxPdo[slot], automation.statistics.driverRxPdo[slot])});
  }
  return figures;
}

/// Returns the gateway's loop time, the load of its two CAN lines, and its function blocks.
TWFautoFigures::Gateway GatewayFigures(const IOB204_GATEWAY& gateway) {
  using enum IOB204_GATEWAY::Statistic;
  // Returns several statistics as one text, such as "3 / 5 us".
  const auto joined = [&](std::initializer_list<IOB204_GATEWAY::Statistic> which, std::string_view unit) {
    std::vector<std::int32_t> values;
    for (const auto one : which) values.push_back(gateway.statistics[one]);
    return fmt::format("{} {}", fmt::join(values, " / "), unit);
  };
  // "Max" is the longest loop time, or the highest average load of a CAN line. "Peak" is the highest load of
  // a single moment.
  TWFautoFigures::Gateway figures{
      gateway.Number(),
      gateway.Name(),
      {{"Loop time ( Current / Max ):", joined({loopTime, maxLoopTime}, "us")},
       {"CAN0 ( Avg / Max / Peak ):", joined({can0Rate, can0MaxRate, can0MaxInstantRate}, "%")},
       {"CAN1 ( Avg / Max / Peak ):", joined({can1Rate, can1MaxRate, can1MaxInstantRate}, "%")}},
      {}};
  for (const auto& block : gateway.Blocks()) figures.blocks.push_back({block, block->Name()});
  return figures;
}

/// Returns the boards of the soft PLC that are in use. There are none on a machine without a soft PLC.
std::vector<PLC_BUS::Board> PlcBoards() {
  const auto* const bus = TheBus.Find<PLC_BUS>();
  return bus ? bus->Boards() : std::vector<PLC_BUS::Board>();
}

}  // namespace

TWFautoFigures TWFautoFigures::Read() {
  // Before the machine object exists, all figures of the cycle are 0.
  static const TWFauto::Statistics noStatistics;
  const TWFauto::Statistics& statistics = TheAutomation ? TheAutomation->statistics : noStatistics;

  TWFautoFigures figures;
  figures.hasRun = statistics.cycles != 0;
  figures.cycle = CycleFigures(statistics);
  // The counts named "Window" are those of the last period of the statistics, which is usually one second
  // long.
  figures.bus = {{"Total SDO:", Traffic(statistics.txSdoWindow, statistics.rxSdoWindow)},
                 {"Total PDO:", Traffic(statistics.txPdoWindow, statistics.rxPdoWindow)}};
  // Controllers can come and go meanwhile. So they are copied one by one, until there is no next one.
  while (auto pid = TWFpid::CopyAt(static_cast<int>(figures.pids.size()))) {
    figures.pids.push_back(std::move(*pid));
  }
  if (TheAutomation) figures.drivers = DriverFigures(*TheAutomation);
  for (const auto& gateway : TheBus.Gateways()) figures.gateways.push_back(GatewayFigures(*gateway));
  // The soft PLC's line shows two counts that no other line has. The first counts the outputs on all buses
  // that were dropped because their device was not connected. The second counts the inputs that came from the
  // soft PLC.
  figures.plcTraffic = Traffic(statistics.offlineTxWindow, statistics.plcInputWindow);
  for (const PLC_BUS::Board& board : PlcBoards()) {
    const PLC::Statistics& times = board->statistics;
    figures.plcs.push_back(
        {board->Number(), fmt::format("{} / {}", times.txAverageUs.load(), times.txPeakUs.load())});
  }
  return figures;
}

void TWFautoFigures::ResetPlcStatistics() {
  if (const auto boards = PlcBoards(); !boards.empty()) boards.front()->statistics.Reset();
}
