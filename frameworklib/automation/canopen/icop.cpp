/*
 * Turns each operation on the caller's records into a call of a function in a CANopen library that
 * is loaded at run time. Init looks the functions up by the names in `texts` and keeps their
 * addresses in `dll_`; every operation then goes through Call, which casts the address to its real
 * type and turns the status into a CopFailure. The index from CopDll::Function ties the table, the
 * addresses and the operations together. Where the generations differ in their arguments, the
 * flags in `generation_` choose the function type. Init must have succeeded before any operation,
 * and Release empties `dll_` again.
 */
#include "frameworklib/automation/canopen/icop.h"

#include <fmt/format.h>

#include <numeric>
#include <utility>

namespace cop = plat::cop;

namespace {

// The wordings of a failure. Which one is used depends on the function and on the library's generation. The
// "v" in the last one looks like a misprint, but is meant to stand there.
constexpr const char* equals = "failed with error code =";
constexpr const char* plain = "failed with error code";
constexpr const char* vEquals = "vfailed with error code =";

/// The texts for one function of the library.
struct FunctionTexts {
  // Serves both as the name that Init looks up in the library and as the start of the log texts,
  // so it must match the library's export exactly.
  const char* name;
  std::array<const char*, 3> failure;  ///< the wording in generations 4, 5 and 6
};
/// One row for each function, in the order of CopDll::Function.
constexpr FunctionTexts texts[] = {
    {"COP_InitBoard", {equals, equals, plain}},
    {"COP_InitInterface", {equals, equals, equals}},
    {"COP_DefineCallbacks", {equals, equals, equals}},
    {"COP_SetSDOTimeOut", {equals, plain, equals}},
    {"COP_SetCommTimeOut", {equals, equals, equals}},
    {"COP_AddNode", {equals, equals, equals}},
    {"COP_CreatePDO", {equals, equals, equals}},
    {"COP_ResetComm", {plain, plain, plain}},
    {"COP_SearchNode", {plain, plain, plain}},
    {"COP_WriteSDO", {plain, plain, plain}},
    {"COP_StartNode", {equals, equals, equals}},
    {"COP_StopNode", {plain, plain, plain}},
    {"COP_ResetNode", {plain, plain, plain}},
    {"COP_ReleaseBoard", {equals, equals, equals}},
    {"COP_ReadPDO", {equals, equals, plain}},
    {"COP_GetEmergencyObj", {equals, equals, equals}},
    {"COP_CheckSync", {equals, equals, equals}},
    {"COP_GetEvent", {plain, plain, plain}},
    {"COP_EnterPreOperational", {equals, equals, equals}},
    {"COP_WritePDO", {equals, vEquals, vEquals}},
    {"COP_RequestPDO", {equals, equals, equals}},
    {"COP_ReadSDO", {equals, equals, equals}},
    {"COP_DeleteNode", {equals, equals, equals}},
    {"COP_GetStatus", {equals, equals, equals}},
    {"COP_GetNodeState", {equals, equals, equals}},
};
// Catches a row that was forgotten when CopDll::Function grew, but not two rows in the wrong
// order. Swapped rows would load the wrong function under an index.
static_assert(std::size(texts) == CopDll::count);

/// Returns the library's functions (CopDll::Function) in the order in which Init looks them up. When a
/// library lacks several functions, the order decides which of them the failure names.
std::array<int, CopDll::count> LookupOrder(const CopGeneration& generation) {
  std::array<int, CopDll::count> order{};
  std::iota(order.begin(), order.end(), 0);
  // With the flag set, the order runs 10, 12, 11, 13 around this place instead of 10, 11, 12, 13.
  // Only the order of the lookups changes; each address is still stored under its own index.
  if (generation.bindsResetFirst) std::swap(order[CopDll::StopNode], order[CopDll::ResetNode]);
  return order;
}

/// Returns the failure for a function that the library lacks.
CopLibException Missing(int function, const CopGeneration& generation) {
  // The code is left at its default, badCall (-1), because no status of the library exists here.
  return CopLibException(
      fmt::format("cannot find procedure '{}' in library '{}'", texts[function].name, generation.fileName));
}

/// Returns the failure for a status other than 0 that a function has answered. Takes no memory, because the
/// automation cycle meets such failures.
CopLibException Failed(CopDll::Function function, const CopGeneration& generation, cop::Result status) {
  const FunctionTexts& text = texts[function];
  fmt::memory_buffer line;  // has room for the whole text on the stack
  // The generation's number picks the wording: 5 - 4 = 1 is the middle column. So status 9 from
  // COP_WritePDO in generation 5 gives "COP_WritePDO 5 vfailed with error code = 9". A number
  // outside 4 to 6 would make `at` throw.
  fmt::format_to(std::back_inserter(line), "{} {} {} {}", text.name, generation.number,
                 text.failure.at(generation.number - Cop4.number), status);
  // The buffer has no terminating zero, so its length is passed along. The exception copies the
  // text, which may therefore outlive the buffer.
  return CopLibException({line.data(), line.size()}, status);
}

}  // namespace

void ICop::Init(const char** fileName) {
  // A second Init without a Release in between is a wrong call and leaves the loaded library as it
  // is.
  if (dll_.module) {
    throw CopLibException(fmt::format("bad api call (cop{}lib already initialized)", generation_.number));
  }
  // Everything is gathered in a local object first. If a later step throws, that object lets go of
  // the module, and `dll_` stays empty, so Init can be called again.
  CopDll dll{plat::Module::open(generation_.fileName)};
  if (!dll.module) {
    throw CopLibException(fmt::format("cannot load library '{}'", generation_.fileName),
                          CopLibException::noLibrary);
  }
  // Set before the lookups, so the caller learns the file's name even when a function then turns
  // out to be missing. When the library can't be loaded, `*fileName` stays unchanged.
  if (fileName != nullptr) *fileName = generation_.fileName;
  // The order matters only for the text of a failure, which names the first function that the library lacks.
  for (const int function : LookupOrder(generation_)) {
    // In generation 4 this entry stays null. Init still succeeds, and only a call of GetStatus
    // fails.
    if (function == CopDll::GetStatus && !generation_.hasGetStatus) continue;
    // All addresses are kept under the one type `void()`, which is never called as such. Call
    // casts each back to its real type.
    dll.functions[function] = dll.module->function<void()>(texts[function].name);
    if (dll.functions[function] == nullptr) throw Missing(function, generation_);
  }
  // The library is kept only now, when all functions of its generation were found.
  dll_ = std::move(dll);
}

// Clears the addresses along with the module, so that a later call throws in Call instead of
// jumping into a library that is gone. Does no harm when nothing is loaded.
void ICop::Release() {
  dll_ = {};
}

// The cast checks nothing: the compiler compares the arguments with `Type`, but not `Type` with
// the function behind the index. A wrong pairing compiles and breaks at run time. The null check
// covers the time before Init and after Release, as well as GetStatus in generation 4.
template <class Type, class... Arguments>
CopFailure ICop::Call(CopDll::Function function, Arguments... arguments) const {
  if (dll_.functions[function] == nullptr) throw Missing(function, generation_);
  const cop::Result status = reinterpret_cast<Type*>(dll_.functions[function])(arguments...);
  if (status == 0) return std::nullopt;
  return Failed(function, generation_, status);
}

// Seven operations share this one function type, so only the index tells them apart. Both pointers
// are read without a check and must not be null. The node's number goes on as it is, including 0
// for all nodes.
CopFailure ICop::CallForNode(CopDll::Function function, const CopBoardArgs& board,
                             const CopNodeArgs& node) const {
  return Call<cop::NodeCall>(function, *board.board, *node.node);
}

void ICop::LogSuccess(CopDll::Function function, const CopBoardArgs& board) const {
  // Leaves before the text is built when nobody listens. The text is a temporary that lives only
  // until `log` returns, so a log function that keeps it must copy it.
  if (board.log == nullptr) return;
  board.log(fmt::format("{} {} success", texts[function].name, generation_.number).c_str(), copInfo);
}

// Passes the pointer `board.board` itself, whereas all other operations pass the handle it points
// to. The two function types differ in the number of arguments, four against three, so the flag
// must fit the loaded library.
CopFailure ICop::InitBoard(const CopBoardArgs& board) const {
  // `hasBoardFlags` is true for the generations 5 and 6.
  const CopFailure failure =
      generation_.hasBoardFlags
          ? Call<cop::InitBoard5>(CopDll::InitBoard, board.board, board.boardSelect, board.boardOut,
                                  board.boardFlags)
          : Call<cop::InitBoard4>(CopDll::InitBoard, board.board, board.boardSelect, board.boardOut4);
  if (!failure) LogSuccess(CopDll::InitBoard, board);
  return failure;
}

// Reads the handle through `board.board`, so InitBoard must have succeeded with the same handle
// before.
CopFailure ICop::InitInterface(const CopBoardArgs& board, const CopInterfaceArgs& settings) const {
  const CopFailure failure =
      Call<cop::InitInterface>(CopDll::InitInterface, *board.board, settings.mode, settings.baudCode,
                               settings.nodeParam, settings.guardParam, settings.flags);
  if (!failure) LogSuccess(CopDll::InitInterface, board);
  return failure;
}

CopFailure ICop::DefineCallbacks(const CopBoardArgs& board, const CopCallbackArgs& callbacks) const {
  return Call<cop::DefineCallbacks>(CopDll::DefineCallbacks, *board.board, callbacks.onPdo,
                                    callbacks.onEmergency, callbacks.onEvent, callbacks.onSync);
}

// Shares its function type with SetCommTimeOut; only the index decides which timeout is set.
CopFailure ICop::SetSDOTimeOut(const CopBoardArgs& board, std::uint16_t ms) const {
  return Call<cop::SetTimeOut>(CopDll::SetSDOTimeOut, *board.board, ms);
}

CopFailure ICop::SetCommTimeOut(const CopBoardArgs& board, std::uint16_t ms) const {
  return Call<cop::SetTimeOut>(CopDll::SetCommTimeOut, *board.board, ms);
}

// The guard settings of the node's record are used only here. The other operations on a node
// ignore them.
CopFailure ICop::AddNode(const CopBoardArgs& board, const CopNodeArgs& node) const {
  return Call<cop::AddNode>(CopDll::AddNode, *board.board, *node.node, node.guardKind, node.guardTime,
                            node.lifeTimeFactor);
}

CopFailure ICop::CreatePDO(const CopBoardArgs& board, const CopNodeArgs& node, const CopPdoArgs& pdo) const {
  return Call<cop::CreatePDO>(CopDll::CreatePDO, *board.board, *node.node, *pdo.pdo, pdo.direction,
                              pdo.transmission, pdo.length, pdo.cobId);
}

CopFailure ICop::ResetComm(const CopBoardArgs& board, const CopNodeArgs& node) const {
  return CallForNode(CopDll::ResetComm, board, node);
}

CopFailure ICop::SearchNode(const CopBoardArgs& board, const CopNodeArgs& node) const {
  return CallForNode(CopDll::SearchNode, board, node);
}

// Sends `length` and `data`, while ReadSDO uses `readLength` and `readData` of the same record.
// The other arguments are the same in both.
CopFailure ICop::WriteSDO(const CopBoardArgs& board, const CopNodeArgs& node, const CopSdoArgs& sdo) const {
  return Call<cop::WriteSDO>(CopDll::WriteSDO, *board.board, *node.node, sdo.channel, sdo.mode, sdo.index,
                             sdo.subIndex, sdo.length, sdo.data, sdo.statusOut);
}

CopFailure ICop::StartNode(const CopBoardArgs& board, const CopNodeArgs& node) const {
  return CallForNode(CopDll::StartNode, board, node);
}

CopFailure ICop::StopNode(const CopBoardArgs& board, const CopNodeArgs& node) const {
  return CallForNode(CopDll::StopNode, board, node);
}

CopFailure ICop::ResetNode(const CopBoardArgs& board, const CopNodeArgs& node) const {
  return CallForNode(CopDll::ResetNode, board, node);
}

CopFailure ICop::ReleaseBoard(const CopBoardArgs& board) const {
  // Drops a bad status, so it reaches neither the caller nor the log. Call still throws when no
  // library is loaded, and that failure does get through.
  static_cast<void>(Call<cop::ReleaseBoard>(CopDll::ReleaseBoard, *board.board));
  return std::nullopt;
}

// Hands over `node.node` and `pdo.pdo` as pointers, like the places for the data, whereas WritePDO
// passes the numbers behind them. The numbers there may thus have changed after the call.
CopFailure ICop::ReadPDO(const CopBoardArgs& board, const CopNodeArgs& node, const CopPdoArgs& pdo) const {
  // `hasSyncArguments` is true for generation 6, which takes one more argument here and in CheckSync.
  if (generation_.hasSyncArguments) {
    return Call<cop::ReadPDO6>(CopDll::ReadPDO, *board.board, node.node, pdo.pdo, pdo.byteOut, pdo.dataOut,
                               pdo.extraOut);
  }
  return Call<cop::ReadPDO4>(CopDll::ReadPDO, *board.board, node.node, pdo.pdo, pdo.byteOut, pdo.dataOut);
}

CopFailure ICop::GetEmergencyObj(const CopBoardArgs& board, const CopNodeArgs& node,
                                 const CopEmcyArgs& emergency) const {
  return Call<cop::GetEmergencyObj>(CopDll::GetEmergencyObj, *board.board, node.node, emergency.errorCode,
                                    emergency.errorRegister, emergency.errorData);
}

CopFailure ICop::CheckSync(const CopBoardArgs& board, const CopSyncArgs& sync) const {
  if (generation_.hasSyncArguments)
    return Call<cop::CheckSync6>(CopDll::CheckSync, *board.board, sync.syncParam);
  // Generations 4 and 5 take only the board, so `syncParam` is ignored and what it refers to stays
  // untouched.
  return Call<cop::CheckSync4>(CopDll::CheckSync, *board.board);
}

// An empty queue comes back as an ordinary failure, such as "COP_GetEvent 5 failed with error code
// 9", and isn't thrown. A caller that empties the queue in a loop ends on it.
CopFailure ICop::GetEvent(const CopBoardArgs& board, const CopEventArgs& event) const {
  return Call<cop::GetEvent>(CopDll::GetEvent, *board.board, event.kind, event.detail, event.node,
                             event.extra);
}

CopFailure ICop::EnterPreOperational(const CopBoardArgs& board, const CopNodeArgs& node) const {
  return CallForNode(CopDll::EnterPreOperational, board, node);
}

// No length goes along with `pdo.data`. Only CreatePDO tells the library `pdo.length`.
CopFailure ICop::WritePDO(const CopBoardArgs& board, const CopNodeArgs& node, const CopPdoArgs& pdo) const {
  return Call<cop::WritePDO>(CopDll::WritePDO, *board.board, *node.node, *pdo.pdo, pdo.data);
}

CopFailure ICop::RequestPDO(const CopBoardArgs& board, const CopNodeArgs& node, const CopPdoArgs& pdo) const {
  return Call<cop::RequestPDO>(CopDll::RequestPDO, *board.board, *node.node, *pdo.pdo);
}

CopFailure ICop::ReadSDO(const CopBoardArgs& board, const CopNodeArgs& node, const CopSdoArgs& sdo) const {
  return Call<cop::ReadSDO>(CopDll::ReadSDO, *board.board, *node.node, sdo.channel, sdo.mode, sdo.index,
                            sdo.subIndex, sdo.readLength, sdo.readData, sdo.statusOut);
}

CopFailure ICop::DeleteNode(const CopBoardArgs& board, const CopNodeArgs& node) const {
  return CallForNode(CopDll::DeleteNode, board, node);
}

// In generation 4 this throws "cannot find procedure 'COP_GetStatus'" with code -1, because Init
// has skipped the function.
CopFailure ICop::GetStatus(const CopBoardArgs& board, const CopStatusArgs& status) const {
  return Call<cop::GetStatus>(CopDll::GetStatus, *board.board, status.statusOut1, status.statusOut2);
}

// Can't go through CallForNode, because the function takes `stateOut` as a third argument.
CopFailure ICop::GetNodeState(const CopBoardArgs& board, const CopNodeArgs& node) const {
  return Call<cop::GetNodeState>(CopDll::GetNodeState, *board.board, *node.node, node.stateOut);
}
