#pragma once

// This is how the program calls the CANopen wrapper (coplib.h). COPLIB_InitBoard and its siblings, down to
// COPLIB_GetNodeState, each call the wrapper's function of the same name and return its result. Until
// COPLIB_Init has succeeded they return -1. Most of them log a failure on the log channel "COP".
//
// COPLIB_Init and COPLIB_Cleanup must not run beside any other call. Between them any thread may call. The
// calls that the automation cycle makes take no memory.

#include <cstdint>
#include <string_view>

#include "frameworklib/automation/canopen/coplib.h"

/// Returns which generation of the CANopen library a program at this path uses: 6 when the path contains
/// "cop6", and otherwise 5, which is that of 64-bit programs. Returns 0 for an empty path. Only tests use
/// generation 4.
[[nodiscard]] int COPLIB_SelectLibrary(std::string_view programPath);
/// Returns which generation of the CANopen library this program uses, judged by the program's own path.
[[nodiscard]] int COPLIB_SelectLibrary();

/// Loads the CANopen library of the generation that `config` names. Returns false when that has failed, or
/// when a library is already loaded. `fileName` gets the name of the library's file.
bool COPLIB_Init(const CopConfig* config, const char** fileName);
/// Lets go of the library, so that COPLIB_Init can load one again. Returns 0 on success.
int COPLIB_Cleanup();
[[nodiscard]] bool COPLIB_IsInitialized();

/// Takes the texts of the wrapper and drops them. They would fill the log, because the wrapper makes a text
/// each time a queue was read to its end.
void COPLIB_LogCallback(const char* text, std::int32_t level);
/// Logs that `what`, such as "board init", has failed with this result.
void COPLIB_LogFailure(const char* what, int result);

/// An object that stands for one function of the wrapper. It is called like that function, with the same
/// arguments, and returns the function's result. While no library is loaded, it only returns -1.
template <class... Records>
class COPLIB_CALL {
 public:
  /// `entry` is the wrapper's function. `what` says in the log which call has failed. With a null `what`
  /// failures are not logged.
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
// Each of the next four functions takes an item out of one of the library's queues. The program calls the
// function until the library answers that the queue is empty. That answer, the number 9, counts as a failure
// too. COPLIB_CheckSync and COPLIB_GetEvent log it each time, so "get event failed (9)" in the log tells of
// no trouble. The other two log no failures.
inline constexpr COPLIB_CALL COPLIB_ReadPDO{twCoplibReadPDO, nullptr};
inline constexpr COPLIB_CALL COPLIB_GetEmergencyObj{twCoplibGetEmergencyObj, nullptr};
inline constexpr COPLIB_CALL COPLIB_CheckSync{twCoplibCheckSync, "check sync"};
inline constexpr COPLIB_CALL COPLIB_GetEvent{twCoplibGetEvent, "get event"};
inline constexpr COPLIB_CALL COPLIB_EnterPreOperational{twCoplibEnterPreOperational, "enter pre operational"};
inline constexpr COPLIB_CALL COPLIB_WritePDO{twCoplibWritePDO, "pdo write"};
inline constexpr COPLIB_CALL COPLIB_RequestPDO{twCoplibRequestPDO, "pdo request"};
inline constexpr COPLIB_CALL COPLIB_ReadSDO{twCoplibReadSDO, "sdo read"};
inline constexpr COPLIB_CALL COPLIB_DeleteNode{twCoplibDeleteNode, "node delete"};
// A failure of either of the next two calls is logged with the same text.
inline constexpr COPLIB_CALL COPLIB_GetStatus{twCoplibGetStatus, "board status"};
inline constexpr COPLIB_CALL COPLIB_GetNodeState{twCoplibGetNodeState, "board status"};

/// The board and the node that a call of the wrapper is about. The call takes the records `board` and `node`,
/// which point to `handle` and `id` in the same object. So the object can't be copied.
struct COPLIB_TARGET {
  /// The number that stands for all nodes in a command. It also serves for calls that are about no node.
  static constexpr int everyNode = 0;

  explicit COPLIB_TARGET(std::uint16_t boardHandle, int nodeId = everyNode)
      : handle(boardHandle), id(static_cast<std::uint8_t>(nodeId)) {}
  COPLIB_TARGET(const COPLIB_TARGET&) = delete;
  COPLIB_TARGET& operator=(const COPLIB_TARGET&) = delete;

  std::uint16_t handle;  ///< the board's handle
  std::uint8_t id;       ///< the node's number
  CopBoardArgs board{.board = &handle, .log = COPLIB_LogCallback};
  CopNodeArgs node{.node = &id};
};
