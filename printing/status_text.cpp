#include "printing/status_text.h"

#include <fmt/format.h>

#include <algorithm>

#include "model/words/job_state.h"
#include "model/words/machine_state.h"
#include "platform/clock.h"

constinit plat::Shared<std::int32_t> JobAmountReceived, JobAmountExpected;

namespace {

constexpr struct {
  MachineStateCode state;
  const char* text;
} machineTexts[] = {
    {MachineStateCode::booting, "Booting..."},
    {MachineStateCode::initializationRequired, "Initialization required"},
    {MachineStateCode::initializing, "Initializing..."},
    {MachineStateCode::ready, "Ready..."},
    {MachineStateCode::emergency, "Emergency"},
    {MachineStateCode::maintenance, "Maintenance"},
    {MachineStateCode::firstSetup, "First setup"},
    {MachineStateCode::error, "Error"},
    {MachineStateCode::halt, "Halt"},
};

int Percent(std::int64_t part, std::int64_t whole) {
  return whole > 0 ? static_cast<int>(std::min<std::int64_t>(part * 100 / whole, 100)) : 0;
}

std::string MachineText(MachineStateCode state) {
  for (const auto& row : machineTexts) {
    if (row.state == state) return row.text;
  }
  return "";
}

std::string PrintingText() {
  const PrintJobRecord job = CurrentJobRecord.get();
  const int percent = Percent(PrintedSwathes, JobSwathes);
  const double metres = job.printedLength / 1000.0;
  if (!RemoteMode) return fmt::format("Paused... ({} %, {:.1f} meters)", percent, metres);

  double millilitres = 0;
  for (const PrintJobRecord::Ink& ink : job.inks) millilitres += ink.inkToPrint;
  const double hours = static_cast<double>(plat::now().seconds - job.startTime - job.pauseTime) / 3600;
  return fmt::format("Printing... ({} %, {:.1f} meters, {:.1f} ml/h)", percent, metres,
                     hours > 0 ? millilitres / hours : 0.0);
}

}  // namespace

int PRINT_GetProgress() {
  return Percent(JobAmountReceived, JobAmountExpected);
}

std::string PRINT_GetStatusText() {
  const MachineStateCode machine = MachineState;
  if (machine != MachineStateCode::ready && machine != MachineStateCode::maintenance) {
    return MachineText(machine);
  }
  switch (JobState) {
    case JobStateCode::idle:
      break;
    case JobStateCode::starting:
      return "Starting print job...";
    case JobStateCode::receiving:
      return fmt::format("Receiving data... ({} %)", PRINT_GetProgress());
    case JobStateCode::heating:
      return "Warming up inks...";
    case JobStateCode::awaitingRemoteMode:
    case JobStateCode::printing:
      return PrintingText();
    case JobStateCode::aborting:
      return "Aborting...";
  }
  return MachineText(machine);
}
