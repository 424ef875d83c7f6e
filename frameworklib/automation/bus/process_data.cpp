#include "frameworklib/automation/bus/process_data.h"

#include <bit>

std::optional<std::uint64_t> ACC_TXPDO::TakeChange() {
  const std::uint64_t now = (data->Load() & mask) | set;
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
  // An object that has a late value gets no place in the queue, because its new value would come out before
  // the late one.
  if ((late & bit) == 0 && written - read_.load(std::memory_order_acquire) < size) {
    entries_[written % size] = entry;
    written_.store(written + 1, std::memory_order_release);
    return true;
  }
  lateValues_[entry.pdo] = entry.value;
  // Sets the object's bit and counts the change. The reader may clear another bit at the same time, so the
  // exchange is repeated until it succeeds.
  std::uint32_t now = late;
  while (!late_.compare_exchange_weak(now, (now + lateChange) | bit, std::memory_order_release)) {
  }
  // False only for the first value that finds no room: then no object has had a late value before.
  return late % lateChange != 0;
}

std::optional<ACC_RXQUEUE::Entry> ACC_RXQUEUE::Take(std::uint32_t taken) {
  // `late_` is read first. Otherwise the queue could be found empty and then fill up, and a late value would
  // come out before the older values in the queue.
  std::uint32_t late = late_.load(std::memory_order_acquire);
  const std::uint32_t read = read_.load(std::memory_order_relaxed);
  if (read != written_.load(std::memory_order_acquire)) {
    const Entry entry = entries_[read % size];
    if ((taken & 1u << entry.pdo) != 0) return std::nullopt;
    read_.store(read + 1, std::memory_order_release);
    return entry;
  }
  const std::uint32_t waiting = late % lateChange & ~taken;
  if (waiting == 0) return std::nullopt;
  const auto pdo = static_cast<std::uint8_t>(std::countr_zero(waiting));
  const Entry entry{pdo, lateValues_[pdo]};
  // The late value has been taken, so the object's bit is cleared. If a newer late value has come meanwhile,
  // the exchange fails and the bit stays.
  late_.compare_exchange_strong(late, late & ~(1u << pdo), std::memory_order_acq_rel);
  return entry;
}
