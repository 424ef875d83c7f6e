#pragma once

/// The errors of the accessory buses and of a device's initialisation.
enum ACC_ERRORCODE : int {
  accRestartRequired = 400,  ///< never shown: the buses connect again

  // The CANopen interface. Those that concern a node are raised by other buses too.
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
  accEmergencyReadFailed = 415,
  accSyncReadFailed = 416,
  accEventReadFailed = 417,
  accDeviceFailure = 418,  ///< an emergency, raised by the node's driver
  accNodeGuardingFailed = 419,
  accHeartbeatFailed = 420,
  accDataLinkFailed = 421,
  accTxPdoEvent = 422,
  accRxPdoEvent = 423,
  accQueueOverrun = 424,
  accInternalQueueOverrun = 425,
  accNodeNotConnected = 426,
  accSetProducerHeartbeatFailed = 450,
  accSetConsumerHeartbeatFailed = 451,

  // Raised for a driver.
  accInitFailed = 428,
  accInvalidFirmware = 429,
  accUpgradeFailed = 430,
  accMissingConfigurationFile = 431,
  accInvalidDeviceConfiguration = 432,
  accInvalidConfigurationData = 433,
  accInvalidParameter = 434,
  accDeviceMismatch = 435,

  // Gateways.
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

  // Modbus/TCP.
  accModbusLost = 460,
  accModbusConnectFailed = 461,
  accModbusUnknown = 462,
  accModbusNotConnected = 463,
  accModbusPdoWriteFailed = 464,
  accModbusSdoReadFailed = 465,

  // The soft PLC.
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
