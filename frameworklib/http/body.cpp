#include "frameworklib/http/body.h"

#include <atomic>

namespace {

constexpr std::size_t roomForAll = 256 << 20;
/// Of these there is one for each connection at most, which is little.
constexpr std::size_t smallBody = 64 << 10;

std::atomic<std::size_t> roomTaken = 0;

}  // namespace

std::unique_ptr<TWFhttpBody> TWFhttpBody::Make(std::size_t size, std::size_t copies, bool hasLogin) {
  std::unique_ptr<TWFhttpBody> body(new TWFhttpBody);
  if (size <= smallBody) return body;

  const std::size_t share = size * copies;
  const std::size_t room = hasLogin ? roomForAll : roomForAll / 2;
  std::size_t taken = roomTaken;
  do {
    if (taken + share > room) return nullptr;
  } while (!roomTaken.compare_exchange_weak(taken, taken + share));
  body->share_ = share;
  return body;
}

TWFhttpBody::~TWFhttpBody() {
  roomTaken -= share_;
}
