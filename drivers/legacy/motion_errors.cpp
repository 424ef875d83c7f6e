// The errors of the motion unit: how they are raised, and their texts.

#include <algorithm>

#include "drivers/legacy/motion_plc.h"
#include "model/codes/error_flags.h"
#include "model/words/plotter_words.h"

using namespace motion_unit;

namespace {

// The unit's code for an error of an axis is the error's number plus 100 for X, 200 for Y and so on.
constexpr int codesPerAxis = 100;

/// The link between the unit's processors. Its codes follow those of the axes.
constexpr int linkFailure = 2, linkCodes = 500;

constexpr int unraisedCodes[] = {30, 111, 112, 117, 118, 211, 212, 311, 312, 317, 318, 417, 418};
/// The code for an axis that is not homed, by axis.
constexpr int notHomedCodes[] = {3, 4, 22, 59};

/// The errors of X, Y and Z that other drivers have too.
struct AxisError {
  static constexpr int unitsCode = -1;
  int number;
  TWFdriverError code;
  int sub1 = 0, sub2 = 0;
};
constexpr AxisError axisErrors[] = {
    {1, errorLimitSwitch, limitMinimum, AxisError::unitsCode},
    {2, errorLimitSwitch, limitMaximum, AxisError::unitsCode},
    {7, errorAxisParameter, 0},
    {8, errorAxisParameter, 1},
    {15, errorDriverFault, AxisError::unitsCode},
};

constexpr std::string_view generalText = "<Motion unit>|<Error> $e";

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

/// By their second sub-code.
constexpr TWFerrorRow handshakeRows[] = {
    {handshakeResetError, "<Motion unit>|<Acknowledge timeout>|<Reset Error bit>", errorRestartProgramButton},
    {handshakeEncoderNotReady, "<Motion unit>|<Acknowledge timeout>|<Encoder not ready>",
     errorRestartProgramButton},
    {handshakeEncoderStaysReady, "<Motion unit>|<Acknowledge timeout>|<Encoder ready steady on>",
     errorRestartProgramButton},
};

/// By their number, for each of X, Y, Z and S.
constexpr TWFerrorRow eachAxisRows[] = {
    {3, "<Motion unit>|$a S ramp failure"},
    {4, "<Motion unit>|$a L ramp failure"},
    {6, "<Motion unit>|$a timeout"},
    {9, "<Motion unit>|$a <communication failure>"},
    {10, "<Motion unit>|$a <encoder failure>"},
};

/// An error that is raised for an axis finds only the texts that were registered for one.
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
    {errorDriverFault, {2, "<Motion unit>|$a <driver failure>", errorContinueButton}},
};

}  // namespace

void LEGACY_RegisterMotionErrors(Legacy_Motion_PLC& unit) {
  unit.RegisterErrors(generalText, errorRows);
  unit.RegisterError2(errorDriver, linkFailure, 99, "<Motion unit>|<MISOMOSI error>", errorContinueButton);
  for (const auto& [which, text, flags] : handshakeRows) {
    unit.RegisterError2(errorDriver, legacyHandshakeError, which, text, flags);
  }
  for (const auto& [code, row] : axisTexts) {
    ERR_RegisterAxis1(&unit, errorAnyAxis, code, row.subCode, row.text, row.flags);
  }
  for (int axis = axisX; axis <= axisS; ++axis) {
    for (const auto& [number, text, flags] : eachAxisRows) {
      ERR_RegisterAxis1(&unit, errorAnyAxis, errorDriver, codesPerAxis * (axis + 1) + number, text, flags);
    }
  }
}

void Legacy_Motion_PLC::HandleUnitError() {
  const bool hasError = HasErrorFlag();
  if (hasError) {
    for (const int axis : {axisX, axisY}) Withdraw(axis, CurrentRequest(axis, TWFmotion::jog).ticket);
    Plotter.motionUnit.errorResetRequest = 1;  // before the error is raised: whoever hears of that may look
    if (!isErrorRaised_) RaiseUnitError(LEGACY_DevInWord(*device, status::lastError));
  }
  isErrorRaised_ = hasError;
  RunErrorReset(Plotter.motionUnit.errorResetRequest);
}

void Legacy_Motion_PLC::RaiseUnitError(int code) {
  const int axis = code / codesPerAxis - 1;
  const auto notHomed = std::ranges::find(notHomedCodes, code);
  const auto common = std::ranges::find(axisErrors, code % codesPerAxis, &AxisError::number);
  const auto orCode = [code](int subCode) { return subCode == AxisError::unitsCode ? code : subCode; };

  if (std::ranges::count(unraisedCodes, code) != 0) return;
  if (notHomed != std::end(notHomedCodes)) {
    SetAxisError(static_cast<int>(notHomed - notHomedCodes), errorHomeNotExecuted, code);
  } else if (axis >= axisX && axis <= axisZ && common != std::end(axisErrors)) {
    SetAxisError(axis, common->code, orCode(common->sub1), orCode(common->sub2));
  } else if (code > linkCodes && code < linkCodes + codesPerAxis) {
    SetError(errorDriver, linkFailure, code - linkCodes);
  } else if (axis >= axisX && axis <= axisWiper) {
    SetAxisError(axis, errorDriver, code);
  } else {
    RaiseError(errorDriver, code, 0, 0, {});
  }
}
