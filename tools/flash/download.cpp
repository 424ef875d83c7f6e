#include "tools/flash/download.h"

#include <algorithm>
#include <string>
#include <utility>

#include "platform/files/files.h"
#include "platform/text.h"

namespace boot = tw::boot;
using enum FlashResult;

namespace {

constexpr int resetRetries = 5;
constexpr std::size_t blockSize = 80;
constexpr std::size_t frameSize = sizeof(plat::CanFrame::data);
/// Ends the stream, in the place of a record's count.
constexpr std::uint8_t endByte = 0x04;

/// A count that looks like the end must never be sent, even where its record has data.
[[nodiscard]] bool IsSkipped(const SRecord& record) {
  return record.type == '0' || record.type == '3' || record.type == '8' || record.count == endByte;
}

}  // namespace

FlashDownload::FlashDownload(FlashOptions options, FlashLink::Opener open, std::ostream& progress,
                             std::ostream& log, FlashLimits limits)
    : options_(std::move(options)),
      limits_(limits),
      progress_(progress),
      log_(log),
      link_(std::move(open), options_.node, limits.send, log) {}

FlashResult FlashDownload::Run() {
  FlashResult result = link_.TarnFlash_OpenBoard();
  if (result == done && options_.reset) result = ResetWithRetries();
  if (result == done) result = TarnFlash_OpenPipe();
  if (result == done) result = TarnFlash_Upload();
  return result;
}

FlashResult FlashDownload::ResetWithRetries() {
  FlashResult result = Reset();
  for (int retry = 0; result != done && retry < resetRetries; ++retry) {
    if (const FlashResult opened = link_.Reopen(); opened != done) return opened;
    result = Reset();
  }
  return result;
}

FlashResult FlashDownload::Reset() {
  link_.TarnFlash_SetRxFilter(boot::fromFirmware);
  if (!link_.Transmit(boot::toFirmware, boot::request)) return resetNotSent;
  plat::CanFrame answer;
  if (link_.TarnFlash_Receive(answer, boot::Deadline(limits_.confirmation)) != done) return resetNotAnswered;
  return boot::ConfirmsRequest(answer) ? done : resetRefused;
}

FlashResult FlashDownload::TarnFlash_OpenPipe() {
  link_.TarnFlash_SetRxFilter(boot::fromLoader);
  const boot::Deadline deadline(limits_.greeting);
  for (plat::CanFrame frame; !boot::BeginsWith(frame, {boot::greeting});) {
    if (const FlashResult result = link_.TarnFlash_Receive(frame, deadline); result != done) return result;
  }
  for (const std::uint8_t byte : {boot::greeting, boot::mode}) {
    if (!link_.Transmit(boot::toLoader, {&byte, 1})) return sendError;
  }
  return Expect(boot::mode, limits_.answer) && Expect(boot::ready, limits_.ready) ? done : boardNotFound;
}

FlashResult FlashDownload::TarnFlash_Upload() {
  const auto content = plat::read_file(options_.file);
  if (!content) return cannotOpenFile;

  std::size_t consumed = 0;
  bool sentData = false;
  bool ended = false;
  for (const std::string& line : plat::text_lines(*content)) {
    const auto record = SRecord::Parse(line);
    if (!record) return fileCorrupted;
    if (!IsSkipped(*record)) {
      if (const FlashResult result = SendRecord(*record); result != done) return result;
      sentData |= record->type == '1' || record->type == '2';
      consumed += record->LineLength();
      ShowDots(consumed * 100 / content->size());
    }
    ended = record->IsLast();
    if (ended) break;
  }
  // The end byte would tell the board that it has its firmware.
  if (!ended || !sentData) return fileCorrupted;

  if (const FlashResult result = TarnFlash_Send({&endByte, 1}); result != done) return result;
  if (!Expect(blockSum_, limits_.answer)) return checksumError;
  ShowDots(dots_ + 1);
  log_ << '\n';
  return done;
}

FlashResult FlashDownload::SendRecord(const SRecord& record) {
  FlashResult result = TarnFlash_Send({&record.count, 1});
  for (std::span rest = record.bytes; result == done && !rest.empty();) {
    const std::size_t size = std::min(rest.size(), frameSize);
    result = TarnFlash_Send(rest.first(size));
    rest = rest.subspan(size);
  }
  return result;
}

FlashResult FlashDownload::TarnFlash_Send(std::span<const std::uint8_t> bytes) {
  while (!bytes.empty()) {
    // No frame crosses the end of a block.
    const auto piece = bytes.first(std::min(bytes.size(), blockSize - blockCount_));
    bytes = bytes.subspan(piece.size());
    if (!link_.Transmit(boot::toLoader, piece)) return sendError;
    for (const std::uint8_t byte : piece) blockSum_ += byte;
    blockCount_ += piece.size();
    if (blockCount_ < blockSize) continue;
    if (!Expect(blockSum_, limits_.answer)) return checksumError;
    blockCount_ = 0;
    blockSum_ = 0;
  }
  return done;
}

bool FlashDownload::Expect(std::uint8_t byte, int ms) {
  plat::CanFrame frame;
  return link_.TarnFlash_Receive(frame, boot::Deadline(ms)) == done && boot::BeginsWith(frame, {byte});
}

void FlashDownload::ShowDots(std::size_t total) {
  if (total <= dots_) return;
  progress_ << std::string(total - dots_, '.') << std::flush;
  dots_ = total;
}
