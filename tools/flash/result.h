#pragma once

#include <array>
#include <cstddef>

/// The exit codes of the flash tool. From `receiveTimeout` on it is the transfer that failed, and the board
/// may be waiting in its boot loader. Nothing ends with 4, 7, 8 or 14.
enum class FlashResult {
  done = 0,
  boardNotFound = 1,  ///< no CAN interface, or a boot loader that greets and does not go on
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

/// By exit code.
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
