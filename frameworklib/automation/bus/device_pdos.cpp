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
/// the same. When a write fails, that gets into the log, but is no bus error.
class NodePdo {
 public:
  NodePdo(ACC_DEV& device, int index) : device_(device), index_(index) {}

  /// Notes the object's identifier and switches the object off. Does nothing when that has been done already,
  /// when the node's objects have no identifiers, or when the identifier can't be read.
  void SwitchOff() {
    if (present_ || !device_.HasCobIds()) return;
    std::array<std::uint8_t, sizeof(std::uint32_t)> value{};
    if (device_.ReadSDO(index_, identifierEntry, value, ACC_DEV::Failure::unreported) <= 0) return;
    // `former_` is the identifier as the node had it at first, `present_` as the node has it now, and
    // `wanted_` as it is to be in the end. SwitchOn brings the former one back, unless SetParameters wants
    // another.
    wanted_ = former_ = present_ = std::bit_cast<std::uint32_t>(value);
    const std::uint32_t off = *present_ | switchedOff;
    if (off != *present_ && Write(index_, identifierEntry, 4, off)) present_ = off;
  }

  /// Writes the type and the times of the row. A value below 0 leaves the node's setting as it is. The
  /// identifier is only noted, for SwitchOn.
  void SetParameters(const Communication& row) {
    // This bit stays as the node has it, because a node that knows no remote requests refuses an identifier
    // without the bit.
    const std::uint32_t keptBit = former_.value_or(0) & noRemoteRequests;
    if (row.cobId == 0) {
      // The bit `switchedOff` switches the object off, whatever identifier stands beside it. An object that
      // is off needs neither type nor times.
      wanted_ = keptBit | switchedOff | static_cast<std::uint32_t>(device_.node);
      return;
    }
    if (row.cobId > 0) wanted_ = keptBit | static_cast<std::uint32_t>(row.cobId + device_.node);
    // Not every node has the two times. The number of the object's entries tells which of them exist. When
    // this number can't be read, that is a bus error, and the times are left as they are. Objects that the
    // node receives have no times.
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
    // The program sends what the node receives, and FitOutput gives those messages this length.
    if (row.kind == Communication::nodeReceives) receivedBytes_ = static_cast<int>(bits + 7) / 8;
    return ok;
  }

  /// Writes the final identifier, which switches the object on unless it has to stay off. When the node
  /// refuses the identifier, the object gets its former one back. Returns false when the object then does not
  /// work as the driver wants.
  [[nodiscard]] bool SwitchOn() {
    // `wanted_` is the identifier as it is to be in the end, `present_` as the node has it now, and `former_`
    // as the node had it at first. Nothing is written when no identifier is wanted, or the node has it
    // already.
    if (!wanted_ || wanted_ == present_ || Write(index_, identifierEntry, 4, *wanted_)) return true;
    const std::uint32_t refused = *wanted_;
    // An object that the driver wants to be off is not used, so it may stay as it is.
    if ((refused & switchedOff) != 0) return true;
    if (!former_) return false;  // the former identifier is not known
    // FitOutput also reads `wanted_`, and needs the identifier that the object has in the end.
    wanted_ = former_;
    const bool isBack = former_ == present_ || Write(index_, identifierEntry, 4, *former_);
    // The former identifier will do if it differs only in the bit for remote requests.
    return isBack && ((*former_ ^ refused) & (switchedOff | identifierBits)) == 0;
  }

  /// Gives the program's messages for this object the length in bytes that the node now expects.
  void FitOutput() const {
    if (receivedBytes_ == 0 || !wanted_ || (*wanted_ & switchedOff) != 0) return;
    for (ACC_TXPDO& pdo : device_.txPdos) {
      const auto identifier = static_cast<std::uint32_t>(pdo.cobId + device_.node);
      if (pdo.cobId != 0 && identifier == (*wanted_ & identifierBits)) pdo.size = receivedBytes_;
    }
  }

  [[nodiscard]] int Index() const { return index_; }

 private:
  /// Writes an entry of one of the two objects. Returns false when that failed. The bus error
  /// accSdoWriteFailed that a failed write leaves is dropped here. An error that was pending before stays.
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
  /// The length of the mapping that was written for an object that the node receives. 0 when none was
  /// written.
  int receivedBytes_ = 0;
};

}  // namespace

bool ACC_DEV::ConfigurePDOs(std::span<const PdoCommunication> communication,
                            std::span<const PdoMapping> mapping) {
  if (!online) return true;
  std::vector<NodePdo> pdos;
  // Returns the NodePdo for the object that a row of either table is about. The object's first row creates
  // it.
  const auto pdo = [&](const auto& row) -> NodePdo& {
    const auto known = std::ranges::find(pdos, ParametersOf(row), &NodePdo::Index);
    return known != pdos.end() ? *known : pdos.emplace_back(*this, ParametersOf(row));
  };
  // All objects whose identifier or mapping is written are switched off before the first of them changes. So
  // an identifier can pass from one object to another without belonging to two objects that are on.
  for (const PdoCommunication& row : communication) {
    if (row.cobId >= 0) pdo(row).SwitchOff();
  }
  for (const PdoMapping& row : mapping) pdo(row).SwitchOff();
  for (const PdoCommunication& row : communication) pdo(row).SetParameters(row);

  bool ok = true;
  for (const PdoMapping& row : mapping) ok &= pdo(row).Map(row);
  for (NodePdo& each : pdos) {
    ok &= each.SwitchOn();
    // A new mapping may have changed the length of the messages that the program has to send.
    each.FitOutput();
  }
  return ok;
}
