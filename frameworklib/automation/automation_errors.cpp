// The texts of the automation's errors, and how an error is raised.

#include "frameworklib/automation/automation.h"
#include "frameworklib/core/app.h"
#include "frameworklib/core/error_flags.h"

namespace {

/// The text for an error with a certain sub-code. A text with the sub-code 0 is also used for all sub-codes
/// that have no text of their own. "$u" stands for the name of the unit, and "$d" for the names of the unit
/// and its axis. What stands in angle brackets is translated, and each "|" begins a new line.
struct ErrorText {
  int code = 0, sub1 = 0;
  const char* text = "";
  unsigned flags = 0;
};

/// The errors of the buses. All sub-codes but 0 are numbers of the CANopen library. The built-in library
/// gives only some of them.
constexpr ErrorText busErrors[] = {
    {accBoardInitFailed, -38, "<FieldBus Init failure>|<Firmware timeout>", errorNeedsNewRun},
    {accBoardInitFailed, -37, "<FieldBus Init failure>|<Board already in use>", errorNeedsNewRun},
    {accBoardInitFailed, -35, "<FieldBus Init failure>|<Unsupported interface type>", errorNeedsNewRun},
    {accBoardInitFailed, -34, "<FieldBus Init failure>|<Interface not found>", errorNeedsNewRun},
    {accBoardInitFailed, -32, "<FieldBus Init failure>|<Firmware mismatch>", errorNeedsNewRun},
    {accBoardInitFailed, -31, "<FieldBus Init failure>|<Interface already in use>", errorNeedsNewRun},
    {accBoardInitFailed, -30, "<FieldBus Init failure>|<Interface communication failed>", errorNeedsNewRun},
    {accBoardInitFailed, -29, "<FieldBus Init failure>|<Firmware download error>", errorNeedsNewRun},
    {accBoardInitFailed, -25, "<FieldBus Init failure>|<VCI Driver error>", errorNeedsNewRun},
    {accBoardInitFailed, -24, "<FieldBus Init failure>|<Interface error>", errorNeedsNewRun},
    {accBoardInitFailed, 0, "<FieldBus Init failure>", errorNeedsNewRun},
    {accInterfaceInitFailed, 0, "<FieldBus Init failure>|<InitInterface failed>", errorNeedsNewRun},
    {accSetSdoTimeoutFailed, 0, "<FieldBus Init failure>|<Can't set SDO timeout>", errorNeedsNewRun},
    {accAddNodeFailed, 0, "<FieldBus Init failure>|<Can't add node>", errorNeedsNewRun},
    {accCreateTxPdoFailed, 0, "<FieldBus Init failure>|<Can't create TxPDO>", errorNeedsNewRun},
    {accCreateRxPdoFailed, 0, "<FieldBus Init failure>|<Can't create RxPDO>", errorNeedsNewRun},
    {accNodeNotFound, 0, "<FieldBus>|<Node not found>", errorNeedsNewRun},
    {accSetGuardTimeFailed, 0, "<FieldBus>|<Can't set nodeguarding refresh>", errorNeedsNewRun},
    {accSetLifeTimeFactorFailed, 0, "<FieldBus>|<Can't set nodeguarding retry>", errorNeedsNewRun},
    {accSetProducerHeartbeatFailed, 0, "<FieldBus>|<Can't set producer heartbeat time>", errorNeedsNewRun},
    {accSetConsumerHeartbeatFailed, 0, "<FieldBus>|<Can't set consumer heartbeat time>", errorNeedsNewRun},
    {accStartNodeFailed, 0, "<FieldBus>|<Can't start node>", errorNeedsNewRun},
    {accPdoReadFailed, 0, "<FieldBus>|<PDO read failure>", 0},
    {accPdoWriteFailed, 0, "<FieldBus>|<PDO write failure>", 0},
    {accSdoReadFailed, 0, "<FieldBus>|<SDO read failure>", 0},
    {accSdoWriteFailed, 4, "<FieldBus>|<SDO write failure>|<Invalid parameter>", 0},
    {accSdoWriteFailed, 0, "<FieldBus>|<SDO write failure>", 0},
    {accEmergencyReadFailed, 0, "<FieldBus>|<EMCY read failure>", 0},
    {accSyncReadFailed, 0, "<FieldBus>|<SYNC read failure>", 0},
    {accEventReadFailed, 0, "<FieldBus>|<EVENT read failure>", 0},
    {accDeviceFailure, 0, "<FieldBus>|<Device failure>", 0},
    {accNodeGuardingFailed, 0, "<FieldBus>|<Nodeguard failure>", 0},
    {accHeartbeatFailed, 0, "<FieldBus>|<Heartbeat failure>", 0},
    {accDataLinkFailed, 1, "<FieldBus>|<Data Link Layer failure>|<Rx Queue Overrun>", errorNeedsNewRun},
    {accDataLinkFailed, 2, "<FieldBus>|<Data Link Layer failure>|<CAN-CTRL: Overrun>", errorNeedsNewRun},
    {accDataLinkFailed, 4, "<FieldBus>|<Data Link Layer failure>|<CAN-CTRL: Bus Off>", errorNeedsNewRun},
    {accDataLinkFailed, 8, "<FieldBus>|<Data Link Layer failure>|<CAN-CTRL: Error Bit Set>",
     errorNeedsNewRun},
    {accDataLinkFailed, 16, "<FieldBus>|<Data Link Layer failure>|<CAN-CTRL: Error Bit Reset>",
     errorNeedsNewRun},
    {accDataLinkFailed, 32, "<FieldBus>|<Data Link Layer failure>|<Tx Queue Overrun>", errorNeedsNewRun},
    {accDataLinkFailed, 0, "<FieldBus>|<Data Link Layer failure>", errorNeedsNewRun},
    {accTxPdoEvent, 0, "<FieldBus>|<TxPDO event triggered>", errorNeedsNewRun},
    {accRxPdoEvent, 0, "<FieldBus>|<RxPDO event triggered>", errorNeedsNewRun},
    {accQueueOverrun, 0, "<FieldBus>|<Queue overrun>", errorNeedsNewRun},
    {accInternalQueueOverrun, 0, "<FieldBus>|<Internal queue overrun>", errorNeedsNewRun},
    {accNodeNotConnected, 0, "<FieldBus>|<Node not connected>", 0},
};

/// The errors of a device's initialisation, the same for every driver.
constexpr ErrorText initErrors[] = {
    {accInitFailed, 0, "$u|<Initialization failed>", errorMaintenanceButton},
    {accInvalidFirmware, 0, "$u|<Invalid firmware>", errorMaintenanceButton},
    {accUpgradeFailed, 0, "$u|<Upgrade failed>", errorMaintenanceButton},
    {accMissingConfigurationFile, 0, "$u|<Missing configuration file>", errorMaintenanceButton},
    {accInvalidDeviceConfiguration, 0, "$u|<Device has an invalid configuration>", errorMaintenanceButton},
    {accInvalidConfigurationData, 0, "$u|<Invalid configuration data>", errorMaintenanceButton},
    // The name of the object that the device has refused follows this text, on a line of its own.
    {accInvalidParameter, 0, "$u|<Invalid parameter>|",
     errorMaintenanceButton | errorContinueButton | errorHexSubCodes},
    {accDeviceMismatch, 0, "$u|<Device mismatch>", errorMaintenanceButton},
};

/// The errors of an axis, the same for every driver.
constexpr ErrorText axisErrors[] = {
    {errorJogNotStarted, 0, "$d|<Jog not started>", 0},
    {errorHomeNotStarted, 0, "$d|<Home not started>", 0},
    {errorMoveNotStarted, 0, "$d|<Move not started>", 0},
    {errorTorqueNotStarted, 0, "$d|<Torque not started>", 0},
    {errorJogTimeout, 0, "$d|<Jog timeout>", 0},
    {errorHomeTimeout, 0, "$d|<Home timeout>", 0},
    {errorMoveTimeout, 0, "$d|<Move timeout>", 0},
    {errorTorqueTimeout, 0, "$d|<Torque timeout>", 0},
    {errorFollowing, 0, "$d|<Following error>", errorMaintenanceButton},
    {errorHomeNotExecuted, 0, "$d|<Home not executed>", errorMaintenanceButton},
    {errorPositionOutOfRange, 0, "$d|<Requested position out of range>",
     errorNeedsRestart | errorContinueButton},
    {errorDriverHalted, 0, "$d|<Driver halted!>", errorResetButton},
    {errorDriverFault, 0, "$d|<Driver fault!>", 0},
    {errorLimitSwitch, 0, "$d|<Limit switch reached>", 0},
    {errorLimitSwitch, limitMinimum, "$d|<Min. limit switch reached>", 0},
    {errorLimitSwitch, limitMaximum, "$d|<Max. limit switch reached>", 0},
    {errorSoftwareLimit, limitMinimum, "$d|<Min. software limit reached>", 0},
    {errorSoftwareLimit, limitMaximum, "$d|<Max. software limit reached>", 0},
    {errorAxisParameter, 0, "$d|<Invalid parameter>", 0},
    {errorStoWhilePowered, 0, "$d|<STO activated while powered>", 0},
    {errorResetEncoderTimeout, 0, "$d|<Reset encoder timeout>", 0},
};

/// Offers an error to the automation manager first, then to the application, and at last to the panel. Each
/// of the first two can drop it.
void Raise(const TWFerrorDef& request) {
  // `describe` is only for lists of the registered texts, in which placeholders such as "[Unit]" stand for
  // the details of a raised error.
  auto event = TheApp->BuildErrorEvent(request, /*describe=*/false);
  if (TheAutomation != nullptr && !TheAutomation->OnError(*event)) return;
  TheApp->RaiseEvent(std::move(event));
}

}  // namespace

void TWFauto::RegisterBusErrors() {
  for (const ErrorText& error : busErrors) ERR_Register1(error.code, error.sub1, error.text, error.flags);
  for (const ErrorText& error : initErrors) {
    ERR_RegisterAxis1(TWFerrorUnit::any, errorNoAxis, error.code, error.sub1, error.text, error.flags);
  }
}

void TWFauto_RegisterDriverErrors() {
  for (const ErrorText& error : axisErrors) {
    ERR_RegisterAxis1(TWFerrorUnit::any, errorAnyAxis, error.code, error.sub1, error.text, error.flags);
  }
}

void TWFauto_ReportBusError(int code, int sub1, int sub2, int sub3, std::string_view text) {
  Raise({errorNoUnit, "", errorNoAxis, "", code, sub1, sub2, sub3, std::string(text)});
}

bool TWFauto_RaiseDriverError(const TWFerrorUnit& driver, int axis, int code, int sub1, int sub2, int sub3,
                              std::string_view text) {
  Raise({driver.ErrorUnitId(), driver.ErrorUnitName(), axis, driver.ErrorAxisName(axis), code, sub1, sub2,
         sub3, std::string(text)});
  return true;
}
