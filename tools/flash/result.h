#pragma once

#include <array>
#include <cstddef>

/// How a run of the flash tool has ended. The numbers are the tool's exit codes. `receiveTimeout` and the
/// results after it mean that the exchange with the board's boot loader has failed. The main program then
/// starts the tool again, up to two times.
///
/// The tool itself never ends with 4, 7, 8 or 14. But the main program uses `pipeSetupFailed` when it cannot
/// start the tool.
enum class FlashResult {
  done = 0,
  /// There is no CAN interface, or the boot loader has greeted and then did not answer as expected.
  boardNotFound = 1,
  cannotOpenFile = 2,
  fileCorrupted = 3,
  pipeSetupFailed = 4,
  reopenFailed = 5,
  initFailed = 6,
  transmitQueueFailed = 7,
  receiveQueueFailed = 8,
  startFailed = 9,
  emptyingFailed = 10,
  resetNotSent = 11,
  resetNotAnswered = 12,
  resetRefused = 13,
  filterFailed = 14,
  receiveTimeout = 15,
  receiveError = 16,
  sendError = 17,
  checksumError = 18,
};

/// The texts of the results for the log, in the order of the exit codes.
inline constexpr std::array flashResultTexts{
    "Update done!",
    "Board not found",
    "Can't open file",
    "File corrupted",
    "Pipe Setup Phase error",
    "VCI_PrepareBoard failed",
    "VCI_InitCan failed",
    "VCI_ConfigQueue_Tx failed",
    "VCI_ConfigQueue_Rx failed",
    "VCI_StartCan failed",
    "VCI_ReadQueObj failed",
    "CAN Reset SDO failed (Send Phase)",
    "CAN Reset SDO failed (Receive Phase)",
    "CAN Reset SDO failed (Check Phase)",
    "CAN Set Rx Filter failed",
    "CAN Recv timeout",
    "CAN Recv error",
    "CAN Send error",
    "Echo/Checksum error",
};
static_assert(flashResultTexts.size() == static_cast<std::size_t>(FlashResult::checksumError) + 1);
