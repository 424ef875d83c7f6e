#pragma once

#include <array>
#include <cstdint>
#include <string>

#include "platform/network/socket.h"

namespace sim {

/// Firmware that the boot loader of a gateway receives.
struct Firmware {
  /// The part that the firmware is for: the gateway's processor, the gateway's CAN controller, or a node
  /// behind the gateway. The values are those in the block that opens a transfer.
  enum class Kind : std::uint32_t { cpu = 14, can = 42, node = 48 };

  Kind kind = Kind::cpu;
  int line = 0;         ///< the node's CAN line; only for Kind::node
  int node = 0;         ///< the node's id; only for Kind::node
  std::string records;  ///< S-records, each ending in CR LF
};

/// The boot loader's side of one firmware transfer over a TCP connection. Its steps are open(), answer(),
/// receive() and answer(), in this order.
class FirmwareTransfer {
 public:
  explicit FirmwareTransfer(plat::TcpSocket& connection) : connection_(connection) {}

  /// Waits for the block that opens the transfer and says what will come. Returns false when the connection
  /// ends before that, or when the kind of firmware is unknown.
  [[nodiscard]] bool open();
  /// Receives the lines of the firmware and the block that closes the transfer. Returns false when the
  /// connection ends before that, or when a block is invalid, for instance because of a wrong checksum.
  [[nodiscard]] bool receive();
  /// Tells the peer whether the opening or closing block, whichever came last, is accepted.
  void answer(bool accepted);

  [[nodiscard]] const Firmware& firmware() const { return firmware_; }

 private:
  using Block = std::array<std::uint8_t, 64>;

  /// Appends the next `count` lines to `lines`. Returns false when the connection ends before that.
  [[nodiscard]] bool receive_lines(int count, std::string& lines);

  plat::TcpSocket& connection_;
  Firmware firmware_;
  std::uint32_t line_count_ = 0;  ///< lines that the opening block has announced
};

}  // namespace sim
