// The errors of the ink-supply unit: how they are raised, and their texts.

#include <fmt/format.h>

#include <algorithm>

#include "drivers/legacy/ink_supply_plc.h"
#include "model/codes/error_flags.h"
#include "model/machine_model.h"
#include "model/words/plotter_words.h"

namespace {

constexpr BlockField errorCodeField{24, 2};  // lies in the status
// Some of the unit's error codes.
constexpr int emergency = 30;
constexpr int pressureOrLevel = 3;  // means either, depending on the machine's model

constexpr TWFerrorRow errorRows[] = {
    {2, "<Ink Supply unit>|MISOMOSI failure", errorContinueButton},
    {49, "<Ink Supply unit>|<Degasser fault>", errorPauses},
    {50, "<Ink Supply unit>|<Degasser timeout>", errorPauses},
    {59, "<Ink Supply unit>|CAN aux initialization error", errorContinueButton},
    {72, "UV Lamps|Left lamp failure", errorContinueButton},
    {73, "UV Lamps|Right lamp failure", errorContinueButton},
    {74, "UV Lamps|Carriage halted with lamps ON", errorContinueButton},
};

/// Neighbouring codes for the same error of several tanks or boards, or of several phases. They are raised as
/// the first code, with their number in the run as the second sub-code. Numbers begin with 1.
struct ErrorRun {
  int first, count;
  std::string_view text;  ///< "{}" and "$2" stand for the number
};
constexpr ErrorRun errorRuns[] = {
    {31, inkChannelLimit, "<InkSupply unit>|<Secondary tank> $2|<max level reached>"},
    {51, inkChannelLimit, "<InkSupply unit>|<Secondary tank> $2|<ink loading failure>"},
    {60, inkChannelLimit, "<InkSupply unit>|CAN aux error|Board $2 mismatch"},
    {68, 4, "<Ink Supply unit>|CAN aux reinit phase {} failed"},
};

/// The models whose unit reports a failure of the air pressure or of the Venturi as `pressureOrLevel`. On the
/// other models this code means that a main tank is too full.
constexpr ModelSet withVenturi = models::legacyFamily - ModelSet{MachineModel::VXK, MachineModel::VXK2};

}  // namespace

void LEGACY_RegisterInkSupplyErrors(Legacy_InkSupply_PLC& unit) {
  unit.RegisterErrors("<InkSupply unit>|<Error> $e", errorRows);
  unit.RegisterError1(errorDriver, pressureOrLevel,
                      ModelIs(withVenturi) ? "<Ink Supply unit>|<Air pressure low or Venturi failure>"
                                           : "<Ink Supply unit>|<Primary tank max level reached>",
                      errorContinueButton);
  unit.RegisterError2(errorDriver, legacyHandshakeError, handshakeResetError,
                      "<Ink Supply unit>|Acknowledge timeout|Reset Error bit", errorRestartProgramButton);
  for (const auto& [first, count, text] : errorRuns) {
    for (int number = 1; number <= count; ++number) {
      unit.RegisterError2(errorDriver, first, number, fmt::format(fmt::runtime(text), number),
                          errorContinueButton);
    }
  }
}

/// The reset of an error begins once the unit has told the error's code, or was asked for it in vain three
/// times.
void Legacy_InkSupply_PLC::HandleUnitError() {
  if (!HasErrorFlag()) {
    isErrorRaised_ = false;
  } else {
    if (!isErrorRaised_ && !RaiseUnitError()) return;
    isErrorRaised_ = true;
    Plotter.inkUnit.errorResetRequest = 1;
  }
  resetState_.Select(RunErrorReset(Plotter.inkUnit.errorResetRequest));
}

bool Legacy_InkSupply_PLC::RaiseUnitError() {
  constexpr int mostReads = 3;
  const auto status = ReadUnitStatus();
  if (!status && ++failedStatusReads_ < mostReads) {
    // The next cycle tries again, so the bus error of this attempt is not reported.
    TheBus.DropError(accSdoReadFailed, device->node);
    return false;
  }
  failedStatusReads_ = 0;
  if (!status) {
    // The operator is told of the failed reading in place of the unit's error.
    LEGACY_ReportPendingError();
    return true;
  }

  const int code = status->Get(errorCodeField);
  const auto run = std::ranges::find_if(
      errorRuns, [&](const ErrorRun& row) { return code >= row.first && code < row.first + row.count; });
  if (run != std::end(errorRuns)) {
    SetError(errorDriver, run->first, code - run->first + 1);
  } else if (code != emergency) {  // the panel answers an emergency by itself
    SetError(errorDriver, code);
  }
  return true;
}
