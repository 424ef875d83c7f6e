#pragma once

// The one way to the CANopen master library, whichever generation it is of.
//
// Every function returns 0, -1 for a wrong call or a function that the library lacks, -2 when the library
// cannot be loaded, or the library's status (plat::canopen::Status). Each failure also goes as a text to the
// configuration's `log`, even that of an empty queue. No exception leaves them.
//
// twCoplibInit and twCoplibCleanup must not run beside any other call. Between them any thread may call, and
// an operation takes no memory and throws nothing inside, whatever the library answers.

#include <cstdint>

#include "frameworklib/automation/canopen/cop_args.h"

/// Empty for an unknown level.
[[nodiscard]] const char* twCoplibGetLogLevelName(std::int32_t level);
[[nodiscard]] const char* twCoplibGetVersion();

/// `fileName`, unless null, gets the name of the library's file. For an unknown generation it succeeds, and
/// every operation fails.
std::int32_t twCoplibInit(const CopConfig* config, const char** fileName);
std::int32_t twCoplibCleanup();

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
