#pragma once

#include <cryptopp/filters.h>

#include <memory>
#include <string>
#include <utility>

#include "corelib/io/buffer.h"
#include "corelib/io/istream.h"

/// These classes connect the library's buffers and streams with Crypto++, which sends bytes through a
/// pipeline: a source gives them, filters change them and a sink takes them. Each part of a pipeline owns the
/// next part, which is called its attachment. With `pumpAll` a source sends all its bytes through the
/// pipeline already in its constructor. Failures are thrown as CryptoPP::Exception.
namespace CryptoPP {

/// A sink that writes into a buffer, from the buffer's cursor on. The buffer must outlive the sink.
class BufferSink : public Bufferless<Sink> {
 public:
  explicit BufferSink(tw::io::Buffer& target) : target_(target) {}
  size_t Put2(const byte* bytes, size_t count, int messageEnd, bool blocking) override;

 private:
  tw::io::Buffer& target_;
};

/// A source that gives all bytes of a buffer, wherever the buffer's cursor stands. The buffer must outlive
/// the source.
class BufferSource : public StringSource {
 public:
  BufferSource(const tw::io::Buffer& buffer, bool pumpAll)
      : StringSource(buffer.data(), buffer.size(), pumpAll) {}
};
/// Another name of BufferSource.
using MemorySource = BufferSource;

/// Offers the bytes of a stream to Crypto++, from the stream's position to its end. Without a stream there
/// are no bytes.
class StreamStore : public Store, private FilterPutSpaceHelper {
 public:
  explicit StreamStore(std::shared_ptr<tw::io::IStream> stream = nullptr) : stream_(std::move(stream)) {}

  lword MaxRetrievable() const override { return waiting_ + rest(); }
  bool AnyRetrievable() const override { return MaxRetrievable() > 0; }
  /// Skips the next `count` bytes of the stream, or all up to its end when there are fewer, and returns how
  /// many were skipped. Bytes that TransferTo2() has read, but that its target has refused, are not skipped.
  /// The next TransferTo2() still offers them.
  lword Skip(lword count = LWORD_MAX) override;
  /// Moves up to `count` bytes from the stream to the target, and sets `count` to the number that the target
  /// took. A target that must not wait (`blocking` is false) can refuse bytes. Then the result is not 0, and
  /// the next call offers the same bytes again.
  size_t TransferTo2(BufferedTransformation& target, lword& count,
                     const std::string& channel = DEFAULT_CHANNEL, bool blocking = true) override;
  /// Copies the bytes from `begin` to `end`, counted from the stream's position, to the target, and adds the
  /// number of copied bytes to `begin`. The stream's position stays where it is. The result is not 0 when the
  /// target has refused bytes.
  size_t CopyRangeTo2(BufferedTransformation& target, lword& begin, lword end = LWORD_MAX,
                      const std::string& channel = DEFAULT_CHANNEL, bool blocking = true) const override;

 private:
  /// Takes the stream from the parameter "InputStreamPointer", which is a pointer to a std::shared_ptr of the
  /// stream. Without this parameter there is no stream. Crypto++ calls this function when somebody
  /// initialises the store anew, and StreamSource does so in its constructor.
  void StoreInitialize(const NameValuePairs& parameters) override;
  /// Returns how many bytes lie between the stream's position and its end.
  lword rest() const;

  std::shared_ptr<tw::io::IStream> stream_;
  /// The memory that holds the bytes that were read most recently. It belongs to the target or, if the target
  /// offers none, to FilterPutSpaceHelper.
  byte* space_ = nullptr;
  std::uint32_t waiting_ = 0;  ///< how many bytes in `space_` the target has not yet taken
};

/// A source that gives the bytes of a stream, from the stream's position to its end.
class StreamSource : public SourceTemplate<StreamStore> {
 public:
  StreamSource(std::shared_ptr<tw::io::IStream> stream, bool pumpAll,
               BufferedTransformation* attachment = nullptr);
};

/// A sink that writes to a stream.
class StreamLayerSink : public Sink {
 public:
  explicit StreamLayerSink(std::shared_ptr<tw::io::IStream> stream) : stream_(std::move(stream)) {}
  size_t Put2(const byte* bytes, size_t count, int messageEnd, bool blocking) override;
  bool IsolatedFlush(bool hardFlush, bool blocking) override;

 private:
  std::shared_ptr<tw::io::IStream> stream_;
};

/// A filter that takes the marker lines out of a PEM text, such as "-----BEGIN KEY-----". It drops everything
/// from a dash to the ninth dash after it, so a single dash in the text begins a marker too. When a text ends
/// inside a marker, the next text that is sent through the same filter begins inside that marker. The line
/// ends behind the markers stay.
class PEMStripper : public Bufferless<Filter> {
 public:
  explicit PEMStripper(BufferedTransformation* attachment = nullptr) { Detach(attachment); }
  /// Passes the bytes on to the attachment, but leaves out the markers of a PEM text, such as
  /// "-----BEGIN KEY-----". Returns 0, or another number when the attachment cannot take a byte without
  /// waiting. The caller then has to give the same bytes again.
  size_t Put2(const byte* bytes, size_t count, int messageEnd, bool blocking) override;

 private:
  int dashes_ = 0;  ///< how many dashes of the current marker have passed, or 0 outside of markers
};

}  // namespace CryptoPP
