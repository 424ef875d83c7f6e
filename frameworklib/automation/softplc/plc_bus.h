#pragma once

#include <array>
#include <memory>
#include <string_view>
#include <vector>

#include "frameworklib/automation/bus/fieldbus.h"
#include "frameworklib/automation/softplc/plc.h"
#include "platform/threads/shared.h"

/// The soft PLC on this computer, as a bus. An address such as "shm:1->7" names a board, 0 to 3, and after
/// two more characters an entry of it. Each board is made by its first device; board 0 is never connected.
class PLC_BUS : public ACC_FIELDBUS {
 public:
  using Board = std::shared_ptr<PLC>;

  ~PLC_BUS() override { PLC_BUS::Free(); }

  [[nodiscard]] ACC_DEVptr CreateDevice(std::string_view address) override;
  [[nodiscard]] bool Connect() override { return ConnectBoards(); }
  void Receive() override;
  void Disconnect() override { DisconnectBoards(); }
  void Free() override;

  /// The boards of the last connect, until the disconnect. Any thread.
  [[nodiscard]] std::vector<Board> Boards() const { return shownBoards_.get(); }
  /// Null when there is none, and for entry 0. For the threads that connect and cycle.
  [[nodiscard]] ACC_DEV* Device(int board, int entry) const;

 private:
  static constexpr int slotCount = 4;

  [[nodiscard]] bool ConnectBoards();
  void DisconnectBoards();

  std::array<Board, slotCount> slots_;
  std::vector<Board> boards_;                      ///< for the threads that connect and cycle
  plat::Guarded<std::vector<Board>> shownBoards_;  ///< the same for all others
};
