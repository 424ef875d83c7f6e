#include "corelib/memory/block.h"

#include <tuple>

#include "corelib/exception.h"
#include "corelib/io/istream.h"

namespace tw::memory {

Block& Block::operator=(const Block& other) {
  // `other` may be this same block, so its offset is read before reset() changes it.
  const std::uint32_t offset = other.offset_;
  reset(other.data_, other.size_);
  offset_ = offset;
  return *this;
}

void Block::reset(const void* data, std::uint32_t size, bool owned) {
  data_ = static_cast<const std::uint8_t*>(data);
  size_ = size;
  offset_ = 0;
  // When `data` points into the storage that the block already owns, the block keeps this storage, and
  // `owned` changes nothing. Storage of 0 bytes has no byte at which `data` could point, so its address is
  // compared as well.
  const bool is_in_storage =
      storage_ && (data_ == storage_.get() || lies_in(data_, storage_.get(), storage_size_));
  if (is_in_storage) return;
  // This frees the former storage. With `owned` the new bytes belong to the block from now on. Without it the
  // block owns nothing, and `storage_size_` has no meaning.
  storage_.reset(owned ? data_ : nullptr);
  storage_size_ = size;
}

void Block::detach() {
  // The block gives its bytes up without freeing them, so the release() below finds nothing to free.
  std::ignore = storage_.release();
  release();
}

std::uint8_t Block::getAt(std::uint32_t position) const {
  if (position >= size_) throw Exception("Invalid buffer position");
  return data_[position];
}

bool Block::readFrom(const std::shared_ptr<io::IStream>& stream) {
  release();
  const auto rest = rest_of(stream);
  if (!rest) return false;
  if (*rest == 0) return true;
  // The storage comes from std::malloc, because a block frees what it owns by std::free.
  std::unique_ptr<std::uint8_t, Free> bytes(static_cast<std::uint8_t*>(std::malloc(*rest)));
  if (!bytes || stream->read(bytes.get(), *rest) != *rest) return false;
  reset(bytes.release(), *rest, true);
  return true;
}

}  // namespace tw::memory
