#pragma once

/// The errors of the accessory buses, to which the machine's field devices are connected, and those of the
/// initialisation of these devices. Operators see the numbers. `automation_errors.cpp` and each bus register
/// the texts.
enum ACC_ERRORCODE : int {
  accRestartRequired = 400,  ///< never shown: asks for the buses to be connected again

  // Errors of the CANopen interface, which is the computer's own CAN bus. Other buses also raise the errors
  // that concern a node. PDO stands for process data, SDO for the transfer of a single object.
  accBoardInitFailed = 401,
  accInterfaceInitFailed = 402,
  accSetSdoTimeoutFailed = 403,
  accAddNodeFailed = 404,
  accCreateTxPdoFailed = 405,
  accCreateRxPdoFailed = 406,
  accNodeNotFound = 407,
  accSetGuardTimeFailed = 408,
  accSetLifeTimeFactorFailed = 409,
  accStartNodeFailed = 410,
  accPdoReadFailed = 411,
  accPdoWriteFailed = 412,
  accSdoReadFailed = 413,
  accSdoWriteFailed = 414,
  // The program could not read the emergency messages, sync messages or events that the interface has
  // received.
  accEmergencyReadFailed = 415,
  accSyncReadFailed = 416,
  accEventReadFailed = 417,
  accDeviceFailure = 418,  ///< the node has sent an emergency message. Raised by the node's driver.
  // A node no longer answers the questions of the supervision (guarding), or no longer sends its heartbeat.
  accNodeGuardingFailed = 419,
  accHeartbeatFailed = 420,
  accDataLinkFailed = 421,        ///< the CAN bus itself has failed
  accTxPdoEvent = 422,            ///< an event of the CANopen library about process data to a node
  accRxPdoEvent = 423,            ///< an event of the CANopen library about process data from a node
  accQueueOverrun = 424,          ///< a queue of the CANopen library was full
  accInternalQueueOverrun = 425,  ///< a device sends process data faster than the cycle takes them
  accNodeNotConnected = 426,      ///< somebody has asked for an object of a device that is not connected
  accSetProducerHeartbeatFailed = 450,
  accSetConsumerHeartbeatFailed = 451,

  // Errors that are raised for a driver or a soft PLC, mostly while it is initialised.
  accInitFailed = 428,
  accInvalidFirmware = 429,
  accUpgradeFailed = 430,
  accMissingConfigurationFile = 431,
  accInvalidDeviceConfiguration = 432,
  accInvalidConfigurationData = 433,
  accInvalidParameter = 434,  ///< the device refuses the value of an object
  accDeviceMismatch = 435,    ///< another kind of device answers at this address

  // Errors of gateways.
  accGatewayLost = 427,
  accGatewayConnectFailed = 441,
  accGatewayCommandFailed = 443,
  accGatewayNoDevices = 444,
  accGatewayNodeNotReady = 445,
  accGatewayNodePreoperational = 446,
  accGatewayNodeFailure = 447,
  accGatewayEthernetFailure = 453,
  accGatewayPowerFailure = 454,
  accGatewayUnknown = 459,

  // Errors of PLCs that are reached over Modbus/TCP.
  accModbusLost = 460,
  accModbusConnectFailed = 461,
  accModbusUnknown = 462,
  accModbusNotConnected = 463,
  accModbusPdoWriteFailed = 464,
  accModbusSdoReadFailed = 465,

  // Errors of the soft PLC.
  accPlcConnectFailed = 470,
  accPlcLost = 471,
  accPlcNotReady = 472,
  accPlcFieldbusFailure = 473,
  accPlcSharedMemoryFailure = 474,
  accPlcUnknown = 475,
  accPlcDeviceNotConnected = 476,
  accPlcPdoWriteFailed = 477,
  accPlcPdoReadFailed = 478,
  accPlcSdoWriteFailed = 479,
  accPlcSdoReadFailed = 480,
  accPlcInfoWriteFailed = 482,
  accPlcWrongInfoVersion = 483,
};
