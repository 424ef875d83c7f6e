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
  // An object whose newest value waits in lateValues_ must not overtake that through the queue.
  if ((late & bit) == 0 && written - read_.load(std::memory_order_acquire) < size) {
    entries_[written % size] = entry;
    written_.store(written + 1, std::memory_order_release);
    return true;
  }
  lateValues_[entry.pdo] = entry.value;
  std::uint32_t now = late;
  while (!late_.compare_exchange_weak(now, (now + lateChange) | bit, std::memory_order_release)) {
  }
  return late % lateChange != 0;
}

std::optional<ACC_RXQUEUE::Entry> ACC_RXQUEUE::Take(std::uint32_t taken) {
  // Read before the queue: a late value is newer than all that is in the queue at this moment.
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
  // The object's bit stays set until its late value was read, and longer when a newer value came meanwhile.
  late_.compare_exchange_strong(late, late & ~(1u << pdo), std::memory_order_acq_rel);
  return entry;
}
