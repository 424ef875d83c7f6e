#pragma once

#include <array>
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <optional>

#include "frameworklib/automation/bus/image.h"
#include "platform/threads/shared.h"

// Process data are what a device and the cycle exchange all the time, in objects of eight bytes (PDOs). All
// other objects of a device are read and written one by one.

/// The settings of a watch, which logs certain values of a received object. The watch looks at
/// (value >> shift) & mask. It logs a result between the bounds if the last such result came less than a
/// second but more than `minimumInterval` before.
struct ACC_PDOWATCH {
  int shift = 0;
  std::uint64_t mask = ~std::uint64_t{0};
  int minimumInterval = 0;            ///< µs
  std::int64_t lower = 0, upper = 0;  ///< the bounds themselves are not logged
};

/// A process-data object that the device sends to the program.
struct ACC_RXPDO {
  /// With `latestValue` the cycle sees only the newest value of the object. Without this flag the values wait
  /// in a queue, and the cycle sees one after the other.
  enum Flag : std::uint8_t { latestValue = 1 };

  int cobId = 0;  ///< the object's identifier on the CAN bus, without the node's number
  std::uint8_t flags = 0;
  /// The shortest time in ms between two reports of the object by a gateway. Other buses ignore this.
  std::uint32_t option = 0;
  /// The last value as the device has sent it. With the flag `latestValue` the bus's thread writes it,
  /// otherwise the cycle does when it takes a value from the queue. Monitors read it.
  plat::Shared<std::uint64_t> latest = 0;
  /// The image into which the cycle puts the value. This is an image of the driver, or `value`.
  ACC_IMAGE* data = &value;
  ACC_IMAGE value;
  /// The monitors use these to force bits. The cycle gets (latest & mask) | set.
  plat::Shared<std::uint64_t> mask = ~std::uint64_t{0}, set = 0;
  bool forced = false;  ///< bits were forced in the last cycle. Cycle thread.

  /// True once `watch` has been set. The bus's thread looks here first, because this needs no lock.
  plat::Shared<bool> isWatched = false;
  plat::Guarded<ACC_PDOWATCH> watch;
  // For the bus's thread.
  std::int64_t lastHit = 0;      ///< when the watch last saw a value between its bounds, on plat::ticks()
  std::uint64_t lastLogged = 0;  ///< the last value that was logged
};

/// A process-data object that the program sends to the device whenever the object's value has changed. The
/// value is (data & mask) | set, because the monitors can force bits.
struct ACC_TXPDO {
  int cobId = 0;             ///< the object's identifier on the CAN bus, without the node's number
  int size = 8;              ///< the bytes of a message. A driver that maps the object may make them fewer.
  ACC_IMAGE* data = &value;  ///< the image that is sent: one of the driver, or `value`
  ACC_IMAGE value;
  plat::Shared<std::uint64_t> lastSent = 0;
  plat::Shared<std::uint64_t> mask = ~std::uint64_t{0}, set = 0;
  /// True when the object has to be sent even if it has not changed, as after each connect or after a failure
  /// to send it.
  bool due = true;

  /// Returns the value if it has to be sent, and nothing otherwise. The value then counts as sent. Called by
  /// the cycle, and by the bus while it connects.
  [[nodiscard]] std::optional<std::uint64_t> TakeChange();
  /// Takes the last TakeChange back, because the value could not be sent. `before` is the value that the
  /// device still has.
  void PutBack(std::uint64_t before);
};

/// The queue in which the received process data of one device wait for the cycle. It has 128 places, and
/// needs no lock for one thread that writes and one that reads. While the queue is full only the newest value
/// of each object is kept. These late values come out after all others.
class ACC_RXQUEUE {
 public:
  struct Entry {
    std::uint8_t pdo = 0;  ///< the number of the object, from 0 to 7
    std::uint64_t value = 0;
  };

  /// Puts an entry into the queue. Returns false when the queue has just become full. Bus's thread.
  bool Put(const Entry& entry);
  /// Returns the entry that was put in `back` entries before the newest one. Bus's thread.
  [[nodiscard]] Entry Newest(std::uint32_t back) const {
    return entries_[(written_.load(std::memory_order_relaxed) - 1 - back) % size];
  }
  /// Takes the oldest entry out of the queue and returns it. `taken` has a bit for each object that has
  /// already changed in this cycle. If the oldest entry belongs to such an object, the entry stays for the
  /// next cycle and nothing is returned. Cycle thread.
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
