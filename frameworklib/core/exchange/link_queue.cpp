#include "frameworklib/core/exchange/link_queue.h"

#include <cstring>
#include <mutex>

#include "frameworklib/core/exchange/shared_variable.h"

template <class Fill>
bool TWFlinkQueue::Enqueue(bool force, Fill fill) {
  if (!force && !ready_) return false;
  {
    const std::scoped_lock lock(mutex_);
    // Nobody will send the message any more, so nobody has to queue it again either.
    if (ended_) return true;
    if (force && count_ >= slotsForForced) return false;
    if (count_ == slotCount) {
      // The oldest message gives way to the new one.
      oldest_ = (oldest_ + 1) % slotCount;
      --count_;
      if (!full_) overrun_ = true;
      full_ = true;
    }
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
    if (count_ == 0) continue;
    message = slots_[oldest_];
    oldest_ = (oldest_ + 1) % slotCount;
    if (--count_ == 0) full_ = false;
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
