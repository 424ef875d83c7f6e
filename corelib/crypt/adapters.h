#pragma once

#include <cryptopp/filters.h>

#include <memory>
#include <string>
#include <utility>

#include "corelib/io/buffer.h"
#include "corelib/io/istream.h"

/// The library's buffers and streams as the ends of a Crypto++ pipeline. Failures are thrown as
/// CryptoPP::Exception; an attachment belongs to what it is attached to.
namespace CryptoPP {

/// Writes at the cursor of a buffer that outlives it.
class BufferSink : public Bufferless<Sink> {
 public:
  explicit BufferSink(tw::io::Buffer& target) : target_(target) {}
  size_t Put2(const byte* bytes, size_t count, int messageEnd, bool blocking) override;

 private:
  tw::io::Buffer& target_;
};

/// All bytes of a buffer that outlives it, wherever its cursor stands.
class BufferSource : public StringSource {
 public:
  BufferSource(const tw::io::Buffer& buffer, bool pumpAll)
      : StringSource(buffer.data(), buffer.size(), pumpAll) {}
};
using MemorySource = BufferSource;

/// The rest of a stream; nothing without one. Initialisation takes the stream from the parameter
/// "InputStreamPointer", a std::shared_ptr<tw::io::IStream>*.
class StreamStore : public Store, private FilterPutSpaceHelper {
 public:
  explicit StreamStore(std::shared_ptr<tw::io::IStream> stream = nullptr) : stream_(std::move(stream)) {}

  lword MaxRetrievable() const override { return waiting_ + rest(); }
  bool AnyRetrievable() const override { return MaxRetrievable() > 0; }
  /// At most to the end.
  lword Skip(lword count = LWORD_MAX) override;
  /// What a target did not take, because it would have had to block, is offered again by the next call.
  size_t TransferTo2(BufferedTransformation& target, lword& count,
                     const std::string& channel = DEFAULT_CHANNEL, bool blocking = true) override;
  /// Leaves the stream's position where it was.
  size_t CopyRangeTo2(BufferedTransformation& target, lword& begin, lword end = LWORD_MAX,
                      const std::string& channel = DEFAULT_CHANNEL, bool blocking = true) const override;

 private:
  void StoreInitialize(const NameValuePairs& parameters) override;
  lword rest() const;

  std::shared_ptr<tw::io::IStream> stream_;
  byte* space_ = nullptr;
  std::uint32_t waiting_ = 0;  ///< bytes in `space_` that are read and not yet taken
};

class StreamSource : public SourceTemplate<StreamStore> {
 public:
  StreamSource(std::shared_ptr<tw::io::IStream> stream, bool pumpAll,
               BufferedTransformation* attachment = nullptr);
};

/// Writes to a stream.
class StreamLayerSink : public Sink {
 public:
  explicit StreamLayerSink(std::shared_ptr<tw::io::IStream> stream) : stream_(std::move(stream)) {}
  size_t Put2(const byte* bytes, size_t count, int messageEnd, bool blocking) override;
  bool IsolatedFlush(bool hardFlush, bool blocking) override;

 private:
  std::shared_ptr<tw::io::IStream> stream_;
};

/// Drops the markers of a PEM text, "-----BEGIN ...-----": everything from one dash up to the tenth, even in
/// a later message. The ends of their lines stay.
class PEMStripper : public Bufferless<Filter> {
 public:
  explicit PEMStripper(BufferedTransformation* attachment = nullptr) { Detach(attachment); }
  size_t Put2(const byte* bytes, size_t count, int messageEnd, bool blocking) override;

 private:
  int dashes_ = 0;
};

}  // namespace CryptoPP
