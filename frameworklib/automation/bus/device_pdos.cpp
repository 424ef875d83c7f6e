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

// The entries of the object with the parameters.
constexpr int identifierEntry = 1, typeEntry = 2, inhibitTimeEntry = 3, eventTimeEntry = 5;
// The bits of an identifier entry: the identifier itself, and how the node uses it.
constexpr std::uint32_t switchedOff = 0x80000000, noRemoteRequests = 0x40000000, identifierBits = 0x7FF;

/// The index of the node's object with the parameters of this process-data object. The object with its
/// mapping lies `toMapping` behind it.
[[nodiscard]] int ParametersOf(const auto& row) {
  return (row.kind == Communication::nodeTransmits ? 0x1800 : 0x1400) + row.number - 1;
}
constexpr int toMapping = 0x200;

/// One process-data object of the node while it is being set up. The node may refuse to change it in use, so
/// it is off meanwhile; one that cannot be switched off is changed as it is. What the node refuses only gets
/// into the log here.
///
/// The bit noRemoteRequests stays as the node has it: a node that knows no remote requests refuses an
/// identifier that allows them.
class NodePdo {
 public:
  NodePdo(ACC_DEV& device, int index) : device_(device), index_(index) {}

  void SwitchOff() {
    if (present_ || !device_.HasCobIds()) return;
    std::array<std::uint8_t, sizeof(std::uint32_t)> value{};
    if (device_.ReadSDO(index_, identifierEntry, value, ACC_DEV::Failure::unreported) <= 0) return;
    identifier_ = former_ = present_ = std::bit_cast<std::uint32_t>(value);
    const std::uint32_t off = *present_ | switchedOff;
    if (off != *present_ && Write(index_, identifierEntry, 4, off)) present_ = off;
  }

  void SetParameters(const Communication& row) {
    const std::uint32_t own = former_.value_or(0) & noRemoteRequests;
    if (row.cobId == 0) {
      identifier_ = own | switchedOff | static_cast<std::uint32_t>(device_.node);
      return;
    }
    if (row.cobId > 0) identifier_ = own | static_cast<std::uint32_t>(row.cobId + device_.node);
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

  [[nodiscard]] bool Map(const Mapping& row) {
    const int mapping = index_ + toMapping;
    bool ok = Write(mapping, 0, 1, 0);
    int count = 0;
    std::uint32_t bits = 0;
    for (const std::uint32_t entry : row.entries) {
      if (entry == 0) break;
      ok &= Write(mapping, ++count, 4, entry);
      bits += entry & 0xFF;
    }
    ok &= Write(mapping, 0, 1, count);
    if (row.kind == Communication::nodeReceives) receivedBytes_ = static_cast<int>(bits + 7) / 8;
    return ok;
  }

  /// Writes the final identifier, which switches the object on unless it is to stay off. When the node
  /// refuses that, it gets its former identifier back; false unless that one serves the driver as well.
  [[nodiscard]] bool SwitchOn() {
    if (!identifier_ || identifier_ == present_ || Write(index_, identifierEntry, 4, *identifier_))
      return true;
    const std::uint32_t wanted = *identifier_;
    if ((wanted & switchedOff) != 0) return true;
    if (!former_) return false;
    identifier_ = former_;
    const bool isBack = former_ == present_ || Write(index_, identifierEntry, 4, *former_);
    return isBack && ((*former_ ^ wanted) & (switchedOff | identifierBits)) == 0;
  }

  /// Has us send as many bytes as the node takes.
  void FitOutput() const {
    if (receivedBytes_ == 0 || !identifier_ || (*identifier_ & switchedOff) != 0) return;
    for (ACC_TXPDO& pdo : device_.txPdos) {
      const auto identifier = static_cast<std::uint32_t>(pdo.cobId + device_.node);
      if (pdo.cobId != 0 && identifier == (*identifier_ & identifierBits)) pdo.size = receivedBytes_;
    }
  }

  [[nodiscard]] int Index() const { return index_; }

 private:
  bool Write(int index, int subIndex, int length, std::uint64_t value) {
    const bool hadError = TheBus.PendingError().code != 0;
    const bool written = device_.WriteSdoValue(index, subIndex, length, value);
    if (!written && !hadError) TheBus.DropError(accSdoWriteFailed, device_.node);
    return written;
  }

  ACC_DEV& device_;
  const int index_;
  std::optional<std::uint32_t> former_;      ///< the identifier that the node had at first; none: unknown
  std::optional<std::uint32_t> present_;     ///< the identifier that it has now
  std::optional<std::uint32_t> identifier_;  ///< the identifier that it is to have in the end
  int receivedBytes_ = 0;                    ///< 0: the driver has mapped nothing that the node receives
};

}  // namespace

bool ACC_DEV::ConfigurePDOs(std::span<const PdoCommunication> communication,
                            std::span<const PdoMapping> mapping) {
  if (!online) return true;
  std::vector<NodePdo> pdos;
  const auto pdo = [&](const auto& row) -> NodePdo& {
    const auto known = std::ranges::find(pdos, ParametersOf(row), &NodePdo::Index);
    return known != pdos.end() ? *known : pdos.emplace_back(*this, ParametersOf(row));
  };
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
