#pragma once

// The functions of this header call the CANopen master library, which drives the computer's own CAN
// interface. The library exists in three generations: 4, 5 and 6. twCoplibInit loads one of them. The callers
// of all other functions need not know which.
//
// A function that returns a number returns 0 on success, and otherwise the reason of the failure. -1 stands
// for a wrong call or for a function that the library lacks, and -2 for a library that can't be loaded. Any
// other number is the library's status (plat::canopen::Status). The text of each failure also goes to
// CopConfig::log, even that of an empty queue. No function throws.
//
// twCoplibInit and twCoplibCleanup must not run beside any other call. Between them any thread may call. The
// calls that the automation cycle makes take no memory, whatever the library answers.

#include <cstdint>

#include "frameworklib/automation/canopen/cop_args.h"

/// Returns the name of a CopLogLevel, or an empty text for any other number.
[[nodiscard]] const char* twCoplibGetLogLevelName(std::int32_t level);
/// Returns the version of this wrapper, not that of the library.
[[nodiscard]] const char* twCoplibGetVersion();

/// Loads the CANopen library of the generation that `config` names: 4, 5 or 6. `fileName`, unless null, gets
/// the name of the library's file. The program asks for no other generation. With another one the function
/// would succeed but load no library, and every later operation would fail.
std::int32_t twCoplibInit(const CopConfig* config, const char** fileName);
/// Lets go of the library, so that twCoplibInit can load one again. Does nothing, and returns 0, when
/// twCoplibInit has not succeeded before.
std::int32_t twCoplibCleanup();

// Each of these functions calls the one that has the same name in the library: twCoplibInitBoard calls
// COP_InitBoard (see platform/can/cop_library.h). The arguments stand in records (cop_args.h). A node that is
// "pre-operational" can be set up, but exchanges no process data.
std::int32_t twCoplibInitBoard(const CopBoardArgs* board);
std::int32_t twCoplibInitInterface(const CopBoardArgs* board, const CopInterfaceArgs* settings);
std::int32_t twCoplibDefineCallbacks(const CopBoardArgs* board, const CopCallbackArgs* callbacks);
std::int32_t twCoplibSetSDOTimeOut(const CopBoardArgs* board, const std::uint16_t* ms);
std::int32_t twCoplibSetCommTimeOut(const CopBoardArgs* board, const std::uint16_t* ms);
std::int32_t twCoplibAddNode(const CopBoardArgs* board, const CopNodeArgs* node);
std::int32_t twCoplibCreatePDO(const CopBoardArgs* board, const CopNodeArgs* node, const CopPdoArgs* pdo);
std::int32_t twCoplibResetComm(const CopBoardArgs* board, const CopNodeArgs* node);
std::int32_t twCoplibSearchNode(const CopBoardArgs* board, const CopNodeArgs* node);
std::int32_t twCoplibWriteSDO(const CopBoardArgs* board, const CopNodeArgs* node, const CopSdoArgs* sdo);
std::int32_t twCoplibStartNode(const CopBoardArgs* board, const CopNodeArgs* node);
std::int32_t twCoplibStopNode(const CopBoardArgs* board, const CopNodeArgs* node);
std::int32_t twCoplibResetNode(const CopBoardArgs* board, const CopNodeArgs* node);
std::int32_t twCoplibReleaseBoard(const CopBoardArgs* board);
std::int32_t twCoplibReadPDO(const CopBoardArgs* board, const CopNodeArgs* node, const CopPdoArgs* pdo);
std::int32_t twCoplibGetEmergencyObj(const CopBoardArgs* board, const CopNodeArgs* node,
                                     const CopEmcyArgs* emergency);
std::int32_t twCoplibCheckSync(const CopBoardArgs* board, const CopSyncArgs* sync);
std::int32_t twCoplibGetEvent(const CopBoardArgs* board, const CopEventArgs* event);
std::int32_t twCoplibEnterPreOperational(const CopBoardArgs* board, const CopNodeArgs* node);
std::int32_t twCoplibWritePDO(const CopBoardArgs* board, const CopNodeArgs* node, const CopPdoArgs* pdo);
std::int32_t twCoplibRequestPDO(const CopBoardArgs* board, const CopNodeArgs* node, const CopPdoArgs* pdo);
std::int32_t twCoplibReadSDO(const CopBoardArgs* board, const CopNodeArgs* node, const CopSdoArgs* sdo);
std::int32_t twCoplibDeleteNode(const CopBoardArgs* board, const CopNodeArgs* node);
std::int32_t twCoplibGetStatus(const CopBoardArgs* board, const CopStatusArgs* status);
std::int32_t twCoplibGetNodeState(const CopBoardArgs* board, const CopNodeArgs* node);
