#include "frameworklib/http/reader.h"

#include <algorithm>

#include "platform/clock.h"

namespace {

/// The most bytes that the lines of one message may have together. The limit is high, because browsers also
/// send the cookies that other programs on this host have set.
constexpr std::size_t mostLineBytes = 65'536;

}  // namespace

void TWFhttpReader::BeginMessage() {
  copy_.clear();
  // clear() alone would keep the memory of a large message.
  copy_.shrink_to_fit();
  lineBytes_ = 0;
}

void TWFhttpReader::AwaitMessage() {
  BeginMessage();
  mayIdle_ = true;
}

void TWFhttpReader::Restart() {
  BeginMessage();
  begin_ = end_ = 0;
}

std::optional<std::int64_t> TWFhttpReader::IdleSince() const {
  const std::int64_t since = idleSince_;
  return since == notIdle ? std::nullopt : std::optional(since);
}

bool TWFhttpReader::Fill() {
  // After AwaitMessage, `mayIdle_` is true until the message begins. While this thread waits for that, the
  // server's listener reads `idleSince_`: with too many connections it ends an idle one first.
  if (mayIdle_) idleSince_ = plat::ticks();
  // A time-out of 0 means that the read waits without limit.
  socket_.SetReceiveTimeout(mayIdle_ ? 0 : stallTimeoutMs_);
  const int received = socket_.Read(std::as_writable_bytes(std::span(buffer_)), /*exact=*/false);
  idleSince_ = notIdle;
  // Read returns 0 after a time-out, and -1 when the connection has failed or ended.
  hasStalled_ = received == 0;
  begin_ = 0;
  end_ = static_cast<std::size_t>(std::max(received, 0));
  return end_ > 0;
}

std::string_view TWFhttpReader::Take(std::size_t size) {
  const std::string_view taken(buffer_ + begin_, size);
  begin_ += size;
  // The message has begun, so from now on the peer may pause only for `stallTimeoutMs_`.
  mayIdle_ = false;
  if (keepsCopy_) copy_ += taken;
  return taken;
}

bool TWFhttpReader::ReadLine(std::string& line) {
  line.clear();
  for (;;) {
    if (begin_ == end_ && !Fill()) return false;
    const std::string_view arrived(buffer_ + begin_, end_ - begin_);
    const std::size_t lineFeed = arrived.find('\n');
    const bool isWhole = lineFeed != std::string_view::npos;
    line += Take(isWhole ? lineFeed + 1 : arrived.size());
    lineBytes_ += isWhole ? lineFeed + 1 : arrived.size();
    if (lineBytes_ > mostLineBytes) return false;
    if (!isWhole) continue;
    // Takes off the line break. If a CR stands in the middle of the line, the rest of the line goes with it.
    line.resize(line.find_first_of("\r\n"));
    return true;
  }
}

std::string_view TWFhttpReader::ReadSome(std::uint64_t most) {
  if (begin_ == end_ && !Fill()) return {};
  return Take(static_cast<std::size_t>(std::min<std::uint64_t>(end_ - begin_, most)));
}

bool TWFhttpReader::ReadBody(std::string& target, std::size_t size) {
  target.clear();
  target.reserve(size);
  if (keepsCopy_) copy_.reserve(copy_.size() + size);
  while (target.size() < size) {
    const std::string_view piece = ReadSome(size - target.size());
    if (piece.empty()) return false;
    target += piece;
  }
  return true;
}
