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
  // Storage of 0 bytes has no byte in which the new bytes could lie, so its address is compared as well.
  const bool is_in_storage =
      storage_ && (data_ == storage_.get() || lies_in(data_, storage_.get(), storage_size_));
  if (is_in_storage) return;
  storage_.reset(owned ? data_ : nullptr);
  storage_size_ = size;
}

void Block::detach() {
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
  std::unique_ptr<std::uint8_t, Free> bytes(static_cast<std::uint8_t*>(std::malloc(*rest)));
  if (!bytes || stream->read(bytes.get(), *rest) != *rest) return false;
  reset(bytes.release(), *rest, true);
  return true;
}

}  // namespace tw::memory
