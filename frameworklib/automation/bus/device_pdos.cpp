// How a driver sets up what a node exchanges as process data.

#include <algorithm>
#include <array>
#include <bit>
#include <optional>
#include <vector>

#include "frameworklib/automation/bus/bus.h"
#include "frameworklib/automation/bus/device.h"

namespace {

using Communication = ACC_DEV::PdoCommunication;
using Mapping = ACC_DEV::PdoMapping;

// Two objects of the node describe each of its process-data objects: one holds the identifier and the times,
// the other the mapping. These are the sub-indices in the first of the two.
constexpr int identifierEntry = 1, typeEntry = 2, inhibitTimeEntry = 3, eventTimeEntry = 5;
// The bits of the identifier entry: two say how the node uses the object, the others are the identifier
// itself.
constexpr std::uint32_t switchedOff = 0x80000000, noRemoteRequests = 0x40000000, identifierBits = 0x7FF;

/// Returns the index of the object that holds the identifier and the times. `row` is a row of either table of
/// ConfigurePDOs. The object with the mapping has an index that is `toMapping` higher.
[[nodiscard]] int ParametersOf(const auto& row) {
  return (row.kind == Communication::nodeTransmits ? 0x1800 : 0x1400) + row.number - 1;
}
constexpr int toMapping = 0x200;

/// One process-data object of the node while ConfigurePDOs sets it up. A node may refuse to change an object
/// that is in use, so the object is switched off meanwhile. If it can't be switched off, it is changed all
/// the same. When the node refuses something, that gets into the log, but is no bus error.
///
/// The bit noRemoteRequests stays as the node has it, because a node that knows no remote requests refuses an
/// identifier without this bit.
class NodePdo {
 public:
  NodePdo(ACC_DEV& device, int index) : device_(device), index_(index) {}

  /// Notes the object's identifier and switches the object off. Does nothing when that has been done already,
  /// or when the identifier can't be read.
  void SwitchOff() {
    if (present_ || !device_.HasCobIds()) return;
    std::array<std::uint8_t, sizeof(std::uint32_t)> value{};
    if (device_.ReadSDO(index_, identifierEntry, value, ACC_DEV::Failure::unreported) <= 0) return;
    wanted_ = former_ = present_ = std::bit_cast<std::uint32_t>(value);
    const std::uint32_t off = *present_ | switchedOff;
    if (off != *present_ && Write(index_, identifierEntry, 4, off)) present_ = off;
  }

  /// Writes the type and the times of the row. The identifier is only noted, for SwitchOn.
  void SetParameters(const Communication& row) {
    const std::uint32_t keptBit = former_.value_or(0) & noRemoteRequests;
    if (row.cobId == 0) {
      // An object that is off needs no identifier of its own, so only the node's number is left. It needs
      // neither type nor times.
      wanted_ = keptBit | switchedOff | static_cast<std::uint32_t>(device_.node);
      return;
    }
    if (row.cobId > 0) wanted_ = keptBit | static_cast<std::uint32_t>(row.cobId + device_.node);
    // A node need not have the times: then the object has fewer entries. When their number can't be read, it
    // stays 0 and the times are left as they are. Objects that the node receives have no times.
    std::uint8_t entries = 0;
    if (row.kind == Communication::nodeTransmits) {
      device_.ReadSDO(index_, 0, std::span(&entries, 1), ACC_DEV::Failure::reported);
    }
    if (row.transmissionType >= 0) Write(index_, typeEntry, 1, row.transmissionType);
    if (entries >= inhibitTimeEntry && row.inhibitTime >= 0) {
      Write(index_, inhibitTimeEntry, 2, row.inhibitTime);
    }
    if (entries >= eventTimeEntry && row.eventTime >= 0) Write(index_, eventTimeEntry, 2, row.eventTime);
  }

  /// Writes which objects of the node this process-data object consists of. Returns false when the node has
  /// refused a part of it.
  [[nodiscard]] bool Map(const Mapping& row) {
    const int mapping = index_ + toMapping;
    // A node takes new entries only while their number is 0.
    bool ok = Write(mapping, 0, 1, 0);
    int count = 0;
    std::uint32_t bits = 0;
    for (const std::uint32_t entry : row.entries) {
      if (entry == 0) break;
      ok &= Write(mapping, ++count, 4, entry);
      bits += entry & 0xFF;  // the length of the mapped object
    }
    ok &= Write(mapping, 0, 1, count);
    if (row.kind == Communication::nodeReceives) receivedBytes_ = static_cast<int>(bits + 7) / 8;
    return ok;
  }

  /// Writes the final identifier, which switches the object on unless it has to stay off. When the node
  /// refuses the identifier, the object gets its former one back. Returns false when the object then does not
  /// work as the driver wants.
  [[nodiscard]] bool SwitchOn() {
    if (!wanted_ || wanted_ == present_ || Write(index_, identifierEntry, 4, *wanted_)) return true;
    const std::uint32_t refused = *wanted_;
    // An object that the driver wants to be off is not used, so it may stay as it is.
    if ((refused & switchedOff) != 0) return true;
    if (!former_) return false;
    wanted_ = former_;
    const bool isBack = former_ == present_ || Write(index_, identifierEntry, 4, *former_);
    // The former identifier will do if it differs only in the bit for remote requests.
    return isBack && ((*former_ ^ refused) & (switchedOff | identifierBits)) == 0;
  }

  /// Makes the program send messages as long as the node now expects for this object.
  void FitOutput() const {
    if (receivedBytes_ == 0 || !wanted_ || (*wanted_ & switchedOff) != 0) return;
    for (ACC_TXPDO& pdo : device_.txPdos) {
      const auto identifier = static_cast<std::uint32_t>(pdo.cobId + device_.node);
      if (pdo.cobId != 0 && identifier == (*wanted_ & identifierBits)) pdo.size = receivedBytes_;
    }
  }

  [[nodiscard]] int Index() const { return index_; }

 private:
  /// Writes an entry of one of the two objects. Returns false when that failed. The failure is no bus error,
  /// so it is taken back, but not when another error was pending before it.
  bool Write(int index, int subIndex, int length, std::uint64_t value) {
    const bool hadError = TheBus.PendingError().code != 0;
    const bool written = device_.WriteSdoValue(index, subIndex, length, value);
    if (!written && !hadError) TheBus.DropError(accSdoWriteFailed, device_.node);
    return written;
  }

  ACC_DEV& device_;
  const int index_;  ///< of the object with the identifier and the times
  // The identifier entry as the node had it at first, as the node has it now, and as it is to be in the end.
  // Nothing where that is not known.
  std::optional<std::uint32_t> former_, present_, wanted_;
  int receivedBytes_ = 0;  ///< the length that was mapped for an object that the node receives; 0: none was
};

}  // namespace

bool ACC_DEV::ConfigurePDOs(std::span<const PdoCommunication> communication,
                            std::span<const PdoMapping> mapping) {
  if (!online) return true;
  std::vector<NodePdo> pdos;
  // Finds what is being set up for a row of either table. The first row of an object creates the entry.
  const auto pdo = [&](const auto& row) -> NodePdo& {
    const auto known = std::ranges::find(pdos, ParametersOf(row), &NodePdo::Index);
    return known != pdos.end() ? *known : pdos.emplace_back(*this, ParametersOf(row));
  };
  // All objects that change are switched off before the first of them changes.
  for (const PdoCommunication& row : communication) {
    if (row.cobId >= 0) pdo(row).SwitchOff();
  }
  for (const PdoMapping& row : mapping) pdo(row).SwitchOff();
  for (const PdoCommunication& row : communication) pdo(row).SetParameters(row);

  bool ok = true;
  for (const PdoMapping& row : mapping) ok &= pdo(row).Map(row);
  for (NodePdo& each : pdos) {
    ok &= each.SwitchOn();
    each.FitOutput();
  }
  return ok;
}
