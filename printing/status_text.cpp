#include "printing/status_text.h"

#include <fmt/format.h>

#include <algorithm>

#include "model/words/job_state.h"
#include "model/words/machine_state.h"
#include "platform/clock.h"

constinit plat::Shared<std::int32_t> JobAmountReceived, JobAmountExpected;

namespace {

/// The texts of the status line for the states of the machine.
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

/// Returns `part` in % of `whole`, 100 at most. Returns 0 when `whole` is 0.
int Percent(std::int64_t part, std::int64_t whole) {
  return whole > 0 ? static_cast<int>(std::min<std::int64_t>(part * 100 / whole, 100)) : 0;
}

std::string MachineText(MachineStateCode state) {
  for (const auto& row : machineTexts) {
    if (row.state == state) return row.text;
  }
  return "";
}

/// Returns the line for a job that prints or pauses.
std::string PrintingText() {
  const PrintJobRecord job = CurrentJobRecord.get();
  const int percent = Percent(PrintedSwathes, JobSwathes);
  const double metres = job.printedLength / 1000.0;  // the record has mm
  if (!RemoteMode) return fmt::format("Paused... ({} %, {:.1f} meters)", percent, metres);

  // The line also tells how much ink the job uses in an hour on average. That is all the ink that it has used
  // so far, divided by its hours without the pauses.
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
  // While the machine can't print, the line tells of the machine, even if a job is waiting for it.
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
