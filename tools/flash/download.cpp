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
constexpr std::size_t blockSize = 80;                            ///< bytes, after which the board answers
constexpr std::size_t frameSize = sizeof(plat::CanFrame::data);  ///< the most bytes that a frame can carry
/// The byte that ends the stream. It stands where otherwise the count of the next record would stand.
constexpr std::uint8_t endByte = 0x04;

/// Returns true for a record that the board does not get: a header (type 0), data with an address of 4 bytes
/// (type 3), or an end record of type 8. The count of such an end record equals endByte, so the board would
/// take this count for the end of the stream. Any other record with this count is left out for the same
/// reason. If the record holds a byte of data, the board lacks this byte, and nobody is told.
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
  // Each further attempt begins with the interface newly opened.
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
  // The first frames may be something else than the greeting.
  const boot::Deadline deadline(limits_.greeting);
  for (plat::CanFrame frame; !boot::BeginsWith(frame, {boot::greeting});) {
    if (const FlashResult result = link_.TarnFlash_Receive(frame, deadline); result != done) return result;
  }
  // The tool sends the greeting back, and then the byte `boot::mode`. The boot loader repeats this second
  // byte, and then tells when it is ready.
  for (const std::uint8_t byte : {boot::greeting, boot::mode}) {
    if (!link_.Transmit(boot::toLoader, {&byte, 1})) return sendError;
  }
  // A board counts as not found unless it gives both of these answers, even though its boot loader has
  // greeted.
  return Expect(boot::mode, limits_.answer) && Expect(boot::ready, limits_.ready) ? done : boardNotFound;
}

FlashResult FlashDownload::TarnFlash_Upload() {
  const auto content = plat::read_file(options_.file);
  if (!content) return cannotOpenFile;

  // The characters in the lines whose records were sent, with their line ends. Skipped records don't count,
  // so the tool may write fewer than 100 dots even for a whole file.
  std::size_t consumed = 0;
  bool sentData = false;
  bool ended = false;
  for (const std::string& line : plat::text_lines(*content)) {
    const auto record = SRecord::Parse(line);
    if (!record) return fileCorrupted;
    if (!IsSkipped(*record)) {
      if (const FlashResult result = SendRecord(*record); result != done) return result;
      sentData |= record->type == '1' || record->type == '2';  // only these types bring the board data
      consumed += record->LineLength();
      ShowDots(consumed * 100 / content->size());
    }
    ended = record->IsLast();
    if (ended) break;
  }
  // A file without data or without its last record is not whole. It must not get as far as the end byte,
  // which would tell the board that it has all of its firmware.
  if (!ended || !sentData) return fileCorrupted;

  if (const FlashResult result = TarnFlash_Send({&endByte, 1}); result != done) return result;
  // The boot loader answers the end byte with the sum of the bytes since its last answer. When the end byte
  // has completed a block, TarnFlash_Send() has already taken the answer for this block, so the sum is 0.
  if (!Expect(blockSum_, limits_.answer)) return checksumError;
  ShowDots(dots_ + 1);  // the dot that tells of the success
  log_ << '\n';         // otherwise the next message would follow the dots in the same line of a terminal
  return done;
}

FlashResult FlashDownload::SendRecord(const SRecord& record) {
  // The count has a frame of its own. It also counts the checksum, although the checksum is not sent. The
  // address and the data follow in frames of up to 8 bytes.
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
    // A frame never reaches into the next block, because the board first has to answer with this block's sum.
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
