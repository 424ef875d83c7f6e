#include "tools/flash/link.h"

#include <utility>

using plat::CanResult;

namespace {

// The search for the CAN interface makes up to ten attempts for each of these types. But a type is only a
// number in the log: every attempt opens the same interface.
constexpr int boardTypes[] = {98, 7, 10, 100, 0};
constexpr int boardsPerType = 10;

constexpr int bitsPerSecond = 125'000;
constexpr std::size_t queueSize = 50;       ///< frames
constexpr std::uint32_t highestId = 0x7FF;  ///< an ordinary CAN frame has 11 bits for its identifier

/// What the log shows as the number of an error or as a handle. The port of this computer has neither, but
/// the log's texts have a place for them.
constexpr int failureCode = -1;

/// Returns true for a fault that does not pass by itself. A frame that was disturbed or not acknowledged is
/// no such fault, because the CAN controllers repeat it until it gets through.
[[nodiscard]] bool IsLastingFault(CanResult result) {
  return result == CanResult::bus_off || result == CanResult::error;
}

}  // namespace

FlashLink::FlashLink(Opener open, std::int32_t node, int sendMs, std::ostream& log)
    : open_(std::move(open)), node_(static_cast<std::uint32_t>(node)), sendMs_(sendMs), log_(log) {}

FlashResult FlashLink::TarnFlash_OpenBoard() {
  // Every attempt opens the same interface, which the setting `can` names. So the two loops only repeat the
  // attempt up to 50 times. The type and the index appear in the log, and choose nothing.
  for (const int type : boardTypes) {
    for (boardIndex_ = 0; boardIndex_ < boardsPerType; ++boardIndex_) {
      log_ << "Trying board type " << type << " index " << boardIndex_ << '\n';
      port_ = open_();
      if (port_) return Start();
    }
  }
  return FlashResult::boardNotFound;
}

FlashResult FlashLink::Reopen() {
  port_.reset();
  port_ = open_();
  if (port_) return Start();
  log_ << "VCI2_PrepareBoard failed (index=" << boardIndex_ << " handle=" << failureCode << ")\n";
  return FlashResult::reopenFailed;
}

FlashResult FlashLink::Start() {
  if (!port_->set_bit_rate(bitsPerSecond)) return Fail("VCI_InitCan", FlashResult::initFailed);
  port_->size_queues(queueSize, queueSize);
  if (!port_->start()) return Fail("VCI_StartCan", FlashResult::startFailed);
  // Frames that are already there answer nothing that this tool has asked.
  plat::CanFrame frame;
  for (CanResult result = port_->read(frame); result != CanResult::empty; result = port_->read(frame)) {
    if (IsLastingFault(result)) return Fail("VCI_ReadQueObj", FlashResult::emptyingFailed);
  }
  return FlashResult::done;
}

void FlashLink::TarnFlash_SetRxFilter(std::uint32_t id) {
  expectedId_ = id + node_;
  port_->stop();  // only a stopped port takes another identifier
  port_->accept_only(expectedId_);
  static_cast<void>(port_->start());
}

bool FlashLink::Transmit(std::uint32_t id, std::span<const std::uint8_t> bytes) {
  // An interface would cut a larger identifier to 11 bits, and the frame would go to another board.
  if (id + node_ > highestId) return false;
  return port_->write_within(tw::boot::Frame(id + node_, bytes), sendMs_) == CanResult::done;
}

FlashResult FlashLink::TarnFlash_Receive(plat::CanFrame& frame, const tw::boot::Deadline& deadline) {
  while (const int ms = deadline.MsLeft()) {
    const CanResult result = port_->read_within(frame, ms);
    if (IsLastingFault(result)) return Fail("VCI_ReadQueObj", FlashResult::receiveError);
    if (result == CanResult::overrun) return RefuseFrame("Queue Overrun");
    if (result != CanResult::done) continue;  // nothing has come, or the frame will be repeated
    if (frame.id != expectedId_ || frame.extended) return RefuseFrame("Unexpected ID");
    return frame.remote ? RefuseFrame("Unexpected RTR") : FlashResult::done;
  }
  log_ << "CAN_Recv timeout\n";
  return FlashResult::receiveTimeout;
}

FlashResult FlashLink::Fail(const char* call, FlashResult result) {
  log_ << call << " error code " << failureCode << '\n';
  return result;
}

FlashResult FlashLink::RefuseFrame(const char* reason) {
  log_ << "VCI_ReadQueObj " << reason << '\n';
  return FlashResult::receiveError;
}
