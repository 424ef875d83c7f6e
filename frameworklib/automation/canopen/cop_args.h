#pragma once

// These records hold the arguments of the CANopen wrapper (coplib.h). They belong to the caller, and are read
// or written only during the call. platform/can/cop_library.h tells what the built-in library does with the
// values.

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

/// The interface board. Each call that concerns the board, the bus or a node needs this record.
struct CopBoardArgs {
  /// The board's handle. InitBoard writes it, and all other calls read it.
  std::uint16_t* board = nullptr;

  // Only InitBoard takes the next four values.
  std::uint64_t boardSelect = 0;  ///< which board is opened; the built-in library has only one
  void* boardOut4 = nullptr;      ///< generation 4 of the library may write here; the built-in one does not
  void* boardOut = nullptr;       ///< generations 5 and 6 may write here; the built-in one does not
  std::uint32_t boardFlags = 0;   ///< only generations 5 and 6 take this; the built-in library ignores it

  /// Gets a text when InitBoard or InitInterface has succeeded. The texts of failures go to CopConfig::log.
  CopLogCallback log = nullptr;
};

/// The settings of InitInterface.
struct CopInterfaceArgs {
  std::uint8_t mode = 0;  ///< the built-in library ignores this
  /// The bit rate: 0 stands for 1000 kbit/s, 1 for 800, 2 for 500, 3 for 250 and 4 for 125.
  std::uint8_t baudCode = 0;
  std::uint8_t nodeParam = 0;    ///< the master's own number as a node
  std::uint16_t guardParam = 0;  ///< the period of the master's heartbeat in ms; with 0 the master sends none
  std::uint32_t flags = 0;       ///< the built-in library ignores this
};

/// The functions that tell the program what the library has received. The library has four queues: one each
/// for process data, emergencies, events and sync messages, which tell nodes when to exchange process data.
/// When a queue has got something, a thread of the library calls the queue's function. That function has to
/// read the queue until the result is 9, which means that the queue is empty.
struct CopCallbackArgs {
  using Callback = void (*)(std::uint16_t board);
  Callback onPdo = nullptr;
  Callback onEmergency = nullptr;
  Callback onEvent = nullptr;
  Callback onSync = nullptr;
};

/// A node on the bus.
struct CopNodeArgs {
  /// The node's number. ReadPDO and GetEmergencyObj write it, and all other calls read it.
  std::uint8_t* node = nullptr;
  // Only AddNode takes the next three values. They say how the master watches the node.
  std::uint8_t guardKind = 0;  ///< 0: by questions (guarding), 1: by the node's heartbeat
  /// The time in ms between two questions, or the longest wait for a heartbeat. With 0 the node is not
  /// watched.
  std::uint16_t guardTime = 0;
  /// The node counts as lost after so many questions in a row without an answer.
  std::uint8_t lifeTimeFactor = 0;
  std::uint8_t* stateOut = nullptr;  ///< gets a plat::canopen::NodeState from GetNodeState
};

/// A process-data object (PDO) of a node.
struct CopPdoArgs {
  /// The object's number among those of its direction, counted from 1. ReadPDO writes it, and all other calls
  /// read it.
  std::uint8_t* pdo = nullptr;
  // Only CreatePDO takes the next four values.
  std::uint8_t direction = 0;     ///< 0: from the node to the program, 1: to the node
  std::uint8_t transmission = 0;  ///< a CANopen code; with 254 the sender decides when it sends the object
  std::uint8_t length = 0;        ///< the object's length in bytes
  std::uint16_t cobId = 0;        ///< the object's CAN identifier, with the node's number added
  /// 8 bytes for WritePDO, which sends as many of them as the object is long.
  const void* data = nullptr;
  // Only ReadPDO takes the next three values.
  std::uint8_t* byteOut = nullptr;   ///< gets the length of the received data in bytes
  void* dataOut = nullptr;           ///< gets 8 bytes of data
  std::uint8_t* extraOut = nullptr;  ///< only generation 6 takes this; the built-in library ignores it
};

/// The transfer of a single object (SDO) to or from a node.
struct CopSdoArgs {
  std::uint8_t channel = 0;  ///< the built-in library ignores this
  std::uint8_t mode = 0;     ///< the built-in library ignores this
  std::uint16_t index = 0;
  std::uint8_t subIndex = 0;
  // Only WriteSDO takes the next two values.
  std::uint16_t length = 0;  ///< how many bytes are written
  const void* data = nullptr;
  /// When the node refuses a transfer, WriteSDO and ReadSDO write the node's reason here, as a CANopen abort
  /// code.
  std::uint32_t* statusOut = nullptr;
  // Only ReadSDO takes the next two values.
  /// The length of the buffer in bytes. After a success ReadSDO has written here how many bytes it has read.
  std::uint32_t* readLength = nullptr;
  void* readData = nullptr;  ///< the buffer for the object's value
};

/// An emergency message, in which a node reports a fault of its own. GetEmergencyObj writes the message to
/// where these pointers lead.
struct CopEmcyArgs {
  std::uint16_t* errorCode = nullptr;
  std::uint8_t* errorRegister = nullptr;
  std::uint8_t* errorData = nullptr;  ///< gets 5 bytes, whose meaning the maker of the node has chosen
};

/// An event of a node or of the bus, as plat::canopen::BusEvent describes it. GetEvent writes the event to
/// where these pointers lead.
struct CopEventArgs {
  std::uint8_t* kind = nullptr;
  std::uint8_t* detail = nullptr;
  std::uint8_t* node = nullptr;
  std::uint8_t* extra = nullptr;  ///< the built-in library ignores this
};

/// The argument of CheckSync, which takes the next sync message out of the library's queue.
struct CopSyncArgs {
  std::uint64_t syncParam = 0;  ///< only generation 6 takes this; the built-in library ignores it
};

/// The state of the board, which GetStatus writes.
struct CopStatusArgs {
  std::uint8_t* statusOut1 = nullptr;  ///< gets 1 when the interface has been started, otherwise 0
  std::uint8_t* statusOut2 = nullptr;  ///< gets 1 when the board has lost the bus, otherwise 0
};
