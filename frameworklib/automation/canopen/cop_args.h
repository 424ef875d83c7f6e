#pragma once

// These records hold the arguments of the CANopen wrapper (coplib.h). They belong to the caller, and are read
// or written only during the call. platform/can/cop_library.h tells what the built-in library does with the
// values. It ignores those that are marked here.

#include <cstdint>

enum CopLogLevel : std::int32_t { copInfo = 0, copError = 1, copWarning = 2, copDebug = 3 };
/// A function that logs the texts of the wrapper. It is called on the thread whose call the text is about.
/// Null means no logging.
using CopLogCallback = void (*)(const char* text, std::int32_t level);

/// The configuration of the wrapper.
struct CopConfig {
  std::int32_t generation = 0;   ///< which library is used: 4, 5 or 6
  CopLogCallback log = nullptr;  ///< gets the texts of failures
};

/// The interface board. Every call needs this record.
struct CopBoardArgs {
  /// The board's handle. InitBoard writes it, and all other calls read it.
  std::uint16_t* board = nullptr;

  // The next four are only for InitBoard.
  std::uint64_t boardSelect = 0;  ///< which board is opened; ignored
  void* boardOut4 = nullptr;      ///< only generation 4; ignored
  void* boardOut = nullptr;       ///< only generations 5 and 6; ignored
  std::uint32_t boardFlags = 0;   ///< only generations 5 and 6; ignored

  /// Gets a text when InitBoard or InitInterface has succeeded.
  CopLogCallback log = nullptr;
};

/// The settings of InitInterface.
struct CopInterfaceArgs {
  std::uint8_t mode = 0;         ///< ignored
  std::uint8_t baudCode = 0;     ///< the library's code for the bit rate
  std::uint8_t nodeParam = 0;    ///< the master's node number
  std::uint16_t guardParam = 0;  ///< the period of the master's heartbeat in ms; 0: none
  std::uint32_t flags = 0;       ///< ignored
};

/// The functions that tell the program what the library has received. The library keeps received items in
/// four queues. When a queue has got something, a thread of the library calls the queue's function. This has
/// to read the queue until the result is 9, which means that the queue is empty.
struct CopCallbackArgs {
  using Callback = void (*)(std::uint16_t board);
  Callback onPdo = nullptr;
  Callback onEmergency = nullptr;
  Callback onEvent = nullptr;
  Callback onSync = nullptr;
};

/// A node on the bus.
struct CopNodeArgs {
  std::uint8_t* node = nullptr;  ///< its number: written by ReadPDO and GetEmergencyObj, read by all others
  // These are for AddNode, and say how the master watches the node.
  std::uint8_t guardKind = 0;  ///< 0: by questions (guarding), 1: by the node's heartbeat
  /// The time in ms between two questions, or the longest wait for a heartbeat. With 0 the node is not
  /// watched.
  std::uint16_t guardTime = 0;
  /// The node is lost after so many questions in a row without an answer.
  std::uint8_t lifeTimeFactor = 0;
  std::uint8_t* stateOut = nullptr;  ///< gets the node's state from GetNodeState
};

/// A process-data object (PDO) of a node.
struct CopPdoArgs {
  std::uint8_t* pdo = nullptr;  ///< its number from 1 on: written by ReadPDO, read by all others
  // These are for CreatePDO.
  std::uint8_t direction = 0;     ///< 0: from the node to the program, 1: to the node
  std::uint8_t transmission = 0;  ///< the CANopen code of the occasion on which the object is sent
  std::uint8_t length = 0;        ///< in bytes
  std::uint16_t cobId = 0;        ///< the object's identifier on the bus, with the node's number
  const void* data = nullptr;     ///< the 8 bytes that WritePDO sends
  // ReadPDO writes these.
  std::uint8_t* byteOut = nullptr;   ///< gets the length of the received data
  void* dataOut = nullptr;           ///< gets 8 bytes of data
  std::uint8_t* extraOut = nullptr;  ///< only generation 6; ignored
};

/// The transfer of a single object (SDO) to or from a node.
struct CopSdoArgs {
  std::uint8_t channel = 0;  ///< ignored
  std::uint8_t mode = 0;     ///< ignored
  std::uint16_t index = 0;
  std::uint8_t subIndex = 0;
  // These are for WriteSDO.
  std::uint16_t length = 0;  ///< how many bytes are written
  const void* data = nullptr;
  /// Gets the code with which the node has refused the transfer, also from ReadSDO.
  std::uint32_t* statusOut = nullptr;
  // These are for ReadSDO.
  /// The length of the buffer in bytes. After a success this is how many bytes were read.
  std::uint32_t* readLength = nullptr;
  void* readData = nullptr;  ///< the buffer
};

/// An emergency message, in which a node reports a fault of its own. GetEmergencyObj writes all this.
struct CopEmcyArgs {
  std::uint16_t* errorCode = nullptr;
  std::uint8_t* errorRegister = nullptr;
  std::uint8_t* errorData = nullptr;  ///< 5 bytes
};

/// An event of a node or of the bus, as plat::canopen::BusEvent describes it. GetEvent writes all this.
struct CopEventArgs {
  std::uint8_t* kind = nullptr;
  std::uint8_t* detail = nullptr;
  std::uint8_t* node = nullptr;
  std::uint8_t* extra = nullptr;  ///< ignored
};

/// The argument of CheckSync.
struct CopSyncArgs {
  std::uint64_t syncParam = 0;  ///< only generation 6; ignored
};

/// The state of the board, which GetStatus writes.
struct CopStatusArgs {
  std::uint8_t* statusOut1 = nullptr;  ///< 1 when the interface has been started
  std::uint8_t* statusOut2 = nullptr;  ///< 1 when the board has lost the bus
};
