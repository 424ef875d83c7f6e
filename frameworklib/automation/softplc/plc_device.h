#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "frameworklib/automation/bus/device.h"

class PLC;

/// A device on the soft PLC's own field bus. Its process data lie in shared memory, 8 bytes for each object,
/// and the cycle copies them. Inputs must have the flag `latestValue`. It has no other objects.
class ACC_DEV_PLC : public ACC_DEV {
 public:
  /// The next module of the board; null when that is full.
  [[nodiscard]] static std::shared_ptr<ACC_DEV_PLC> Create(const std::shared_ptr<PLC>& board, int entry);
  ACC_DEV_PLC(std::shared_ptr<PLC> board, int entry);

  bool TransmitPDOs() override;
  bool SendSDO(int, int, std::span<const std::uint8_t>) override { return true; }
  void CommitOutputs() override;
  int ReadSDO(int index, int subIndex, std::span<std::uint8_t> buffer, Failure failure) override;

  /// What the PLC is given at the connect, and again by CommitOutputs. The block gets the room that it needs
  /// at the connect; a later one is cut to that. Any thread.
  void SetConfig(std::vector<std::uint8_t> block);

  // For its board and bus.
  /// The bytes of an area that are the device's.
  struct Place {
    std::size_t offset = 0, size = 0;
  };
  Place commandPlace, statusPlace;
  /// Cycle thread: takes the inputs that have changed.
  void ReceivePDOs();

 private:
  const std::shared_ptr<PLC> board_;
  const std::size_t module_;
};
