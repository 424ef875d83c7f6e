#pragma once

// The program's calls into the CANopen wrapper (coplib.h). They answer as its entry points do, and -1 until
// COPLIB_Init has succeeded; failures go to the log channel "COP". COPLIB_Init and COPLIB_Cleanup must not
// run beside any other call. Between them any thread may call, and no call takes memory.

#include <cstdint>
#include <string_view>

#include "frameworklib/automation/canopen/coplib.h"

/// The generation of the library that a program at this path wants: 5, that of 64-bit programs, or 6 where
/// the path contains "cop6"; 0 for no path.
[[nodiscard]] int COPLIB_SelectLibrary(std::string_view programPath);
/// The generation that this program wants.
[[nodiscard]] int COPLIB_SelectLibrary();

/// Initializes the CANopen library. False when that failed, or was done before. `fileName` gets the name of
/// the library's file.
bool COPLIB_Init(const CopConfig* config, const char** fileName);
int COPLIB_Cleanup();
[[nodiscard]] bool COPLIB_IsInitialized();

/// Drops the wrapper's own texts: there is one for every queue that was read to its end.
void COPLIB_LogCallback(const char* text, std::int32_t level);
void COPLIB_LogFailure(const char* what, int result);

/// An entry point, called like a function with the same arguments.
template <class... Records>
class COPLIB_CALL {
 public:
  /// `what` names it in the log; null: its failures are not logged.
  constexpr COPLIB_CALL(std::int32_t (*entry)(const Records*...), const char* what)
      : entry_(entry), what_(what) {}

  int operator()(const Records*... records) const {
    if (!COPLIB_IsInitialized()) return -1;
    const int result = entry_(records...);
    if (result != 0 && what_ != nullptr) COPLIB_LogFailure(what_, result);
    return result;
  }

 private:
  std::int32_t (*entry_)(const Records*...);
  const char* what_;
};

inline constexpr COPLIB_CALL COPLIB_InitBoard{twCoplibInitBoard, "board init"};
inline constexpr COPLIB_CALL COPLIB_InitInterface{twCoplibInitInterface, "interface init"};
inline constexpr COPLIB_CALL COPLIB_DefineCallbacks{twCoplibDefineCallbacks, "define callbacks"};
inline constexpr COPLIB_CALL COPLIB_SetSDOTimeOut{twCoplibSetSDOTimeOut, "sdo timeout"};
inline constexpr COPLIB_CALL COPLIB_SetCommTimeOut{twCoplibSetCommTimeOut, "comm timeout"};
inline constexpr COPLIB_CALL COPLIB_AddNode{twCoplibAddNode, "node add"};
inline constexpr COPLIB_CALL COPLIB_CreatePDO{twCoplibCreatePDO, "pdo create"};
inline constexpr COPLIB_CALL COPLIB_ResetComm{twCoplibResetComm, "comm reset"};
inline constexpr COPLIB_CALL COPLIB_SearchNode{twCoplibSearchNode, "node search"};
inline constexpr COPLIB_CALL COPLIB_WriteSDO{twCoplibWriteSDO, "sdo write"};
inline constexpr COPLIB_CALL COPLIB_StartNode{twCoplibStartNode, "node start"};
inline constexpr COPLIB_CALL COPLIB_StopNode{twCoplibStopNode, "node stop"};
inline constexpr COPLIB_CALL COPLIB_ResetNode{twCoplibResetNode, "node reset"};
inline constexpr COPLIB_CALL COPLIB_ReleaseBoard{twCoplibReleaseBoard, nullptr};
inline constexpr COPLIB_CALL COPLIB_ReadPDO{twCoplibReadPDO, nullptr};
inline constexpr COPLIB_CALL COPLIB_GetEmergencyObj{twCoplibGetEmergencyObj, nullptr};
inline constexpr COPLIB_CALL COPLIB_CheckSync{twCoplibCheckSync, "check sync"};
inline constexpr COPLIB_CALL COPLIB_GetEvent{twCoplibGetEvent, "get event"};
inline constexpr COPLIB_CALL COPLIB_EnterPreOperational{twCoplibEnterPreOperational, "enter pre operational"};
inline constexpr COPLIB_CALL COPLIB_WritePDO{twCoplibWritePDO, "pdo write"};
inline constexpr COPLIB_CALL COPLIB_RequestPDO{twCoplibRequestPDO, "pdo request"};
inline constexpr COPLIB_CALL COPLIB_ReadSDO{twCoplibReadSDO, "sdo read"};
inline constexpr COPLIB_CALL COPLIB_DeleteNode{twCoplibDeleteNode, "node delete"};
inline constexpr COPLIB_CALL COPLIB_GetStatus{twCoplibGetStatus, "board status"};
inline constexpr COPLIB_CALL COPLIB_GetNodeState{twCoplibGetNodeState, "board status"};

/// The records with which every call begins, and what they point to.
struct COPLIB_TARGET {
  static constexpr int everyNode = 0;

  explicit COPLIB_TARGET(std::uint16_t boardHandle, int nodeId = everyNode)
      : handle(boardHandle), id(static_cast<std::uint8_t>(nodeId)) {}
  COPLIB_TARGET(const COPLIB_TARGET&) = delete;
  COPLIB_TARGET& operator=(const COPLIB_TARGET&) = delete;

  std::uint16_t handle;
  std::uint8_t id;
  CopBoardArgs board{.board = &handle, .log = COPLIB_LogCallback};
  CopNodeArgs node{.node = &id};
};
