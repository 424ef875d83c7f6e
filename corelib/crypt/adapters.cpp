#include "corelib/crypt/adapters.h"

#include <cryptopp/algparam.h>
#include <cryptopp/argnames.h>

#include <algorithm>

namespace CryptoPP {

using tw::io::IStream;

namespace {

constexpr const char* seek_error = "StreamStore: seek error";
constexpr const char* layer_error = "layer write error";

/// Writes the bytes to `target`, a buffer or stream. Returns true when the target took all of them. Fails for
/// more than `max_size` bytes, because write() takes their number in 32 bits.
bool write_all(auto& target, const byte* bytes, size_t count) {
  return count <= tw::io::Buffer::max_size && target.write(bytes, static_cast<std::uint32_t>(count)) == count;
}

/// Remembers the position of a stream, and puts the stream back there at the end of the guard's life.
class PositionGuard {
 public:
  explicit PositionGuard(IStream& stream) : stream_(stream) {}
  ~PositionGuard() { stream_.seek(position_, IStream::from_begin); }
  PositionGuard(const PositionGuard&) = delete;
  PositionGuard& operator=(const PositionGuard&) = delete;

 private:
  IStream& stream_;
  const std::int64_t position_ = stream_.tell();
};

}  // namespace

size_t BufferSink::Put2(const byte* bytes, size_t count, int /*messageEnd*/, bool /*blocking*/) {
  if (!write_all(target_, bytes, count)) throw Exception(Exception::IO_ERROR, "BufferSink: write error");
  return 0;
}

void StreamStore::StoreInitialize(const NameValuePairs& parameters) {
  std::shared_ptr<IStream>* given = nullptr;
  parameters.GetValue(Name::InputStreamPointer(), given);
  stream_ = given ? *given : nullptr;
  waiting_ = 0;
}

lword StreamStore::rest() const {
  return stream_ ? static_cast<lword>(std::max<std::int64_t>(stream_->remaining(), 0)) : 0;
}

lword StreamStore::Skip(lword count) {
  if (!stream_) return 0;
  count = std::min(count, rest());
  if (!stream_->seek(static_cast<std::int64_t>(count), IStream::from_current))
    throw InvalidArgument(seek_error);
  return count;
}

size_t StreamStore::TransferTo2(BufferedTransformation& target, lword& count, const std::string& channel,
                                bool blocking) {
  const lword wanted = std::exchange(count, 0);
  while (stream_ && count < wanted) {
    // When the target has refused bytes in an earlier call, `waiting_` is their number, and `space_` still
    // holds them. They are offered again before more is read.
    if (waiting_ == 0) {
      // The size of a piece has a limit, because a caller that wants everything asks for the largest number.
      // A target such as a queue would then try to provide that much space.
      const size_t asked = std::min<lword>(wanted - count, 64 * 1024);
      // This call finds space for up to `asked` bytes: that of the target or, if the target offers none, a
      // space of our own with `room` bytes. Afterwards `room` is the size of the space that was found.
      size_t room = 1024;
      space_ = HelpCreatePutSpace(target, channel, /*minSize=*/1, asked, room);
      waiting_ = stream_->read(space_, static_cast<std::uint32_t>(std::min(room, asked)));
    }
    if (waiting_ == 0) {
      // Nothing was read. At the end of the stream that is right, and anywhere else it is a failure.
      if (rest() > 0) throw Exception(Exception::IO_ERROR, "StreamStore: read error");
      break;
    }
    // While the target takes the bytes, `waiting_` is 0. If the target throws, the bytes must not be offered
    // again, because the space that holds them can be gone.
    const std::uint32_t offered = std::exchange(waiting_, 0);
    if (const size_t blocked = target.ChannelPutModifiable2(channel, space_, offered, 0, blocking)) {
      waiting_ = offered;
      return blocked;
    }
    count += offered;
  }
  return 0;
}

size_t StreamStore::CopyRangeTo2(BufferedTransformation& target, lword& begin, lword end,
                                 const std::string& channel, bool blocking) const {
  // Without a stream rest() is 0, and the call ends here.
  if (begin >= std::min(end, rest())) return 0;
  const PositionGuard guard(*stream_);
  if (!stream_->seek(static_cast<std::int64_t>(begin), IStream::from_current)) {
    throw Exception(Exception::IO_ERROR, seek_error);
  }
  lword count = end - begin;
  // TransferTo2() would change this object, so a second store does the work. It reads from the same stream.
  const size_t blocked = StreamStore(stream_).TransferTo2(target, count, channel, blocking);
  // `count` is now the number of bytes that were copied.
  begin += count;
  return blocked;
}

StreamSource::StreamSource(std::shared_ptr<IStream> stream, bool pumpAll, BufferedTransformation* attachment)
    : SourceTemplate(attachment) {
  SourceInitialize(pumpAll, MakeParameters(Name::InputStreamPointer(), &stream));
}

size_t StreamLayerSink::Put2(const byte* bytes, size_t count, int /*messageEnd*/, bool /*blocking*/) {
  if (count == 0) return 0;
  if (!stream_ || !write_all(*stream_, bytes, count)) throw Exception(Exception::IO_ERROR, layer_error);
  return 0;
}

bool StreamLayerSink::IsolatedFlush(bool /*hardFlush*/, bool /*blocking*/) {
  if (!stream_ || !stream_->flush()) throw Exception(Exception::IO_ERROR, layer_error);
  return false;
}

size_t PEMStripper::Put2(const byte* bytes, size_t count, int messageEnd, bool blocking) {
  constexpr int dashes_of_marker = 10;  // five dashes on each side of the marker's text
  // Output() sets `m_continueAt` to this number when the attachment would block. The caller then calls this
  // function again with the same bytes, and the loop goes on at the byte that was not taken.
  constexpr int blocked_mark = 1;
  if (m_continueAt != blocked_mark) m_inputPosition = 0;
  // `dashes_` is 0 only outside of a marker. So a marker's text is dropped together with its dashes.
  for (; m_inputPosition < count; ++m_inputPosition) {
    const byte* const next = bytes + m_inputPosition;
    if (*next == '-') {
      dashes_ = (dashes_ + 1) % dashes_of_marker;
    } else if (dashes_ == 0 && Output(blocked_mark, next, 1, 0, blocking) != 0) {
      return count - m_inputPosition;
    }
  }
  return messageEnd != 0 ? Output(blocked_mark, nullptr, 0, messageEnd, blocking) : 0;
}

}  // namespace CryptoPP
