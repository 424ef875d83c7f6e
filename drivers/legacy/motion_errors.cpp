// The errors of the motion unit: how they are raised, and their texts.

#include <algorithm>

#include "drivers/legacy/motion_plc.h"
#include "model/codes/error_flags.h"
#include "model/words/plotter_words.h"

using namespace motion_unit;

namespace {

// The unit tells its last error by one code. The code of an axis's error is the error's number plus 100 for
// X, 200 for Y, 300 for Z and 400 for S, the moving roll. Each code below 100 has a meaning of its own.
constexpr int codesPerAxis = 100;

/// `linkFailure` is the sub-code with which a failure of the link between the unit's processors is raised.
/// The unit's own codes for such failures are `linkCodes` plus 1 to 99.
constexpr int linkFailure = 2, linkCodes = 500;

/// The unit's codes for which the operator gets no error box: the emergency (30), which the panel answers by
/// itself, and the errors 11, 12, 17 and 18 of single axes. On the motor boards (IobMotorBoard) errors with
/// these numbers are position limits. The unit is told to reset all these errors like any other.
constexpr int unraisedCodes[] = {30, 111, 112, 117, 118, 211, 212, 311, 312, 317, 318, 417, 418};
/// The unit's codes for X, Y, Z and S when the axis is not homed.
constexpr int notHomedCodes[] = {3, 4, 22, 59};

/// An error of X, Y or Z that is raised with an error code of its own in place of errorDriver. Its text is in
/// `axisTexts`. Only an error of a limit switch has no text there, and gets the text that the program has for
/// the limit switches of all drivers.
struct AxisError {
  static constexpr int unitsCode = -1;  ///< stands for the unit's code in a sub-code
  int number;                           ///< the error's number within the codes of its axis
  TWFdriverError code;
  int sub1 = 0, sub2 = 0;
};
constexpr AxisError axisErrors[] = {
    {1, errorLimitSwitch, limitMinimum, AxisError::unitsCode},
    {2, errorLimitSwitch, limitMaximum, AxisError::unitsCode},
    {7, errorAxisParameter, 0},  // the axis has no parameters
    {8, errorAxisParameter, 1},  // a parameter of the axis is invalid
    {15, errorDriverFault, AxisError::unitsCode},
};

/// The text for all errors that have none of their own. "$e" stands for the error's numbers.
constexpr std::string_view generalText = "<Motion unit>|<Error> $e";

/// The errors of the unit as a whole, by the unit's codes. The texts for 3, 4, 22, 30 and 59 are only seen in
/// the list of all errors (TWFerrors::DumpErrors). RaiseUnitError does not raise 30, and raises the others as
/// errorHomeNotExecuted, which has a text of its own.
constexpr TWFerrorRow errorRows[] = {
    {2, "<Motion unit>|<MISOMOSI failure>", errorContinueButton},
    {3, "<Motion unit>|<X homing not executed>", errorNeedsRestart | errorContinueButton},
    {4, "<Motion unit>|<Y homing not executed>", errorNeedsRestart | errorContinueButton},
    {5, "<Motion unit>|<X positioning start timeout>", 0},
    {6, "<Motion unit>|<Y positioning start timeout>", 0},
    {7, "<Motion unit>|<X home start timeout>", 0},
    {8, "<Motion unit>|<Forward Y jog start timeout>", 0},
    {9, "<Motion unit>|<Reverse Y jog start timeout>", 0},
    {10, "<Motion unit>|<Forward X jog start timeout>", 0},
    {11, "<Motion unit>|<Reverse X jog start timeout>", 0},
    {12, "<Motion unit>|<X command timeout>", 0},
    {13, "<Motion unit>|<Closing capping timeout>", 0},
    {14, "<Motion unit>|<Opening capping timeout>", 0},
    {15, "<Motion unit>|<Forward X jog while capping engaged>", 0},
    {16, "<Motion unit>|<Reverse X jog while capping engaged>", 0},
    {17, "<Motion unit>|<X home while capping engaged>", 0},
    {18, "<Motion unit>|<X positioning while capping engaged>", 0},
    {19, "<Motion unit>|<Z home start timeout>", 0},
    {20, "<Motion unit>|<Z command timeout>", 0},
    {21, "<Motion unit>|<Z positioning start timeout>", 0},
    {22, "<Motion unit>|<Z homing not executed>", errorRestartButton},
    {23, "<Motion unit>|<Forward Z jog start timeout>", errorContinueButton},
    {24, "<Motion unit>|<Reverse Z jog start timeout>", errorContinueButton},
    {25, "<Motion unit>|<Forward Z jog end timeout>", errorContinueButton},
    {26, "<Motion unit>|<Reverse Z jog end timeout>", errorContinueButton},
    {27, "<Motion unit>|<Forward X jog end timeout>", errorContinueButton},
    {28, "<Motion unit>|<Reverse X jog end timeout>", errorContinueButton},
    {29, "<Motion unit>|<Capping engaged while moving>", 0},
    {30, "<Motion unit>|<Emergency pressed>", 0},
    {31, "<Motion unit>|<Thermal switch>", 0},
    {32, "<Motion unit>|<Rear cover open while moving belt>", errorContinueButton},
    {34, "<Motion unit>|<Wiper does not rise up>", 0},
    {35, "<Motion unit>|<Wiper does not move>", 0},
    {36, "<Motion unit>|<Wiper does not return>", 0},
    {37, "<Motion unit>|<Wiper does not go down>", 0},
    {38, "<Motion unit>|<Fold detected while moving carriage>", errorContinueButton},
    {39, "<Motion unit>|<Cover opened while moving carriage>", errorContinueButton},
    {40, "<Motion unit>|<Moving roll homimg failure>", errorContinueButton},
    {41, "<Motion unit>|<Moving roll command exec failed>", errorContinueButton},
    {42, "<Motion unit>|<Moving roll move forward failure>", errorContinueButton},
    {43, "<Motion unit>|<Moving roll move backward failure>", errorContinueButton},
    {44, "<Motion unit>|<Carriage Z axis drive failure>", errorContinueButton},
    {45, "<Motion unit>|<Belt drive failure>", errorContinueButton},
    {46, "<Motion unit>|<Moving roll driver failure>", errorContinueButton},
    {47, "<Motion unit>|<Washer thermal switch>", errorMaintenanceButton},
    {48, "<Motion unit>|<Widener thermal switch>", errorMaintenanceButton},
    {49, "<Motion unit>|<Exauster thermal switch>", errorMaintenanceButton | errorContinueButton},
    {50, "<Motion unit>|<Unwinder driver failure>", errorMaintenanceButton},
    {51, "<Motion unit>|<Centering left limit>", errorIgnoreButton},
    {52, "<Motion unit>|<Centering right limit>", errorIgnoreButton},
    {53, "<Motion unit>|<Centering failure>", errorPauses},
    {54, "<Motion unit>|<Wiper home timeout>", errorMaintenanceButton},
    {55, "<Motion unit>|<Wiper end timeout>", errorMaintenanceButton},
    {56, "<Motion unit>|<Wiper down timeout>", errorMaintenanceButton},
    {57, "<Motion unit>|<Wiper failure>", errorMaintenanceButton},
    {58, "<Motion unit>|<Pressure roll release timeout>", errorMaintenanceButton},
    {59, "<Motion unit>|<Moving roll homing not executed>", errorMaintenanceButton},
    {84, "<Motion unit>|<Pressure roll overtemperature>", errorMaintenanceButton},
    {85, "<Motion unit>|<Extraction roll timeout reached>", errorPauses},
    {86, "<Motion unit>|<Command handshake timeout>", errorPauses},
    {87, "<Motion unit>|<X drive failure>", 0},
    {88, "<Motion unit>|<Z axis out of position>", 0},
    {89, "<Motion unit>|<Z axis out of position>", 0},
    {90, "<Motion unit>|<Cover opened while moving Z>", errorContinueButton},
    {91, "<Motion unit>|<Wiper failure or too fast>", 0},
    {92, "<Motion unit>|<Wiper sensors mismatch>", 0},
};

/// The errors of a unit that does not answer a handshake, in which the program sets one bit and the unit
/// answers with another (see LegacyHandshake).
constexpr TWFerrorRow handshakeRows[] = {
    {handshakeResetError, "<Motion unit>|<Acknowledge timeout>|<Reset Error bit>", errorRestartProgramButton},
    {handshakeEncoderNotReady, "<Motion unit>|<Acknowledge timeout>|<Encoder not ready>",
     errorRestartProgramButton},
    {handshakeEncoderStaysReady, "<Motion unit>|<Acknowledge timeout>|<Encoder ready steady on>",
     errorRestartProgramButton},
};

/// Errors that each of X, Y, Z and S has, by their numbers within the codes of the axis.
constexpr TWFerrorRow eachAxisRows[] = {
    {3, "<Motion unit>|$a S ramp failure"},
    {4, "<Motion unit>|$a L ramp failure"},
    {6, "<Motion unit>|$a timeout"},
    {9, "<Motion unit>|$a <communication failure>"},
    {10, "<Motion unit>|$a <encoder failure>"},
};

/// A text for an error of any axis. An error that is raised for an axis finds only texts that were registered
/// for axes. So `generalText` is here as well.
struct AxisText {
  TWFdriverError code;
  TWFerrorRow row;
};
constexpr AxisText axisTexts[] = {
    {errorDriver, {0, generalText, 0}},
    {errorDriver, {213, "<Motion unit>|<Belt protection alarm>", errorContinueButton}},
    {errorDriver, {214, "<Motion unit>|<Belt introduction alarm>", errorContinueButton}},
    {errorAxisParameter, {0, "<Motion unit>|$a <parameters not set>", 0}},
    {errorAxisParameter, {1, "<Motion unit>|$a <invalid parameter>", 0}},
    {errorSoftwareLimit,
     {limitMinimum, "<Motion unit>|$a <software min limit reached>", errorContinueButton}},
    {errorSoftwareLimit,
     {limitMaximum, "<Motion unit>|$a <software max limit reached>", errorContinueButton}},
    // Every driver fault of the unit gets this text, whatever its sub-code is, because the unit has no other
    // text for such faults. The sub-code 2 is only seen in the list of all errors (TWFerrors::DumpErrors).
    {errorDriverFault, {2, "<Motion unit>|$a <driver failure>", errorContinueButton}},
};

}  // namespace

void LEGACY_RegisterMotionErrors(Legacy_Motion_PLC& unit) {
  unit.RegisterErrors(generalText, errorRows);
  // Of the failures of the link between the unit's processors, only the last one has a text of its own:
  // number 99, which is the unit's code 599.
  unit.RegisterError2(errorDriver, linkFailure, 99, "<Motion unit>|<MISOMOSI error>", errorContinueButton);
  for (const auto& [which, text, flags] : handshakeRows) {
    unit.RegisterError2(errorDriver, legacyHandshakeError, which, text, flags);
  }
  // An error that is raised for an axis finds only texts that are registered for axes.
  for (const auto& [code, row] : axisTexts) {
    ERR_RegisterAxis1(&unit, errorAnyAxis, code, row.subCode, row.text, row.flags);
  }
  // These errors are raised with the unit's own code, such as 203 for the number 3 of Y.
  for (int axis = axisX; axis <= axisS; ++axis) {
    for (const auto& [number, text, flags] : eachAxisRows) {
      ERR_RegisterAxis1(&unit, errorAnyAxis, errorDriver, codesPerAxis * (axis + 1) + number, text, flags);
    }
  }
}

void Legacy_Motion_PLC::HandleUnitError() {
  const bool hasError = HasErrorFlag();
  if (hasError) {
    // Any error that the unit shows, even a warning, ends the jogs of X and Y. They have to be requested anew
    // when the error is gone. A jog of Z ends when it is released, or when the unit itself ends it.
    for (const int axis : {axisX, axisY}) Withdraw(axis, CurrentRequest(axis, TWFmotion::jog).ticket);
    // The reset is requested before the error is raised, because whoever hears of the error may look at the
    // request. The request is set in each cycle of the error, so a reset that has not helped is repeated.
    Plotter.motionUnit.errorResetRequest = 1;
    // The unit shows its error until the reset, but the error is raised only once.
    if (!isErrorHandled_) RaiseUnitError(LEGACY_DevInWord(*device, status::lastError));
  }
  isErrorHandled_ = hasError;
  // This call carries out the reset that was requested above, step by step over many cycles. A good reset
  // ends when the unit no longer shows its error, so this call is needed without an error too.
  RunErrorReset(Plotter.motionUnit.errorResetRequest);
}

void Legacy_Motion_PLC::RaiseUnitError(int code) {
  const int axis = code / codesPerAxis - 1;  // -1, which is no axis, for a code below 100
  const auto notHomed = std::ranges::find(notHomedCodes, code);
  const auto sharedError = std::ranges::find(axisErrors, code % codesPerAxis, &AxisError::number);
  // Returns a sub-code of `axisErrors`, with the unit's code in place of `unitsCode`.
  const auto subCode = [code](int given) { return given == AxisError::unitsCode ? code : given; };
  const bool isLinkFailure = code > linkCodes && code < linkCodes + codesPerAxis;

  if (std::ranges::count(unraisedCodes, code) != 0) return;
  if (notHomed != std::end(notHomedCodes)) {
    // The place of the code in the list is the number of the axis.
    SetAxisError(static_cast<int>(notHomed - notHomedCodes), errorHomeNotExecuted, code);
  } else if (axis >= axisX && axis <= axisZ && sharedError != std::end(axisErrors)) {
    // `axisErrors` gives this error a code of its own, in place of errorDriver.
    SetAxisError(axis, sharedError->code, subCode(sharedError->sub1), subCode(sharedError->sub2));
  } else if (isLinkFailure) {
    // This failure concerns the whole unit. SetError also stores the error for axis 0, which is the carriage.
    // So a motion of the carriage that is under way fails too.
    SetError(errorDriver, linkFailure, code - linkCodes);
  } else if (axis >= axisX && axis <= axisWiper) {
    // Only the code 500 stands for the wiper here, because 501 to 599 are failures of the link.
    SetAxisError(axis, errorDriver, code);
  } else {
    // By its number this error belongs to no axis, such as 47 for the washer's thermal switch. So the error
    // is only raised. SetError would also store it for axis 0, and a motion of the carriage would then fail.
    RaiseError(errorDriver, code, 0, 0, {});
  }
}
