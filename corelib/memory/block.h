#pragma once

#include <cstdint>
#include <cstdlib>
#include <memory>

#include "corelib/memory/bytes.h"

namespace tw::memory {

/// Shows bytes that can be read but not changed. A block either owns its bytes, and in the end frees them by
/// std::free, or it only views bytes that somebody else owns.
class Block final : public Bytes {
 public:
  Block() = default;
  Block(const void* data, std::uint32_t size, bool owned = false) { reset(data, size, owned); }
  /// After a copy or an assignment this block shows the same bytes as `other`, but does not take them over.
  /// If `other` owns them, this block must not be used after `other` has freed them.
  Block(const Block& other) : Bytes(other), data_(other.data_), size_(other.size_) {}
  Block& operator=(const Block& other);

  /// Makes the block show `size` bytes from `data` on. With `owned` the caller also gives these bytes to the
  /// block, which in the end frees them by std::free. The bytes that the block has owned so far are freed at
  /// once. But when `data` points into them, the block only shows another part of them, and still owns them
  /// all, whatever `owned` is.
  void reset(const void* data, std::uint32_t size, bool owned = false);
  /// Empties the block and frees what it owns.
  void release() { reset(nullptr, 0); }
  /// Empties the block without freeing the bytes. Those that the block has owned then belong to the caller,
  /// who frees them by std::free.
  void detach();

  [[nodiscard]] const std::uint8_t* data() const override { return data_; }
  [[nodiscard]] std::uint32_t size() const override { return size_; }
  [[nodiscard]] bool owned() const { return storage_ != nullptr; }
  /// Returns the byte at `position`. Throws tw::Exception when the block has no such byte.
  [[nodiscard]] std::uint8_t getAt(std::uint32_t position) const;

  /// Reads the rest of the stream into storage that the block owns. After a failure the block is empty.
  [[nodiscard]] bool readFrom(const std::shared_ptr<io::IStream>& stream) override;

 private:
  struct Free {
    void operator()(const std::uint8_t* bytes) const { std::free(const_cast<std::uint8_t*>(bytes)); }
  };

  const std::uint8_t* data_ = nullptr;
  std::uint32_t size_ = 0;
  /// The bytes that the block owns, or null. The block may show only a part of them.
  std::unique_ptr<const std::uint8_t, Free> storage_;
  std::uint32_t storage_size_ = 0;  ///< how many bytes the block owns; has no meaning when it owns none
};

}  // namespace tw::memory
