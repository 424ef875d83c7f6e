#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "frameworklib/automation/bus/device.h"

class PLC;

/// A device on the soft PLC's own field bus. The device's process data lie in shared memory, where each
/// object takes 8 bytes, and the cycle copies them. Objects that the device sends are read only if they have
/// the flag `latestValue`. Apart from its process data the device has no objects. So SendSDO does nothing,
/// ReadSDO reads zeros, and both succeed.
class ACC_DEV_PLC : public ACC_DEV {
 public:
  /// Makes a device and adds it to the board as the next module. `entry` becomes the device's node. Returns
  /// null when the board is full.
  [[nodiscard]] static std::shared_ptr<ACC_DEV_PLC> Create(const std::shared_ptr<PLC>& board, int entry);
  ACC_DEV_PLC(std::shared_ptr<PLC> board, int entry);

  bool TransmitPDOs() override;
  bool SendSDO(int, int, std::span<const std::uint8_t>) override { return true; }
  void CommitOutputs() override;
  int ReadSDO(int index, int subIndex, std::span<std::uint8_t> buffer, Failure failure) override;

  /// Sets the configuration block that the PLC gets for this device when the board is connected.
  /// CommitOutputs hands a later block to the PLC, but cuts the block to the size that it had at the connect.
  /// Any thread.
  void SetConfig(std::vector<std::uint8_t> block);

  // The following is for the device's board and bus.
  /// The part of a shared area that belongs to this device, in bytes.
  struct Place {
    std::size_t offset = 0, size = 0;
  };
  /// Where the outputs (commands) and the inputs (status) of the device lie. Set when the board is connected.
  Place commandPlace, statusPlace;
  /// Takes the inputs that have changed. After a change the next cycle can begin earlier (see
  /// ACC_BUS::pdoEvent). Cycle thread.
  void ReceivePDOs();

 private:
  const std::shared_ptr<PLC> board_;
  const std::size_t module_;  ///< the device's place among the modules of the board
};
