#pragma once

#include <array>
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <optional>

#include "frameworklib/automation/bus/image.h"
#include "platform/threads/shared.h"

// What a device and the cycle exchange all the time, as opposed to the objects that are asked for one by one.

/// Watches a received value, (word >> shift) & mask. A value strictly between the bounds is logged when the
/// last such value came less than a second before it, but more than the interval.
struct ACC_PDOWATCH {
  int shift = 0;
  std::uint64_t mask = ~std::uint64_t{0};
  int minimumInterval = 0;  ///< µs
  std::int64_t lower = 0, upper = 0;
};

/// A process-data object that the device sends to us.
struct ACC_RXPDO {
  enum Flag : std::uint8_t { latestValue = 1 };

  int cobId = 0;
  std::uint8_t flags = 0;
  std::uint32_t option = 0;  ///< for the bus: a gateway takes it as the ms between two reports
  /// The last value as the device sent it. With `latestValue` the bus thread writes it, and the cycle sees
  /// only the newest; otherwise the cycle does, as it takes one value after the other. Monitors read it.
  plat::Shared<std::uint64_t> latest = 0;
  /// Where the cycle puts the value: the driver's own image, or `value`.
  ACC_IMAGE* data = &value;
  ACC_IMAGE value;
  /// Forces bits of the value: (latest & mask) | set.
  plat::Shared<std::uint64_t> mask = ~std::uint64_t{0}, set = 0;
  bool forced = false;  ///< bits were forced in the last cycle. Cycle thread only.

  plat::Shared<bool> isWatched = false;  ///< `watch` is set; the bus thread looks here without the lock
  plat::Guarded<ACC_PDOWATCH> watch;
  // Bus thread only.
  std::int64_t lastHit = 0;  ///< of the watch, on plat::ticks()
  std::uint64_t lastLogged = 0;
};

/// A process-data object that we send to the device, whenever (data & mask) | set changed.
struct ACC_TXPDO {
  int cobId = 0;
  int size = 8;              ///< bytes of a message: as many as the driver has mapped, where it has
  ACC_IMAGE* data = &value;  ///< the driver's own image, or `value`
  ACC_IMAGE value;
  plat::Shared<std::uint64_t> lastSent = 0;
  plat::Shared<std::uint64_t> mask = ~std::uint64_t{0}, set = 0;
  bool due = true;  ///< to be sent although nothing changed: for the first time on this connection

  /// The value when it has to be sent; it then counts as sent. Cycle thread, and the bus while it connects.
  [[nodiscard]] std::optional<std::uint64_t> TakeChange();
  /// The value was not sent after all, so it stays due: `before` is what the device still has.
  void PutBack(std::uint64_t before);
};

/// The received process data of one device on its way from the bus thread to the cycle: one writer, one
/// reader, no lock, 128 entries. When it is full the newest value of each object is kept and comes out last.
class ACC_RXQUEUE {
 public:
  struct Entry {
    std::uint8_t pdo = 0;  ///< index, 0 to 7
    std::uint64_t value = 0;
  };

  /// Bus thread. False when the queue has just become full.
  bool Put(const Entry& entry);
  /// Bus thread: the entry that was put in `back` entries before the newest one.
  [[nodiscard]] Entry Newest(std::uint32_t back) const {
    return entries_[(written_.load(std::memory_order_relaxed) - 1 - back) % size];
  }
  /// Cycle thread: the oldest entry, unless its object's bit is set in `taken`: each object changes once in a
  /// cycle at most.
  [[nodiscard]] std::optional<Entry> Take(std::uint32_t taken);

 private:
  static constexpr std::uint32_t size = 128;
  static constexpr std::size_t objects = 8;

  std::array<Entry, size> entries_{};
  std::atomic<std::uint32_t> written_ = 0, read_ = 0;  ///< entries ever

  /// The newest values since the queue was full.
  std::array<plat::Shared<std::uint64_t>, objects> lateValues_{};
  /// A bit for each object that has a late value; above these bits a count of the changes.
  std::atomic<std::uint32_t> late_ = 0;
  static constexpr std::uint32_t lateChange = 1u << objects;
};
