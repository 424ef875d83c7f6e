// The texts of the automation's errors, and the road of a raised one.

#include "frameworklib/automation/automation.h"
#include "frameworklib/core/app.h"

namespace {

struct ErrorText {
  int code = 0, sub1 = 0;
  const char* text = "";
  unsigned flags = 0;
};

constexpr ErrorText busErrors[] = {
    {accBoardInitFailed, -38, "<FieldBus Init failure>|<Firmware timeout>", 0x90},
    {accBoardInitFailed, -37, "<FieldBus Init failure>|<Board already in use>", 0x90},
    {accBoardInitFailed, -35, "<FieldBus Init failure>|<Unsupported interface type>", 0x90},
    {accBoardInitFailed, -34, "<FieldBus Init failure>|<Interface not found>", 0x90},
    {accBoardInitFailed, -32, "<FieldBus Init failure>|<Firmware mismatch>", 0x90},
    {accBoardInitFailed, -31, "<FieldBus Init failure>|<Interface already in use>", 0x90},
    {accBoardInitFailed, -30, "<FieldBus Init failure>|<Interface communication failed>", 0x90},
    {accBoardInitFailed, -29, "<FieldBus Init failure>|<Firmware download error>", 0x90},
    {accBoardInitFailed, -25, "<FieldBus Init failure>|<VCI Driver error>", 0x90},
    {accBoardInitFailed, -24, "<FieldBus Init failure>|<Interface error>", 0x90},
    {accBoardInitFailed, 0, "<FieldBus Init failure>", 0x90},
    {accInterfaceInitFailed, 0, "<FieldBus Init failure>|<InitInterface failed>", 0x90},
    {accSetSdoTimeoutFailed, 0, "<FieldBus Init failure>|<Can't set SDO timeout>", 0x90},
    {accAddNodeFailed, 0, "<FieldBus Init failure>|<Can't add node>", 0x90},
    {accCreateTxPdoFailed, 0, "<FieldBus Init failure>|<Can't create TxPDO>", 0x90},
    {accCreateRxPdoFailed, 0, "<FieldBus Init failure>|<Can't create RxPDO>", 0x90},
    {accNodeNotFound, 0, "<FieldBus>|<Node not found>", 0x90},
    {accSetGuardTimeFailed, 0, "<FieldBus>|<Can't set nodeguarding refresh>", 0x90},
    {accSetLifeTimeFactorFailed, 0, "<FieldBus>|<Can't set nodeguarding retry>", 0x90},
    {accSetProducerHeartbeatFailed, 0, "<FieldBus>|<Can't set producer heartbeat time>", 0x90},
    {accSetConsumerHeartbeatFailed, 0, "<FieldBus>|<Can't set consumer heartbeat time>", 0x90},
    {accStartNodeFailed, 0, "<FieldBus>|<Can't start node>", 0x90},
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
    {accDataLinkFailed, 1, "<FieldBus>|<Data Link Layer failure>|<Rx Queue Overrun>", 0x90},
    {accDataLinkFailed, 2, "<FieldBus>|<Data Link Layer failure>|<CAN-CTRL: Overrun>", 0x90},
    {accDataLinkFailed, 4, "<FieldBus>|<Data Link Layer failure>|<CAN-CTRL: Bus Off>", 0x90},
    {accDataLinkFailed, 8, "<FieldBus>|<Data Link Layer failure>|<CAN-CTRL: Error Bit Set>", 0x90},
    {accDataLinkFailed, 16, "<FieldBus>|<Data Link Layer failure>|<CAN-CTRL: Error Bit Reset>", 0x90},
    {accDataLinkFailed, 32, "<FieldBus>|<Data Link Layer failure>|<Tx Queue Overrun>", 0x90},
    {accDataLinkFailed, 0, "<FieldBus>|<Data Link Layer failure>", 0x90},
    {accTxPdoEvent, 0, "<FieldBus>|<TxPDO event triggered>", 0x90},
    {accRxPdoEvent, 0, "<FieldBus>|<RxPDO event triggered>", 0x90},
    {accQueueOverrun, 0, "<FieldBus>|<Queue overrun>", 0x90},
    {accInternalQueueOverrun, 0, "<FieldBus>|<Internal queue overrun>", 0x90},
    {accNodeNotConnected, 0, "<FieldBus>|<Node not connected>", 0},
};

/// Of every driver.
constexpr ErrorText initErrors[] = {
    {accInitFailed, 0, "$u|<Initialization failed>", 0x10},
    {accInvalidFirmware, 0, "$u|<Invalid firmware>", 0x10},
    {accUpgradeFailed, 0, "$u|<Upgrade failed>", 0x10},
    {accMissingConfigurationFile, 0, "$u|<Missing configuration file>", 0x10},
    {accInvalidDeviceConfiguration, 0, "$u|<Device has an invalid configuration>", 0x10},
    {accInvalidConfigurationData, 0, "$u|<Invalid configuration data>", 0x10},
    {accInvalidParameter, 0, "$u|<Invalid parameter>|", 0x30 | errorHexSubCodes},
    {accDeviceMismatch, 0, "$u|<Device mismatch>", 0x10},
};

/// Of every driver and every axis.
constexpr ErrorText axisErrors[] = {
    {errorJogNotStarted, 0, "$d|<Jog not started>", 0},
    {errorHomeNotStarted, 0, "$d|<Home not started>", 0},
    {errorMoveNotStarted, 0, "$d|<Move not started>", 0},
    {errorTorqueNotStarted, 0, "$d|<Torque not started>", 0},
    {errorJogTimeout, 0, "$d|<Jog timeout>", 0},
    {errorHomeTimeout, 0, "$d|<Home timeout>", 0},
    {errorMoveTimeout, 0, "$d|<Move timeout>", 0},
    {errorTorqueTimeout, 0, "$d|<Torque timeout>", 0},
    {errorFollowing, 0, "$d|<Following error>", 0x10},
    {errorHomeNotExecuted, 0, "$d|<Home not executed>", 0x10},
    {errorPositionOutOfRange, 0, "$d|<Requested position out of range>", 0x32},
    {errorDriverHalted, 0, "$d|<Driver halted!>", 0x100},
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

/// The automation's own reactions come first, then the application's, then the panel.
void Raise(const TWFerrorDef& request) {
  auto event = TheApp->BuildErrorEvent(request, false);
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
