#include "frameworklib/automation/gateway/gateway_firmware.h"

#include <fmt/format.h>

#include <algorithm>
#include <string_view>

#include "frameworklib/automation/automation.h"
#include "frameworklib/automation/bus/firmware_file.h"
#include "frameworklib/automation/gateway/gateway.h"
#include "frameworklib/core/log/logger.h"

namespace {

/// The most characters in a line of a package.
constexpr std::size_t longestLine = 250;
/// The most bytes in a block, including the byte that counts the lines.
constexpr std::size_t longestBlock = 1504;
/// The most lines in a block.
constexpr int mostLines = 10;

constexpr int bootloaderPort = 50'001;
constexpr int connectMs = 5'000;
constexpr int answerMs = 15'000;  ///< the longest wait for the bootloader's answer
/// The time that the updated board gets to restart.
constexpr int restartMs = 10'000;

/// The bootloader sends each block back. When it sends the last block back, this mark stands in place of the
/// number of lines.
constexpr char lastBlockMark = '\xFE';

/// What follows the code in the two blocks that open and close a transfer. `line`, `node` and `threeForNode`
/// are 0 unless the firmware is for a node. Only the bootloader knows what the 3 means.
struct Request {
  std::uint32_t number = 0;  ///< to open: the number of lines; to close: the checksum
  std::uint8_t line = 0, node = 0, threeForNode = 0, spare = 0;
};

/// Returns how many lines to put into each block, so that the last block gets fewer lines than the others.
/// The bootloader may need such a block to find the end of the firmware. Returns 0 when no number of lines
/// does this.
[[nodiscard]] int LinesPerBlock(int lineCount) {
  for (int size = mostLines; size > 1; --size) {
    if (lineCount % size != 0) return size;
  }
  return 0;
}

/// Returns true when the line is one of the S-records that may end a package.
[[nodiscard]] bool IsEndRecord(std::string_view line) {
  return line.starts_with("S7") || line.starts_with("S8");
}

/// Fills `data` with what the bootloader answers. Returns false after an error or time-out, which is logged.
[[nodiscard]] bool ReceiveAnswer(plat::TcpSocket& socket, std::span<std::byte> data, int logChannel) {
  while (!data.empty()) {
    const plat::TransferResult result = socket.receive(data);
    if (result.kind != plat::Transfer::data) {
      IOB_LogTransfer(logChannel, IOB_STEP::read, result);
      return false;
    }
    data = data.subspan(result.size);
  }
  return true;
}

}  // namespace

std::optional<IOB204_FIRMWARE> IOB204_FIRMWARE::Load(const std::string& path, int logChannel) {
  const auto refuse = [&](const char* reason) { return ACC_RefuseFirmware(path, reason, logChannel); };
  const auto read = ACC_ReadFirmware(path, longestLine, logChannel);
  if (!read) return std::nullopt;
  const std::vector<std::string>& lines = *read;

  // Lines that are no records may follow the last record. They are sent with the rest.
  std::string_view lastRecord;
  for (const std::string& line : lines) {
    if (line.starts_with('S')) lastRecord = line;
  }
  if (!IsEndRecord(lastRecord)) return refuse("the end is missing");

  IOB204_FIRMWARE firmware;
  firmware.lineCount_ = static_cast<int>(lines.size());
  const int linesPerBlock = LinesPerBlock(firmware.lineCount_);
  // The last block is to be shorter than the others, because the bootloader may need such a block to find the
  // end of the firmware. When no number of lines per block makes it so, `linesPerBlock` is 0, and the package
  // has a multiple of 10 lines. The first block then gets 9 lines and each later one 10, which leaves 1 line
  // for the last. `room` is the number of lines that fit into the next block.
  int room = linesPerBlock != 0 ? linesPerBlock : mostLines - 1;
  for (auto line = lines.begin(); line != lines.end();
       room = linesPerBlock != 0 ? linesPerBlock : mostLines) {
    const auto count = std::min<std::ptrdiff_t>(room, lines.end() - line);
    std::string block(1, static_cast<char>(count));
    for (const auto end = line + count; line != end; ++line) block += *line + "\r\n";
    if (block.size() > longestBlock) return refuse("its lines are too long for a block");
    // The checksum takes each byte as a signed number.
    for (const char byte : block)
      firmware.checksum_ += static_cast<std::uint32_t>(static_cast<signed char>(byte));
    firmware.blocks_.push_back(std::move(block));
  }
  return firmware;
}

bool IOB204_GATEWAY::PrepareFirmwareUpdate() {
  constexpr int boardRestartMs = 15'000;
  IOB_REPLY reply;
  Command(IOB_BLOCK(IOB_RESET_BOARD, iobResetBoard), reply);
  // The gateway may restart before it replies, so a missing reply is no failure. `reply.result` then stays 0.
  // Only a refusal is a failure.
  if (reply.result != 0) return false;
  Disconnect(Parting::withoutStop);
  return !TheBus.stopRequest.wait(boardRestartMs);
}

ACC_DEV::Update IOB204_GATEWAY::UpdateFirmware(std::string_view label, const IOB204_FIRMWARE& firmware,
                                               Target target, int line, int node) {
  constexpr int attempts = 2;
  const auto bootloader = IOB_Endpoint(number_, bootloaderPort);
  if (!bootloader) return ACC_DEV::Update::failed;
  TWFauto_SetProgressText(fmt::format("Updating {}...", label));
  Transfer transfer = Transfer::again;
  int attempt = 0;
  for (; attempt < attempts && transfer == Transfer::again; ++attempt) {
    TWFlogger::Printf(logChannel_, "IOB UpdateFirmware: socket");
    plat::TcpSocket socket;
    TWFlogger::Printf(logChannel_, "IOB UpdateFirmware: connect");
    if (const int error = socket.connect(*bootloader, connectMs); error != 0) {
      // The second sub-code of this error is the error number of the connection.
      SetError(accGatewayConnectFailed, error);
      return ACC_DEV::Update::failed;
    }
    socket.set_receive_timeout(answerMs);
    socket.set_send_timeout(answerMs);
    // While this counter is not 0, the program's end waits, because the board would be left without firmware.
    TheBus.firmwareUpdates.fetch_add(1);
    transfer = SendFirmware(socket, label, firmware, target, line, node);
    TheBus.firmwareUpdates.fetch_add(-1);
    if (transfer == Transfer::again) {
      TWFlogger::Printf(logChannel_, "IOB UpdateFirmware: retry %d", attempt + 1);
    }
  }
  if (transfer != Transfer::done) {
    TWFauto_SetProgressText(fmt::format("{} update failed! Restarting...", label));
    TWFlogger::Printf(logChannel_, "IOB UpdateFirmware: failed!");
    // The board still has its old firmware only when the first attempt was refused. Before a refusal of the
    // second attempt, the first one may have sent a part of the firmware. `attempt` is now the number of
    // attempts that were made.
    const bool isUntouched = transfer == Transfer::refused && attempt == 1;
    return isUntouched ? ACC_DEV::Update::refused : ACC_DEV::Update::failed;
  }
  TWFauto_SetProgressText(fmt::format("{} updated. Restarting...", label));
  TheBus.stopRequest.wait(restartMs);
  return ACC_DEV::Update::done;
}

IOB204_GATEWAY::Transfer IOB204_GATEWAY::SendFirmware(plat::TcpSocket& socket, std::string_view label,
                                                      const IOB204_FIRMWARE& firmware, Target target,
                                                      int line, int node) {
  constexpr std::uint32_t cpuEnd = 37, otherEnd = 43;  // the codes of the block that closes a transfer
  constexpr std::uint8_t accepted = 1;
  const auto send = [&](std::span<const std::byte> data) {
    const plat::TransferResult result = socket.send(data);
    if (result.kind != plat::Transfer::data) IOB_LogTransfer(logChannel_, IOB_STEP::write, result);
    return result.kind == plat::Transfer::data;
  };
  const auto sendBlock = [&](std::uint32_t code, const Request& content) {
    const IOB_BLOCK block(code, content);
    return send(std::as_bytes(std::span(&block, 1)));
  };
  IOB_REPLY reply;
  const auto receiveReply = [&] {
    return ReceiveAnswer(socket, std::as_writable_bytes(std::span(&reply, 1)), logChannel_);
  };

  // The first block says whose firmware follows and how many lines it has.
  Request request;
  request.number = static_cast<std::uint32_t>(firmware.LineCount());
  if (target == Target::node) {
    request.line = static_cast<std::uint8_t>(line);
    request.node = static_cast<std::uint8_t>(node);
    request.threeForNode = 3;
  }
  TWFlogger::Printf(logChannel_, "IOB UpdateFirmware: write");
  if (!sendBlock(static_cast<std::uint32_t>(target), request)) return Transfer::again;
  TWFlogger::Printf(logChannel_, "IOB UpdateFirmware: read");
  if (!receiveReply()) return Transfer::again;
  if (reply.result != accepted) return Transfer::refused;

  TWFlogger::Printf(logChannel_, "IOB UpdateFirmware: sending data...");
  int sent = 0;
  for (const std::string& block : firmware.Blocks()) {
    if (!send(std::as_bytes(std::span(block)))) return Transfer::failed;
    // The bootloader sends each block back, so that an error on the way is noticed.
    std::string echo(block.size(), '\0');
    if (!ReceiveAnswer(socket, std::as_writable_bytes(std::span(echo)), logChannel_)) return Transfer::failed;
    // The first byte of a block is the number of its lines.
    sent += block.front();
    TWFauto_SetProgressText(fmt::format("Updating {}... {}%", label, sent * 100 / firmware.LineCount()));
    // The bootloader marks the last block when it sends that block back.
    std::string expected = block;
    if (sent == firmware.LineCount()) expected.front() = lastBlockMark;
    if (echo != expected) return Transfer::failed;
  }

  // The block that closes the transfer carries the checksum. The bootloader answers whether it accepts the
  // firmware.
  request.number = firmware.Checksum();
  const bool answered = sendBlock(target == Target::cpu ? cpuEnd : otherEnd, request) && receiveReply();
  return answered && reply.result == accepted ? Transfer::done : Transfer::again;
}
