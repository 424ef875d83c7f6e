#include "simulation/bus/firmware_transfer.h"

#include "simulation/bus/connection.h"
#include "simulation/bus/wire.h"

namespace sim {

namespace {

/// The loader sends each data block back. When it sends the last data block back, this mark takes the place
/// of the number of lines.
constexpr std::uint8_t last_block_mark = 0xfe;

[[nodiscard]] bool is_known(Firmware::Kind kind) {
  return kind == Firmware::Kind::cpu || kind == Firmware::Kind::can || kind == Firmware::Kind::node;
}

/// Returns the number that the closing block must begin with.
[[nodiscard]] std::uint32_t closing_word(Firmware::Kind kind) {
  return kind == Firmware::Kind::cpu ? 37 : 43;
}

}  // namespace

bool FirmwareTransfer::open() {
  Block opening;
  if (!receive_all(connection_, opening)) return false;
  firmware_.kind = static_cast<Firmware::Kind>(get<std::uint32_t>(opening, 0));
  line_count_ = get<std::uint32_t>(opening, 4);
  firmware_.line = opening[8];
  firmware_.node = opening[9];
  return is_known(firmware_.kind);
}

void FirmwareTransfer::answer(bool accepted) {
  Block block{};
  block[0] = accepted ? 1 : 0;
  send_all(connection_, block);
}

bool FirmwareTransfer::receive() {
  // Each data block is a byte with its number of lines, and then the lines.
  std::uint32_t checksum = 0;
  for (std::uint32_t received = 0; received < line_count_;) {
    std::uint8_t count = 0;
    std::string lines;
    if (!receive_all(connection_, {&count, 1}) || !receive_lines(count, lines)) return false;

    // The checksum adds up all bytes, those of the lines as signed numbers.
    checksum += count;
    for (const char byte : lines) checksum += static_cast<std::uint32_t>(static_cast<signed char>(byte));
    firmware_.records += lines;
    received += count;

    // The loader sends the block back, so that the peer notices an error on the way. In the last block a mark
    // takes the place of the number of lines.
    Bytes echo{received < line_count_ ? count : last_block_mark};
    echo.insert(echo.end(), lines.begin(), lines.end());
    // A block without lines is an error, because it brings the transfer no further.
    if (count == 0 || !send_all(connection_, echo)) return false;
  }

  Block closing;
  return receive_all(connection_, closing) &&
         get<std::uint32_t>(closing, 0) == closing_word(firmware_.kind) &&
         get<std::uint32_t>(closing, 4) == checksum;
}

bool FirmwareTransfer::receive_lines(int count, std::string& lines) {
  while (count > 0) {
    std::uint8_t byte = 0;
    if (!receive_all(connection_, {&byte, 1})) return false;
    lines += static_cast<char>(byte);
    if (byte == '\n') --count;
  }
  return true;
}

}  // namespace sim
