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

std::string Traffic(const Count& sent, const Count& received) {
  return fmt::format("{} / {}", sent.load(), received.load());
}

std::string Share(const Count& count, const Count& percent) {
  return fmt::format("{} ({}%)", count.load(), percent.load());
}

std::string Ms(double ms) {
  return fmt::format("{:.2f} ms", ms);
}

std::vector<Figure> CycleFigures(const TWFauto::Statistics& of) {
  return {
      {"Slow Counter Threshold:",
       fmt::format("{} ms", TheAutomation ? TheAutomation->overrunThreshold.load() : 0)},
      {"Slow Cycles Counter:", Share(of.overruns, of.overrunPercent)},
      {"Fast Cycles Counter:", Share(of.eventWakeups, of.eventWakeupPercent)},
      {"Average Cycle Time:", Ms(of.averagePeriod)},
      {"Max Average Cycle Time:", Ms(of.maxAveragePeriod),
       [] {
         if (TheAutomation) TheAutomation->statistics.maxAveragePeriod = 0;
       }},
      {"Max Absolute Cycle Time:", Ms(1000.0 * static_cast<double>(of.maxCycle) / plat::ticks_per_second),
       [] {
         if (TheAutomation) TheAutomation->statistics.maxCycle = 0;
       }},
  };
}

std::vector<TWFautoFigures::Driver> DriverFigures(const TWFauto& automation) {
  std::vector<TWFautoFigures::Driver> figures;
  const std::vector<TWFdrvPtr> drivers = automation.Drivers();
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

TWFautoFigures::Gateway GatewayFigures(const IOB204_GATEWAY& gateway) {
  using enum IOB204_GATEWAY::Statistic;
  const auto parted = [&](std::initializer_list<IOB204_GATEWAY::Statistic> which, std::string_view unit) {
    std::vector<std::int32_t> values;
    for (const auto one : which) values.push_back(gateway.statistics[one]);
    return fmt::format("{} {}", fmt::join(values, " / "), unit);
  };
  TWFautoFigures::Gateway figures{
      gateway.Number(),
      gateway.Name(),
      {{"Loop time ( Current / Max ):", parted({loopTime, maxLoopTime}, "us")},
       {"CAN0 ( Avg / Max / Peak ):", parted({can0Rate, can0MaxRate, can0MaxInstantRate}, "%")},
       {"CAN1 ( Avg / Max / Peak ):", parted({can1Rate, can1MaxRate, can1MaxInstantRate}, "%")}},
      {}};
  for (const auto& block : gateway.Blocks()) figures.blocks.push_back({block, block->Name()});
  return figures;
}

std::vector<PLC_BUS::Board> PlcBoards() {
  const auto* const bus = TheBus.Find<PLC_BUS>();
  return bus ? bus->Boards() : std::vector<PLC_BUS::Board>();
}

}  // namespace

TWFautoFigures TWFautoFigures::Read() {
  static const TWFauto::Statistics none;
  const TWFauto::Statistics& statistics = TheAutomation ? TheAutomation->statistics : none;

  TWFautoFigures figures;
  figures.hasRun = statistics.cycles != 0;
  figures.cycle = CycleFigures(statistics);
  figures.bus = {{"Total SDO:", Traffic(statistics.txSdoWindow, statistics.rxSdoWindow)},
                 {"Total PDO:", Traffic(statistics.txPdoWindow, statistics.rxPdoWindow)}};
  while (auto pid = TWFpid::CopyAt(static_cast<int>(figures.pids.size()))) {
    figures.pids.push_back(std::move(*pid));
  }
  if (TheAutomation) figures.drivers = DriverFigures(*TheAutomation);
  for (const auto& gateway : TheBus.Gateways()) figures.gateways.push_back(GatewayFigures(*gateway));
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
