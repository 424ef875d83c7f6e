/*
 * Keeps the messages of machine errors in one constant table, and hands them to the framework's
 * error registry with one call for each row. A code and two sub-codes select a text, so one code
 * can have a general row and more exact rows beside it. Nothing here raises or shows an error.
 */
#include "machine/error_texts.h"

#include "frameworklib/core/errors.h"
#include "model/codes/machine_errors.h"

namespace {

/// The text of an error with the sub-codes `sub1` and `sub2`. A sub-code of 0 also stands for all values that
/// have no row of their own. Words between < and > are translated, "|" begins a new line, and "$2" stands for
/// the second sub-code.
struct ErrorText {
  // The sub-codes have a meaning only together with this code: rollUpperLimit occurs with the
  // unwinder, the winder and the feeder, each time with another text.
  MachineError code;
  // errorFold has a row with 0 beside foldOnCarriage and foldOnBelt, so a fold with another
  // sub-code still gets "Fold detected".
  int sub1;
  // Points to a string literal, which lasts as long as the program, so the pointer stays valid
  // after the registration.
  const char* text;
  // Stands last, so that most rows can leave it out and get 0. pmuTankNotLoaded needs it, because
  // its two tanks have different texts. The rows with "$2" leave it 0, so one row serves all
  // tanks: a second sub-code of 3 puts a 3 into the text.
  int sub2 = 0;
};

// The texts of errorPhases and errorHeadsPower have no < and >, so they are shown untranslated. In
// "<Carriage unit>: <Disabled>" the two phrases are translated separately, and the colon stays.
constexpr ErrorText errorTexts[] = {
    {errorCappingMotion, 0, "<Capping motion error>"},
    {errorWiperPositionUnknown, 0, "<Can't move!>|<Wiper position unknown>"},
    {errorCappingWhileCarriageMoves, 0, "<Closing capping while carriage is moving>"},
    {errorCappingAtWrongPosition, 0, "<Closing capping with carriage in wrong position>"},
    {errorXMotorCalibration, 0, "<X motor calibration failed>"},
    {errorHomingAbortedByFold, 0, "<Initialization aborted due to fold detected>"},
    {errorWiperEngaged, 0, "<Wiper engaged>"},
    {errorWiperBlockedByCarriage, 0, "<Cannot move wiper>|<Carriage engaged>"},
    {errorCappingBlockedByWiper, 0, "<Cannot close capping>|<Wiper engaged>"},
    {errorCarriageBlockedByBelt, 0, "<Cannot move carriage>|<Belt engaged>"},
    {errorLoweringBlockedByWiper, 0, "<Cannot move down carriage>|<Wiper engaged>"},
    {errorLoweringBlockedByBelt, 0, "<Cannot move down carriage>|<Belt engaged>"},
    {errorZNotReadyAtHoming, 0, "<Z Axis not ready, init fault>|<Switch off and on machine>"},
    {errorXBlockedByZNotReady, 0, "<Cannot move X>|<Z Axis not ready>"},
    {errorXBlockedByZNotReady, xWithoutCarriageBoard, "<Cannot move X>|<Carriage unit>: <Disabled>"},
    {errorXBlockedByZNotReady, xWithoutZDrive, "<Cannot move X>|<Z Axis unit>: <Disabled>"},

    {errorPmu, pmuTankNotLoaded,
     "<PMU unit>|<Unable to load positive pressure tank. Maybe the airgun is open?>", pmuPositiveTank},
    {errorPmu, pmuTankNotLoaded,
     "<PMU unit>|<Unable to load negative pressure tank. Air leaking from degasser pipe?>", pmuNegativeTank},
    {errorPmu, pmuNegativeCycleTimeout, "<PMU unit>|<Negative pressure cycle timeout>"},
    {errorPmu, pmuPositiveCycleTimeout, "<PMU unit>|<Positive pressure cycle timeout>"},
    {errorPmu, pmuNegativePressureLost,
     "<PMU unit>|<Unable to maintain negative pressure! Air leaking from carriage pipe?>"},
    {errorPmu, pmuFeedbackSensor, "<PMU unit>|<Feedback sensor failure>"},
    {errorPmu, pmuBoardFailure, "<PMU unit>|<Board failure>"},
    {errorPmu, pmuDegasserTrap, "<PMU unit>|<Degasser vacuum trap warning>"},
    {errorPmu, pmuExternalAirMissing, "<PMU unit>|<External air source missing>"},
    {errorIss, issInkLoadingFailure, "<ISS unit>|<Secondary tank> $2|<ink loading failure>"},
    {errorRestoreInkPressure, 0, "<Restore ink pressure timeout>"},
    {errorCarriageUnit, carriageTankOverfull, "<Carriage unit>|<Secondary tank> $2|<max level reached>"},
    {errorCarriageUnit, carriageInkInDegasserTrap, "<Carriage unit>|<Ink present in degasser vacuum trap>"},
    {errorCarriageUnit, carriageInkInVacuumTrap,
     "<Carriage unit>|<Ink present in secondary tank vacuum trap>"},
    {errorCarriageUnit, carriageInkEmptyInRecirculation,
     "<Carriage unit>|<Ink discharged while recirculation active>"},

    {errorDryer, dryerThermalProtection, "<Dryer unit>|<Thermal protection>"},
    {errorDryer, dryerFanThermalProtection, "<Dryer unit>|<Fan thermal protection>"},
    {errorDryer, dryerHeaterThermalProtection, "<Dryer unit>|<Heater thermal protection>"},
    {errorDryer, dryerTemperatureSensor, "<Dryer unit>|<Temperature sensor failure>"},
    {errorIrLamps, irLampsNotReady, "<IR unit>|<IR not ready>"},

    {errorUnwinder, rollUpperLimit, "<Unwinder unit>|<Upper limit reached>"},
    {errorUnwinder, rollSetpointSearchTimeout, "<Unwinder unit>|<Timeout during setpoint search>"},
    {errorUnwinderDirection, 0, "<Unwinder wrong force direction or no tension>"},
    {errorWinder, rollUpperLimit, "<Winder unit>|<Upper limit reached>"},
    {errorWinder, rollSetpointSearchTimeout, "<Winder unit>|<Timeout during setpoint search>"},
    {errorFeeder, rollUpperLimit, "<Feeder unit>|<Upper limit reached (front)>"},
    {errorFeeder, rollSetpointSearchTimeout, "<Feeder unit>|<Timeout during setpoint search>"},
    {errorFeeder, rollLowerLimit, "<Feeder unit>|<Lower limit reach (front)>"},

    {errorFold, 0, "<Fold detected>"},
    {errorFold, foldOnCarriage, "<Fold detected on carriage>"},
    {errorFold, foldOnBelt, "<Fold detected on belt>"},
    {errorPhases, 0, "Power supply line|phases out of sequence"},
    {errorHeadsPower, 0, "Heads power|Overcurrent or|thermal switch open"},
    {errorSafetyController, safetyMotionStopped, "<Motion stopped from SafePLC>"},
    {errorYMotorCooler, 0, "<Y motor cooler overload>"},
};

}  // namespace

void ERR_RegisterMachineErrors() {
  // These names take the members by position. If the order in ErrorText changes, this list must
  // change with it. The compiler would not notice exchanged sub-codes, because both are int.
  for (const auto& [code, sub1, text, sub2] : errorTexts) {
    // The registry takes both sub-codes before the text, unlike the rows of the table. All these
    // errors get the same errorContinueButton.
    ERR_Register2(code, sub1, sub2, text, errorContinueButton);
  }
}
