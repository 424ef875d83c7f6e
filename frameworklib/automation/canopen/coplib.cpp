#include "frameworklib/automation/canopen/coplib.h"

#include <iterator>
#include <memory>
#include <utility>

#include "frameworklib/automation/canopen/cop_app.h"

namespace {

/// The names of the values of CopLogLevel.
constexpr const char* levelNames[] = {"Info", "Error", "Warning", "Debug"};

/// The configuration of the last twCoplibInit. It stays after twCoplibCleanup, so that the failures of later
/// calls still reach its `log`.
CopConfig storedConfig;
/// The loaded library; null before twCoplibInit has succeeded and after twCoplibCleanup.
std::unique_ptr<CopApp> library;

/// Gives the text of a failure to the function that the program has set for that (CopConfig::log). Returns
/// `code`, the number that the wrapper's caller gets for the failure.
std::int32_t Report(const char* text, std::int32_t code) {
  try {
    if (storedConfig.log != nullptr) storedConfig.log(text, copError);
  } catch (...) {
    // The caller gets the code even if the log fails.
  }
  return code;
}

/// Calls `body`, gives the text of its failure to the log, and returns the failure's code, or 0 after a
/// success. `body` may return its failure or throw it. A bad status of the library is returned, because the
/// automation cycle meets such failures. The cycle must not take memory, but a thrown exception does.
template <class Body>
std::int32_t Guard(Body body) {
  try {
    const CopFailure failure = body();
    return failure ? Report(failure->what(), failure->Code()) : 0;
  } catch (const CopLibException& failure) {
    return Report(failure.what(), failure.Code());
  } catch (const std::exception& failure) {
    return Report(failure.what(), CopLibException::badCall);
  } catch (...) {
    // Any other exception has no text that could be logged.
    return CopLibException::badCall;
  }
}

/// Calls an operation of ICop with these records. Returns 0, or the code of the failure.
template <class Operation, class... Records>
std::int32_t Run(Operation operation, const Records*... records) {
  return Guard([&]() -> CopFailure {
    if (!library) return CopLibException("bad api call (coplib library not initialized)");
    return library->Forward(operation, *records...);
  });
}

}  // namespace

const char* twCoplibGetLogLevelName(std::int32_t level) {
  return level >= 0 && level < std::ssize(levelNames) ? levelNames[level] : "";
}

const char* twCoplibGetVersion() {
  return "1.0.11";
}

std::int32_t twCoplibInit(const CopConfig* config, const char** fileName) {
  return Guard([&]() -> CopFailure {
    if (library) return CopLibException("bad api call (called twCoplibInit function more than once)");
    // Only tests give no configuration. The generation is then 0, so no library is loaded. The former `log`
    // stays, and gets the texts of later failures.
    storedConfig = config != nullptr ? *config : CopConfig{.generation = 0, .log = storedConfig.log};
    library = std::make_unique<CopApp>(storedConfig.generation, fileName);
    return std::nullopt;
  });
}

std::int32_t twCoplibCleanup() {
  return Guard([]() -> CopFailure {
    // From here on no library counts as loaded, even if its release fails.
    if (const auto app = std::move(library)) app->cleanup();
    return std::nullopt;
  });
}

std::int32_t twCoplibInitBoard(const CopBoardArgs* board) {
  return Run(&ICop::InitBoard, board);
}

std::int32_t twCoplibInitInterface(const CopBoardArgs* board, const CopInterfaceArgs* settings) {
  return Run(&ICop::InitInterface, board, settings);
}

std::int32_t twCoplibDefineCallbacks(const CopBoardArgs* board, const CopCallbackArgs* callbacks) {
  return Run(&ICop::DefineCallbacks, board, callbacks);
}

std::int32_t twCoplibSetSDOTimeOut(const CopBoardArgs* board, const std::uint16_t* ms) {
  return Run(&ICop::SetSDOTimeOut, board, ms);
}

std::int32_t twCoplibSetCommTimeOut(const CopBoardArgs* board, const std::uint16_t* ms) {
  return Run(&ICop::SetCommTimeOut, board, ms);
}

std::int32_t twCoplibAddNode(const CopBoardArgs* board, const CopNodeArgs* node) {
  return Run(&ICop::AddNode, board, node);
}

std::int32_t twCoplibCreatePDO(const CopBoardArgs* board, const CopNodeArgs* node, const CopPdoArgs* pdo) {
  return Run(&ICop::CreatePDO, board, node, pdo);
}

std::int32_t twCoplibResetComm(const CopBoardArgs* board, const CopNodeArgs* node) {
  return Run(&ICop::ResetComm, board, node);
}

std::int32_t twCoplibSearchNode(const CopBoardArgs* board, const CopNodeArgs* node) {
  return Run(&ICop::SearchNode, board, node);
}

std::int32_t twCoplibWriteSDO(const CopBoardArgs* board, const CopNodeArgs* node, const CopSdoArgs* sdo) {
  return Run(&ICop::WriteSDO, board, node, sdo);
}

std::int32_t twCoplibStartNode(const CopBoardArgs* board, const CopNodeArgs* node) {
  return Run(&ICop::StartNode, board, node);
}

std::int32_t twCoplibStopNode(const CopBoardArgs* board, const CopNodeArgs* node) {
  return Run(&ICop::StopNode, board, node);
}

std::int32_t twCoplibResetNode(const CopBoardArgs* board, const CopNodeArgs* node) {
  return Run(&ICop::ResetNode, board, node);
}

std::int32_t twCoplibReleaseBoard(const CopBoardArgs* board) {
  return Run(&ICop::ReleaseBoard, board);
}

std::int32_t twCoplibReadPDO(const CopBoardArgs* board, const CopNodeArgs* node, const CopPdoArgs* pdo) {
  return Run(&ICop::ReadPDO, board, node, pdo);
}

std::int32_t twCoplibGetEmergencyObj(const CopBoardArgs* board, const CopNodeArgs* node,
                                     const CopEmcyArgs* emergency) {
  return Run(&ICop::GetEmergencyObj, board, node, emergency);
}

std::int32_t twCoplibCheckSync(const CopBoardArgs* board, const CopSyncArgs* sync) {
  return Run(&ICop::CheckSync, board, sync);
}

std::int32_t twCoplibGetEvent(const CopBoardArgs* board, const CopEventArgs* event) {
  return Run(&ICop::GetEvent, board, event);
}

std::int32_t twCoplibEnterPreOperational(const CopBoardArgs* board, const CopNodeArgs* node) {
  return Run(&ICop::EnterPreOperational, board, node);
}

std::int32_t twCoplibWritePDO(const CopBoardArgs* board, const CopNodeArgs* node, const CopPdoArgs* pdo) {
  return Run(&ICop::WritePDO, board, node, pdo);
}

std::int32_t twCoplibRequestPDO(const CopBoardArgs* board, const CopNodeArgs* node, const CopPdoArgs* pdo) {
  return Run(&ICop::RequestPDO, board, node, pdo);
}

std::int32_t twCoplibReadSDO(const CopBoardArgs* board, const CopNodeArgs* node, const CopSdoArgs* sdo) {
  return Run(&ICop::ReadSDO, board, node, sdo);
}

std::int32_t twCoplibDeleteNode(const CopBoardArgs* board, const CopNodeArgs* node) {
  return Run(&ICop::DeleteNode, board, node);
}

std::int32_t twCoplibGetStatus(const CopBoardArgs* board, const CopStatusArgs* status) {
  return Run(&ICop::GetStatus, board, status);
}

std::int32_t twCoplibGetNodeState(const CopBoardArgs* board, const CopNodeArgs* node) {
  return Run(&ICop::GetNodeState, board, node);
}
