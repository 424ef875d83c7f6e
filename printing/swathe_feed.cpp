#include "printing/swathe_feed.h"

#include <mutex>

#include "heads/heads.h"
#include "machine/commands/events.h"
#include "printing/status_text.h"

bool SwatheFeed::SendSwathe() {
  (void)plat::wait_any({&closed_, &room_});  // takes one place from `room_`, unless the feed is closed
  const std::scoped_lock lock(sending_);
  if (closed_.is_set() || unsent_ == 0) return false;
  if (!isDry_ && !HEAD_SendSwathe(size_)) {
    hasFailed_ = true;
    return false;
  }
  --unsent_;
  JobAmountReceived.fetch_add(1);
  ReadySwathes().release();
  return true;
}

void SwatheFeed::Open(int swathes, SwatheSize size, bool isDry) {
  const std::scoped_lock lock(sending_);
  unsent_ = swathes;
  size_ = size;
  isDry_ = isDry;
  JobAmountExpected = swathes;
  for (int place = 0; place < mostAhead; ++place) room_.release();
}

void SwatheFeed::Close() {
  const std::scoped_lock lock(sending_);
  closed_.set();
  ReadySwathes().drain();
}
