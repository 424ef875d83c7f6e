#pragma once

// What the caller of the CANopen wrapper (coplib.h) hands over. The records are the caller's, and are read or
// written only during the call. platform/can/cop_library.h tells what the library makes of their values.

#include <cstdint>

enum CopLogLevel : std::int32_t { copInfo = 0, copError = 1, copWarning = 2, copDebug = 3 };
/// Called on whichever thread made the call that it is about. Null: no logging.
using CopLogCallback = void (*)(const char* text, std::int32_t level);

struct CopConfig {
  std::int32_t generation = 0;   ///< of the library: 4, 5 or 6
  CopLogCallback log = nullptr;  ///< gets the failures
};

struct CopBoardArgs {
  std::uint16_t* board = nullptr;  ///< the handle: written by InitBoard, read by all others
  // For InitBoard.
  std::uint64_t boardSelect = 0;
  void* boardOut4 = nullptr;     ///< generation 4
  void* boardOut = nullptr;      ///< generations 5 and 6
  std::uint32_t boardFlags = 0;  ///< generations 5 and 6
  CopLogCallback log = nullptr;  ///< gets the success of InitBoard and InitInterface
};

struct CopInterfaceArgs {
  std::uint8_t mode = 0;
  std::uint8_t baudCode = 0;
  std::uint8_t nodeParam = 0;    ///< the master's node number
  std::uint16_t guardParam = 0;  ///< the period of its heartbeat, ms
  std::uint32_t flags = 0;
};

/// The library's thread calls each callback when its queue has got something. The callback reads until the
/// result is 9: empty.
struct CopCallbackArgs {
  using Callback = void (*)(std::uint16_t board);
  Callback onPdo = nullptr;
  Callback onEmergency = nullptr;
  Callback onEvent = nullptr;
  Callback onSync = nullptr;
};

struct CopNodeArgs {
  std::uint8_t* node = nullptr;  ///< written by ReadPDO and GetEmergencyObj, read by all others
  // For AddNode.
  std::uint8_t guardKind = 0;   ///< 0 guarding, 1 heartbeat
  std::uint16_t guardTime = 0;  ///< ms
  std::uint8_t lifeTimeFactor = 0;
  std::uint8_t* stateOut = nullptr;  ///< for GetNodeState
};

struct CopPdoArgs {
  std::uint8_t* pdo = nullptr;  ///< its number: written by ReadPDO, read by all others
  // For CreatePDO.
  std::uint8_t direction = 0;  ///< 0 from the node, 1 to it
  std::uint8_t transmission = 0;
  std::uint8_t length = 0;
  std::uint16_t cobId = 0;
  const void* data = nullptr;  ///< 8 bytes, for WritePDO
  // For ReadPDO.
  std::uint8_t* byteOut = nullptr;
  void* dataOut = nullptr;           ///< 8 bytes
  std::uint8_t* extraOut = nullptr;  ///< generation 6
};

struct CopSdoArgs {
  std::uint8_t channel = 0;
  std::uint8_t mode = 0;
  std::uint16_t index = 0;
  std::uint8_t subIndex = 0;
  // For WriteSDO.
  std::uint16_t length = 0;
  const void* data = nullptr;
  std::uint32_t* statusOut = nullptr;  ///< for both: gets the abort code
  // For ReadSDO.
  std::uint32_t* readLength = nullptr;  ///< of the buffer; afterwards, of what was read
  void* readData = nullptr;
};

struct CopEmcyArgs {
  std::uint16_t* errorCode = nullptr;
  std::uint8_t* errorRegister = nullptr;
  std::uint8_t* errorData = nullptr;  ///< 5 bytes
};

struct CopEventArgs {
  std::uint8_t* kind = nullptr;
  std::uint8_t* detail = nullptr;
  std::uint8_t* node = nullptr;
  std::uint8_t* extra = nullptr;
};

struct CopSyncArgs {
  std::uint64_t syncParam = 0;  ///< generation 6
};

struct CopStatusArgs {
  std::uint8_t* statusOut1 = nullptr;
  std::uint8_t* statusOut2 = nullptr;
};
