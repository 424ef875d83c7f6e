#pragma once

#include <array>
#include <cstdint>
#include <string>

#include "platform/network/socket.h"

namespace sim {

struct Firmware {
  enum class Kind : std::uint32_t { cpu = 14, can = 42, node = 48 };

  Kind kind = Kind::cpu;
  int line = 0;         ///< of the node
  int node = 0;         ///< only for Kind::node
  std::string records;  ///< S-records, each ending in CR LF
};

/// The boot loader's side of one firmware transfer: open(), answer(), receive(), answer().
class FirmwareTransfer {
 public:
  explicit FirmwareTransfer(plat::TcpSocket& connection) : connection_(connection) {}

  /// Takes the opening block. False when the peer went away without one, or asks for something unknown.
  [[nodiscard]] bool open();
  /// Takes the records and the closing block. False when the transfer broke off or the checksum is wrong.
  [[nodiscard]] bool receive();
  /// Accepts or refuses the block that came last.
  void answer(bool accepted);

  [[nodiscard]] const Firmware& firmware() const { return firmware_; }

 private:
  using Block = std::array<std::uint8_t, 64>;

  [[nodiscard]] bool receive_lines(int count, std::string& lines);

  plat::TcpSocket& connection_;
  Firmware firmware_;
  std::uint32_t line_count_ = 0;
};

}  // namespace sim
