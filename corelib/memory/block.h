#pragma once

#include <cstdint>
#include <cstdlib>
#include <memory>

#include "corelib/memory/bytes.h"

namespace tw::memory {

/// Bytes to read that never grow. A block owns them, and then gives them to std::free in the end, or only
/// views them.
class Block final : public Bytes {
 public:
  Block() = default;
  Block(const void* data, std::uint32_t size, bool owned = false) { reset(data, size, owned); }
  /// A copy only views the bytes of the other.
  Block(const Block& other) : Bytes(other), data_(other.data_), size_(other.size_) {}
  Block& operator=(const Block& other);

  /// Frees what the block owns, unless the new bytes lie in it: then it stays the owner.
  void reset(const void* data, std::uint32_t size, bool owned = false);
  void release() { reset(nullptr, 0); }
  /// Empties the block and leaves what it owned to the caller.
  void detach();

  [[nodiscard]] const std::uint8_t* data() const override { return data_; }
  [[nodiscard]] std::uint32_t size() const override { return size_; }
  [[nodiscard]] bool owned() const { return storage_ != nullptr; }
  /// Throws tw::Exception beyond the end.
  [[nodiscard]] std::uint8_t getAt(std::uint32_t position) const;

  /// The block is empty after a failure.
  [[nodiscard]] bool readFrom(const std::shared_ptr<io::IStream>& stream) override;

 private:
  struct Free {
    void operator()(const std::uint8_t* bytes) const { std::free(const_cast<std::uint8_t*>(bytes)); }
  };

  const std::uint8_t* data_ = nullptr;
  std::uint32_t size_ = 0;
  /// What it owns, of which it may show a part only.
  std::unique_ptr<const std::uint8_t, Free> storage_;
  std::uint32_t storage_size_ = 0;
};

}  // namespace tw::memory
