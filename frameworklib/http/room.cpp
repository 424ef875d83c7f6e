#include "frameworklib/http/room.h"

#include <utility>

#include "platform/processes/memory_lock.h"

namespace {

/// Shares of up to this many bytes are not counted. They take little memory even when each connection has
/// one.
constexpr std::size_t smallShare = 64 << 10;

/// How many bytes have to be returned before the program gives free memory back to the system. That takes
/// some 50 ms, in which other threads can be held up, so it is not worth while for less.
constexpr std::size_t worthGivingBack = 32 << 20;

}  // namespace

bool TWFhttpRoom::Fits(std::size_t size, bool hasLogin, std::size_t taken) const {
  // When nothing is taken, a share may be larger than its limit. Otherwise it could never be given.
  return size <= smallShare || taken == 0 || taken + size <= (hasLogin ? size_ : size_ / 2);
}

std::optional<TWFhttpRoom::Share> TWFhttpRoom::Take(std::size_t size, bool hasLogin) {
  if (size <= smallShare) return Share();  // a small share is not counted
  std::size_t taken = taken_;
  // Another thread may take a share between the check and the change. Then `taken` gets the new value, and
  // the check is repeated.
  do {
    if (!Fits(size, hasLogin, taken)) return std::nullopt;
  } while (!taken_.compare_exchange_weak(taken, taken + size));
  return Share(*this, size);
}

TWFhttpRoom::Share TWFhttpRoom::TakeAnyway(std::size_t size) {
  if (size <= smallShare) return {};  // a small share is not counted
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
  // A small share was not counted, and a share that was moved to another object is returned there.
  if (room_ == nullptr) return;
  room_->returned_ += size_;
  // Giving free memory back to the system can hold up other threads for some 50 ms. So the program does that
  // only when no counted share is left, and at least `worthGivingBack` bytes were returned since the last
  // time.
  const bool wasLast = room_->taken_.fetch_sub(size_) == size_;
  if (!wasLast || room_->returned_ < worthGivingBack) return;
  room_->returned_ = 0;
  plat::give_back_free_memory();
}
