#pragma once

#include <array>
#include <cstdint>
#include <memory>

#include "frameworklib/automation/canopen/cop_args.h"
#include "frameworklib/automation/canopen/cop_exception.h"
#include "platform/can/cop_library.h"

/// Describes a generation of the CANopen master library. These are all differences between the generations,
/// apart from the texts of failures. The arguments are named as in cop_args.h.
struct CopGeneration {
  int number;
  const char* fileName;
  bool hasBoardFlags = false;     ///< COP_InitBoard takes `boardOut` and `boardFlags` instead of `boardOut4`
  bool hasGetStatus = false;      ///< the library has the function COP_GetStatus
  bool hasSyncArguments = false;  ///< COP_ReadPDO also takes `extraOut`, and COP_CheckSync `syncParam`
  /// COP_ResetNode is looked up before COP_StopNode. So when a library lacks both, the failure names
  /// COP_ResetNode.
  bool bindsResetFirst = false;
};
inline constexpr CopGeneration Cop4{.number = 4, .fileName = plat::cop::file_name_4};
inline constexpr CopGeneration Cop5{
    .number = 5, .fileName = plat::cop::file_name_5, .hasBoardFlags = true, .hasGetStatus = true};
inline constexpr CopGeneration Cop6{.number = 6,
                                    .fileName = plat::cop::file_name_6,
                                    .hasBoardFlags = true,
                                    .hasGetStatus = true,
                                    .hasSyncArguments = true,
                                    .bindsResetFirst = true};

/// A loaded library with the addresses of its functions.
struct CopDll {
  /// The functions, named as in the library but without "COP_".
  enum Function {
    InitBoard,
    InitInterface,
    DefineCallbacks,
    SetSDOTimeOut,
    SetCommTimeOut,
    AddNode,
    CreatePDO,
    ResetComm,
    SearchNode,
    WriteSDO,
    StartNode,
    StopNode,
    ResetNode,
    ReleaseBoard,
    ReadPDO,
    GetEmergencyObj,
    CheckSync,
    GetEvent,
    EnterPreOperational,
    WritePDO,
    RequestPDO,
    ReadSDO,
    DeleteNode,
    GetStatus,
    GetNodeState,
    count
  };

  std::unique_ptr<plat::Module> module;       ///< null while no library is loaded
  std::array<void (*)(), count> functions{};  ///< null for a function that the library lacks
};

/// Loads one generation of the CANopen master library, and calls its functions with the values that stand in
/// the caller's records.
///
/// A wrong call throws CopLibException. A status of the library other than 0 is returned as CopFailure
/// instead, because the automation cycle can meet a full queue. A thrown exception takes memory, and the
/// cycle must not take memory.
///
/// Init and Release must not run beside another call. Between them any thread may call.
class ICop {
 public:
  explicit ICop(const CopGeneration& generation) : generation_(generation) {}

  /// Loads the library: the built-in module with the generation's file name, or else the file of that name in
  /// the program's own folder. `fileName`, unless null, gets the name. Throws when there is no such library,
  /// or when it lacks a function of its generation.
  void Init(const char** fileName);
  /// Lets go of the library. After that all calls below throw until Init has loaded a library again.
  void Release();

  // Each of these operations calls the library's function of the same name, so AddNode calls COP_AddNode. The
  // values come from the records (cop_args.h), and the library's answers are written to where the records
  // point.

  /// Opens the interface board. Generation 4 of the library takes other arguments for that than the later
  /// ones.
  [[nodiscard]] CopFailure InitBoard(const CopBoardArgs& board) const;
  /// Takes the opened board onto the bus with these settings. Like InitBoard, this operation tells a success
  /// to CopBoardArgs::log.
  [[nodiscard]] CopFailure InitInterface(const CopBoardArgs& board, const CopInterfaceArgs& settings) const;
  [[nodiscard]] CopFailure DefineCallbacks(const CopBoardArgs& board, const CopCallbackArgs& callbacks) const;
  [[nodiscard]] CopFailure SetSDOTimeOut(const CopBoardArgs& board, std::uint16_t ms) const;
  [[nodiscard]] CopFailure SetCommTimeOut(const CopBoardArgs& board, std::uint16_t ms) const;
  [[nodiscard]] CopFailure AddNode(const CopBoardArgs& board, const CopNodeArgs& node) const;
  [[nodiscard]] CopFailure CreatePDO(const CopBoardArgs& board, const CopNodeArgs& node,
                                     const CopPdoArgs& pdo) const;
  [[nodiscard]] CopFailure ResetComm(const CopBoardArgs& board, const CopNodeArgs& node) const;
  [[nodiscard]] CopFailure SearchNode(const CopBoardArgs& board, const CopNodeArgs& node) const;
  [[nodiscard]] CopFailure WriteSDO(const CopBoardArgs& board, const CopNodeArgs& node,
                                    const CopSdoArgs& sdo) const;
  [[nodiscard]] CopFailure StartNode(const CopBoardArgs& board, const CopNodeArgs& node) const;
  [[nodiscard]] CopFailure StopNode(const CopBoardArgs& board, const CopNodeArgs& node) const;
  [[nodiscard]] CopFailure ResetNode(const CopBoardArgs& board, const CopNodeArgs& node) const;
  /// Closes the interface board. Returns success even when the library reports a failure. The program takes
  /// the board for closed in any case.
  [[nodiscard]] CopFailure ReleaseBoard(const CopBoardArgs& board) const;
  /// Takes the next message out of the library's queue of received process data. An empty queue also gives a
  /// failure.
  [[nodiscard]] CopFailure ReadPDO(const CopBoardArgs& board, const CopNodeArgs& node,
                                   const CopPdoArgs& pdo) const;
  [[nodiscard]] CopFailure GetEmergencyObj(const CopBoardArgs& board, const CopNodeArgs& node,
                                           const CopEmcyArgs& emergency) const;
  [[nodiscard]] CopFailure CheckSync(const CopBoardArgs& board, const CopSyncArgs& sync) const;
  [[nodiscard]] CopFailure GetEvent(const CopBoardArgs& board, const CopEventArgs& event) const;
  [[nodiscard]] CopFailure EnterPreOperational(const CopBoardArgs& board, const CopNodeArgs& node) const;
  [[nodiscard]] CopFailure WritePDO(const CopBoardArgs& board, const CopNodeArgs& node,
                                    const CopPdoArgs& pdo) const;
  [[nodiscard]] CopFailure RequestPDO(const CopBoardArgs& board, const CopNodeArgs& node,
                                      const CopPdoArgs& pdo) const;
  [[nodiscard]] CopFailure ReadSDO(const CopBoardArgs& board, const CopNodeArgs& node,
                                   const CopSdoArgs& sdo) const;
  [[nodiscard]] CopFailure DeleteNode(const CopBoardArgs& board, const CopNodeArgs& node) const;
  [[nodiscard]] CopFailure GetStatus(const CopBoardArgs& board, const CopStatusArgs& status) const;
  [[nodiscard]] CopFailure GetNodeState(const CopBoardArgs& board, const CopNodeArgs& node) const;

 private:
  /// Calls a function of the library. `Type` is the function's type, as platform/can/cop_library.h has it.
  /// Throws when the library lacks the function.
  template <class Type, class... Arguments>
  CopFailure Call(CopDll::Function function, Arguments... arguments) const;
  /// Calls a function that takes only a board and a node.
  [[nodiscard]] CopFailure CallForNode(CopDll::Function function, const CopBoardArgs& board,
                                       const CopNodeArgs& node) const;
  /// Tells the caller's log function (CopBoardArgs::log) that the library's function has succeeded.
  void LogSuccess(CopDll::Function function, const CopBoardArgs& board) const;

  const CopGeneration generation_;
  CopDll dll_;
};
