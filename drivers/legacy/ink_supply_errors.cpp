// The errors of the ink-supply unit: how they are raised, and their texts.

#include <fmt/format.h>

#include <algorithm>

#include "drivers/legacy/ink_supply_plc.h"
#include "model/codes/error_flags.h"
#include "model/machine_model.h"
#include "model/words/plotter_words.h"

namespace {

constexpr BlockField errorCodeField{24, 2};  ///< the bytes of the status object that tell the error
/// The unit's error code for an emergency. The panel answers an emergency by itself, so this error is not
/// raised.
constexpr int emergency = 30;
/// The unit's error code 3 has two meanings. On some models it means that the air pressure is low, or that
/// the Venturi nozzle, which makes the ink's vacuum, has failed. On the others it means that a main tank is
/// too full.
constexpr int pressureOrLevel = 3;

/// Errors of the unit that have a text of their own. Each row has the unit's error code, the text, and flags
/// that say how the operator can go on.
constexpr TWFerrorRow errorRows[] = {
    {2, "<Ink Supply unit>|MISOMOSI failure", errorContinueButton},
    {49, "<Ink Supply unit>|<Degasser fault>", errorPauses},
    {50, "<Ink Supply unit>|<Degasser timeout>", errorPauses},
    {59, "<Ink Supply unit>|CAN aux initialization error", errorContinueButton},
    {72, "UV Lamps|Left lamp failure", errorContinueButton},
    {73, "UV Lamps|Right lamp failure", errorContinueButton},
    {74, "UV Lamps|Carriage halted with lamps ON", errorContinueButton},
};

/// A run of neighbouring codes, which stand for the same error of several tanks, boards or phases. The error
/// is raised with two sub-codes: the first code of the run, and the number of the tank, board or phase. These
/// numbers begin with 1.
struct ErrorRun {
  int first, count;
  std::string_view text;  ///< "{}" gets the number when the text is registered, "$2" when the error is raised
};
/// The runs of neighbouring error codes. Their texts spell the unit's name in two ways, and each spelling has
/// a translation.
constexpr ErrorRun errorRuns[] = {
    {31, inkChannelLimit, "<InkSupply unit>|<Secondary tank> $2|<max level reached>"},
    {51, inkChannelLimit, "<InkSupply unit>|<Secondary tank> $2|<ink loading failure>"},
    {60, inkChannelLimit, "<InkSupply unit>|CAN aux error|Board $2 mismatch"},
    {68, 4, "<Ink Supply unit>|CAN aux reinit phase {} failed"},
};

/// The models whose unit reports a failure of the air pressure or of the Venturi nozzle as `pressureOrLevel`.
/// On the other models this code means that a main tank is too full.
constexpr ModelSet withVenturi = models::legacyFamily - ModelSet{MachineModel::VXK, MachineModel::VXK2};

}  // namespace

void LEGACY_RegisterInkSupplyErrors(Legacy_InkSupply_PLC& unit) {
  // An error that has no text of its own gets the general text, in which "$e" stands for the error's numbers.
  unit.RegisterErrors("<InkSupply unit>|<Error> $e", errorRows);
  unit.RegisterError1(errorDriver, pressureOrLevel,
                      ModelIs(withVenturi) ? "<Ink Supply unit>|<Air pressure low or Venturi failure>"
                                           : "<Ink Supply unit>|<Primary tank max level reached>",
                      errorContinueButton);
  unit.RegisterError2(errorDriver, legacyHandshakeError, handshakeResetError,
                      "<Ink Supply unit>|Acknowledge timeout|Reset Error bit", errorRestartProgramButton);
  // In a run of codes each tank, board or phase has an error of its own, whose text shows its number. A text
  // with "{}" gets the number here. In the other texts "$2" stands for the error's second sub-code, which is
  // this number.
  for (const auto& [first, count, text] : errorRuns) {
    for (int number = 1; number <= count; ++number) {
      unit.RegisterError2(errorDriver, first, number, fmt::format(fmt::runtime(text), number),
                          errorContinueButton);
    }
  }
}

void Legacy_InkSupply_PLC::HandleUnitError() {
  if (!HasErrorFlag()) {
    isErrorRaised_ = false;
  } else {
    // The reset of an error begins only once the unit has told the error's code. After three questions in
    // vain RaiseUnitError returns true as well, so that the reset begins all the same.
    if (!isErrorRaised_ && !RaiseUnitError()) return;
    isErrorRaised_ = true;
    // The request is set in each cycle, so the reset is repeated until the unit shows no error.
    Plotter.inkUnit.errorResetRequest = 1;
  }
  // The monitors show the step that RunErrorReset returns.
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

  // A run is a row of neighbouring codes that stand for the same error of several tanks, boards or phases.
  // Such a code is raised as the first code of its run, with its number in the run as a sub-code.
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
