#include "frameworklib/core/exchange/link_queue.h"

#include <cstring>
#include <mutex>

#include "frameworklib/core/exchange/shared_variable.h"

/// Puts a message at the end of the queue. Returns false when the queue does not take the message. The caller
/// can then try again later.
template <class Fill>
bool TWFlinkQueue::Enqueue(bool force, Fill fill) {
  // Before the link is ready, the queue takes only messages with `force`, which bring the peer up to date.
  if (!force && !ready_) return false;
  {
    const std::scoped_lock lock(mutex_);
    // The link has ended and needs no more messages. The result true keeps the caller from trying again.
    if (ended_) return true;
    // A message with `force` can wait. The second half of the queue is kept for changes.
    if (force && count_ >= slotsForForced) return false;
    if (count_ == slotCount) {
      // The oldest message gives way to the new one.
      oldest_ = (oldest_ + 1) % slotCount;
      --count_;
      // However many messages are lost until the queue is empty, TakeOverrun tells of the loss only once.
      if (!jammed_) overrun_ = true;
      jammed_ = true;
    }
    // `fill` writes the message, and reads the value of a variable only here, under the lock. So when two
    // threads queue the same variable, the later message has the newer value.
    fill(slots_[(oldest_ + count_) % slotCount]);
    ++count_;
  }
  changed_.set();
  return true;
}

bool TWFlinkQueue::SendValue(const TWFshvar& variable, std::uint64_t handle, bool force) {
  return Enqueue(force, [&](Message& message) {
    TWFlinkHeader header{.type = TWFlinkHeader::value, .handle = handle};
    variable.Get(&header.content);
    std::memcpy(message.bytes.data(), &header, sizeof header);
    message.length = sizeof header;
  });
}

bool TWFlinkQueue::SendParmText(std::string_view text, std::uint64_t handle, bool force) {
  // The text is cut, so that at least one zero byte follows it.
  text = text.substr(0, parmTextSize - 1);
  return Enqueue(force, [&](Message& message) {
    const TWFlinkHeader header{.type = TWFlinkHeader::parmText, .length = parmTextSize, .handle = handle};
    message.bytes.fill(std::byte{});
    std::memcpy(message.bytes.data(), &header, sizeof header);
    std::memcpy(message.bytes.data() + sizeof header, text.data(), text.size());
    message.length = sizeof header + parmTextSize;
  });
}

bool TWFlinkQueue::SendFlag(bool flag, std::uint64_t handle) {
  return Enqueue(false, [&](Message& message) {
    const TWFlinkHeader header{.type = TWFlinkHeader::widgetFlag, .flag = flag, .handle = handle};
    std::memcpy(message.bytes.data(), &header, sizeof header);
    message.length = sizeof header;
  });
}

bool TWFlinkQueue::Take(Message& message) {
  for (;; changed_.wait()) {
    const std::scoped_lock lock(mutex_);
    if (ended_) return false;
    if (count_ == 0) continue;  // releases the lock, and then waits for `changed_`
    message = slots_[oldest_];
    oldest_ = (oldest_ + 1) % slotCount;
    // `jammed_` keeps a full queue from reporting each lost message. Once the queue is empty, the next loss
    // is reported anew.
    if (--count_ == 0) jammed_ = false;
    // With this message gone, the queue takes messages with `force` again.
    if (count_ == slotsForForced - 1) hasRoom_.set();
    return true;
  }
}

bool TWFlinkQueue::AwaitRoom(int ms) {
  do {
    const std::scoped_lock lock(mutex_);
    if (ended_ || count_ < slotsForForced) return true;
  } while (hasRoom_.wait(ms));
  return false;
}

void TWFlinkQueue::End() {
  {
    const std::scoped_lock lock(mutex_);
    ended_ = true;
  }
  changed_.set();
  hasRoom_.set();
}
