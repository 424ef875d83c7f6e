#pragma once

#include <array>
#include <memory>
#include <string_view>
#include <vector>

#include "frameworklib/automation/bus/fieldbus.h"
#include "frameworklib/automation/softplc/plc.h"
#include "platform/threads/shared.h"

/// The bus of the soft PLC, which runs on this computer. In a device's address, such as "shm:1->7", the digit
/// after the colon names the board, from 0 to 3. The number after the next two characters is the device's own
/// number on that board, from 0 to 255, which is called its entry. The first device of a board makes the
/// board. Devices on board 0 can be made, but they exchange no data, because that board is never connected.
class PLC_BUS : public ACC_FIELDBUS {
 public:
  using Board = std::shared_ptr<PLC>;

  ~PLC_BUS() override { PLC_BUS::Free(); }

  [[nodiscard]] ACC_DEVptr CreateDevice(std::string_view address) override;
  [[nodiscard]] bool Connect() override { return ConnectBoards(); }
  void Receive() override;
  void Disconnect() override { DisconnectBoards(); }
  void Free() override;

  /// Returns the boards that the last Connect was to connect, and none after a disconnect. Any thread.
  [[nodiscard]] std::vector<Board> Boards() const { return shownBoards_.get(); }
  /// Returns the device with this entry on this board; null when there is none. A device with the entry 0 is
  /// never found, although an address can name it. For the threads that connect and cycle.
  [[nodiscard]] ACC_DEV* Device(int board, int entry) const;

 private:
  static constexpr int slotCount = 4;  ///< the boards that an address can name

  [[nodiscard]] bool ConnectBoards();
  void DisconnectBoards();

  std::array<Board, slotCount> slots_;             ///< all boards that have devices, by their numbers
  std::vector<Board> boards_;                      ///< the boards that Connect was to connect
  plat::Guarded<std::vector<Board>> shownBoards_;  ///< a copy of `boards_` for other threads
};
