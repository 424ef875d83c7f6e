#include "frameworklib/http/room.h"

#include <utility>

#include "platform/processes/memory_lock.h"

namespace {

/// Shares up to this size are not counted: each connection has one at most, which is little.
constexpr std::size_t smallShare = 64 << 10;

/// The memory of so many bytes in large pieces is worth the moment that giving it back takes.
constexpr std::size_t worthGivingBack = 32 << 20;

}  // namespace

bool TWFhttpRoom::Fits(std::size_t size, bool hasLogin, std::size_t taken) const {
  return size <= smallShare || taken == 0 || taken + size <= (hasLogin ? size_ : size_ / 2);
}

std::optional<TWFhttpRoom::Share> TWFhttpRoom::Take(std::size_t size, bool hasLogin) {
  if (size <= smallShare) return Share();
  std::size_t taken = taken_;
  do {
    if (!Fits(size, hasLogin, taken)) return std::nullopt;
  } while (!taken_.compare_exchange_weak(taken, taken + size));
  return Share(*this, size);
}

TWFhttpRoom::Share TWFhttpRoom::TakeAnyway(std::size_t size) {
  if (size <= smallShare) return {};
  taken_ += size;
  return {*this, size};
}

TWFhttpRoom::Share::Share(Share&& other) noexcept
    : room_(std::exchange(other.room_, nullptr)), size_(other.size_) {}

TWFhttpRoom::Share& TWFhttpRoom::Share::operator=(Share&& other) noexcept {
  std::swap(room_, other.room_);
  std::swap(size_, other.size_);
  return *this;
}

void TWFhttpRoom::Share::Return() {
  if (room_ == nullptr) return;
  room_->returned_ += size_;
  if (room_->taken_.fetch_sub(size_) != size_ || room_->returned_ < worthGivingBack) return;
  room_->returned_ = 0;
  plat::give_back_free_memory();
}
