#include "frameworklib/automation/bus/process_data.h"

#include <bit>

std::optional<std::uint64_t> ACC_TXPDO::TakeChange() {
  // The monitors force bits to 0 by `mask`, and to 1 by `set`.
  const std::uint64_t now = (data->Load() & mask) | set;
  // `due` is set when the value has to be sent even if it has not changed, as after each connect.
  if (!due && now == lastSent) return std::nullopt;
  due = false;
  lastSent = now;
  return now;
}

void ACC_TXPDO::PutBack(std::uint64_t before) {
  lastSent = before;
  due = true;
}

bool ACC_RXQUEUE::Put(const Entry& entry) {
  const std::uint32_t bit = 1u << entry.pdo;
  const std::uint32_t late = late_.load(std::memory_order_acquire);
  const std::uint32_t written = written_.load(std::memory_order_relaxed);
  // A late value is one that found no room in the queue. While an object has a late value, its new values get
  // no place in the queue either, because they would come out before the late one.
  if ((late & bit) == 0 && written - read_.load(std::memory_order_acquire) < size) {
    entries_[written % size] = entry;
    written_.store(written + 1, std::memory_order_release);
    return true;
  }
  // The value is stored before the object's bit is set, so that Take finds the value when it sees the bit.
  lateValues_[entry.pdo] = entry.value;
  // The low bits of `late_` tell which objects have a late value. The bits above them count the late values,
  // so that Take notices one that comes while it takes another. Take may clear a bit at the same time, so the
  // exchange is repeated until it succeeds.
  std::uint32_t now = late;
  while (!late_.compare_exchange_weak(now, (now + lateChange) | bit, std::memory_order_release)) {
  }
  // When no object had a late value before this call, this is the first value that finds no room.
  return late % lateChange != 0;
}

std::optional<ACC_RXQUEUE::Entry> ACC_RXQUEUE::Take(std::uint32_t taken) {
  // A late value is one that found no room in the queue. `late_`, which tells the objects that have one, is
  // read first. Otherwise the queue could be found empty and then fill up, and a late value would come out
  // before the older values in the queue.
  std::uint32_t late = late_.load(std::memory_order_acquire);
  const std::uint32_t read = read_.load(std::memory_order_relaxed);
  if (read != written_.load(std::memory_order_acquire)) {
    const Entry entry = entries_[read % size];
    // An object that has already changed in this cycle has its bit set in `taken`. Its next value waits for
    // the next cycle, so that the driver sees every value.
    if ((taken & 1u << entry.pdo) != 0) return std::nullopt;
    read_.store(read + 1, std::memory_order_release);
    return entry;
  }
  // The queue is empty, so the late values come next, except those of the objects in `taken`, which have
  // already changed in this cycle. The bits of `late_` below `lateChange` stand for the objects.
  const std::uint32_t waiting = late % lateChange & ~taken;
  if (waiting == 0) return std::nullopt;
  const auto pdo = static_cast<std::uint8_t>(std::countr_zero(waiting));
  const Entry entry{pdo, lateValues_[pdo]};
  // The late value has been taken, so the object's bit is cleared. The exchange fails if another late value,
  // of any object, has come meanwhile. The bit then stays, and this object's newest value comes out once
  // more.
  late_.compare_exchange_strong(late, late & ~(1u << pdo), std::memory_order_acq_rel);
  return entry;
}
