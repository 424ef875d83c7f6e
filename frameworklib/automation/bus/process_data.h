#pragma once

#include <array>
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <optional>

#include "frameworklib/automation/bus/image.h"
#include "platform/threads/shared.h"

// Process data are what a device and the cycle exchange all the time, in objects of up to eight bytes (PDOs).
// All other objects of a device are read and written one by one.

/// The settings of a watch, which logs how quickly certain values of a received object follow each other. The
/// watch works out (value >> shift) & mask, and a result between the bounds is a hit. Each hit is logged with
/// the time since the last hit, if this time is longer than `minimumInterval` and shorter than a second.
struct ACC_PDOWATCH {
  int shift = 0;
  std::uint64_t mask = ~std::uint64_t{0};
  int minimumInterval = 0;            ///< µs
  std::int64_t lower = 0, upper = 0;  ///< a result that equals a bound is no hit
};

/// A process-data object that the device sends to the program.
struct ACC_RXPDO {
  /// With `latestValue` the cycle sees only the newest value of the object. Without this flag the values wait
  /// in a queue, and the cycle sees one after the other.
  enum Flag : std::uint8_t { latestValue = 1 };

  int cobId = 0;  ///< the object's identifier on the CAN bus, without the node's number
  std::uint8_t flags = 0;
  /// The shortest time in ms between two values of the object that a gateway sends on to the program. Other
  /// buses ignore this.
  std::uint32_t reportIntervalMs = 0;
  /// The last value as the device has sent it. With the flag `latestValue` the bus's thread writes it,
  /// otherwise the cycle does when it takes a value from the queue. Monitors read it.
  plat::Shared<std::uint64_t> latest = 0;
  /// The image into which the cycle puts the value for the driver: one of the driver's own, or `value`. An
  /// image is a word of eight bytes, whose fields a driver reads and writes.
  ACC_IMAGE* data = &value;
  ACC_IMAGE value;
  /// The monitors force bits by these two words: a bit that is 0 in `mask` becomes 0, and a bit that is 1 in
  /// `set` becomes 1. So the cycle gets (latest & mask) | set.
  plat::Shared<std::uint64_t> mask = ~std::uint64_t{0}, set = 0;
  bool forced = false;  ///< true when bits were forced in the last cycle. Cycle thread.

  /// True once `watch` has been set. The bus's thread looks here first, because this needs no lock.
  plat::Shared<bool> isWatched = false;
  plat::Guarded<ACC_PDOWATCH> watch;
  // Only the thread that receives the object uses the next two values.
  std::int64_t lastHit = 0;  ///< when the watch last had a hit, on plat::ticks()
  /// The value that was last logged. Received values are logged while ACC_DEV::logRx is on.
  std::uint64_t lastLogged = 0;
};

/// A process-data object that the program sends to the device whenever the object's value has changed. The
/// value is (data & mask) | set, because the monitors can force bits to 0 by `mask`, and to 1 by `set`.
struct ACC_TXPDO {
  int cobId = 0;             ///< the object's identifier on the CAN bus, without the node's number
  int size = 8;              ///< the bytes of a message; fewer when a driver has chosen a shorter content
  ACC_IMAGE* data = &value;  ///< the image that is sent: one of the driver, or `value`
  ACC_IMAGE value;
  plat::Shared<std::uint64_t> lastSent = 0;
  plat::Shared<std::uint64_t> mask = ~std::uint64_t{0}, set = 0;
  /// True when the object has to be sent even if it has not changed. This is so after each connect, and when
  /// the last message has to be sent again, for example because it found the bus's queue full.
  bool due = true;

  /// Returns the value if it has to be sent, and nothing otherwise. The value then counts as sent. Called by
  /// the cycle, and by the bus while it connects.
  [[nodiscard]] std::optional<std::uint64_t> TakeChange();
  /// Takes the last TakeChange back, because the value could not be sent. `before` is the value that the
  /// device still has.
  void PutBack(std::uint64_t before);
};

/// The queue in which the received process data of one device wait for the cycle. It has 128 places, and
/// needs no lock for one thread that writes and one that reads. While the queue is full, only the newest
/// value of each object is kept, outside the queue. These late values come out after all others.
class ACC_RXQUEUE {
 public:
  struct Entry {
    std::uint8_t pdo = 0;  ///< the number of the object, from 0 to 7
    std::uint64_t value = 0;
  };

  /// Puts an entry into the queue. When the queue is full, the value becomes the late value of its object.
  /// Returns false for the first value that finds no room, and true for all others. So the caller reports a
  /// full queue only once, until the cycle has taken all late values. Bus's thread.
  bool Put(const Entry& entry);
  /// Returns the entry that was put in `back` entries before the newest one. Bus's thread.
  [[nodiscard]] Entry Newest(std::uint32_t back) const {
    return entries_[(written_.load(std::memory_order_relaxed) - 1 - back) % size];
  }
  /// Takes the oldest entry out of the queue and returns it, or a late value when the queue is empty. `taken`
  /// has a bit for each object that has already changed in this cycle. If the oldest entry belongs to such an
  /// object, nothing is returned and the entry stays for the next cycle, so that the driver sees every value.
  /// Cycle thread.
  [[nodiscard]] std::optional<Entry> Take(std::uint32_t taken);

 private:
  static constexpr std::uint32_t size = 128;
  static constexpr std::size_t objects = 8;

  std::array<Entry, size> entries_{};
  std::atomic<std::uint32_t> written_ = 0, read_ = 0;  ///< how many entries were ever put in and taken out

  /// The late values: the newest value of each object that found no place in the queue.
  std::array<plat::Shared<std::uint64_t>, objects> lateValues_{};
  /// The low bits tell which objects have a late value. The bits above them count the changes, so that the
  /// reader notices when a newer late value has come meanwhile.
  std::atomic<std::uint32_t> late_ = 0;
  static constexpr std::uint32_t lateChange = 1u << objects;  ///< adds one change to `late_`
};
