#pragma once

#include <array>
#include <cstdint>
#include <memory>

#include "frameworklib/automation/canopen/cop_args.h"
#include "frameworklib/automation/canopen/cop_exception.h"
#include "platform/can/cop_library.h"

/// All in which the generations of the CANopen master library differ, but for the wording of failures.
struct CopGeneration {
  int number;
  const char* fileName;
  bool hasBoardFlags;  ///< COP_InitBoard takes `boardOut` and `boardFlags` in place of `boardOut4`
  bool hasGetStatus;
  bool hasSyncArguments;  ///< COP_ReadPDO takes `extraOut`, COP_CheckSync `syncParam`
  bool bindsResetFirst;   ///< COP_ResetNode is looked up before COP_StopNode
};
inline constexpr CopGeneration Cop4{4, plat::cop::file_name_4, false, false, false, false};
inline constexpr CopGeneration Cop5{5, plat::cop::file_name_5, true, true, false, false};
inline constexpr CopGeneration Cop6{6, plat::cop::file_name_6, true, true, true, true};

/// A loaded library and its functions.
struct CopDll {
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

  std::unique_ptr<plat::Module> module;
  std::array<void (*)(), count> functions{};
};

/// One generation of the library: loads it, and calls its functions with the values of the caller's records.
///
/// A wrong call throws CopLibException. A status of the library is returned as CopFailure instead: a full or
/// an empty queue is everyday business of the automation cycle and the bus's thread. Init and Release must
/// not run beside another call; between them any thread may call.
class ICop {
 public:
  explicit ICop(const CopGeneration& generation) : generation_(generation) {}

  /// Loads the built-in module of the generation's file name, else that file in the program's own folder.
  /// `fileName`, unless null, gets the name.
  void Init(const char** fileName);
  void Release();

  [[nodiscard]] CopFailure InitBoard(const CopBoardArgs& board) const;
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
  /// Never fails.
  [[nodiscard]] CopFailure ReleaseBoard(const CopBoardArgs& board) const;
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
  /// `Type` is that of the function.
  template <class Type, class... Arguments>
  CopFailure Call(CopDll::Function function, Arguments... arguments) const;
  [[nodiscard]] CopFailure CallForNode(CopDll::Function function, const CopBoardArgs& board,
                                       const CopNodeArgs& node) const;
  void LogSuccess(CopDll::Function function, const CopBoardArgs& board) const;

  const CopGeneration generation_;
  CopDll dll_;
};
