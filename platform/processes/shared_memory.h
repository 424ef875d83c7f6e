#pragma once

#include <atomic>
#include <concepts>
#include <cstddef>
#include <span>
#include <string_view>
#include <utility>

namespace plat {

/// Windows' numbers for why an area cannot be had.
inline constexpr int error_area_not_found = 2;
inline constexpr int error_area_not_permitted = 5;  ///< also for an area that strangers may write
inline constexpr int error_area_no_memory = 8;
inline constexpr int error_area_too_small = 122;
inline constexpr int error_area_bad_name = 123;
inline constexpr int error_area_not_locked = 1453;

/// A named area of memory that programs of one user or group share. It is locked into memory, so the
/// automation cycle may use it. The setting `shared_memory_prefix` comes before every name.
///
/// An area stays until it is removed or the computer restarts, since nobody can tell whether another program
/// still uses it. What lies beyond its end reads 0 and takes no value. Any thread may read and write while
/// none opens or closes.
class SharedMemory {
 public:
  SharedMemory() = default;
  SharedMemory(SharedMemory&& other) noexcept : bytes_(std::exchange(other.bytes_, {})) {}
  SharedMemory& operator=(SharedMemory&& other) noexcept {
    std::swap(bytes_, other.bytes_);
    return *this;
  }
  ~SharedMemory() { close(); }

  // Each returns 0 or an error number, and closes what was open before.
  /// Opens all of an existing area, which must have at least that size.
  [[nodiscard]] int open(std::string_view name, std::size_t least_size = 0);
  /// Like open(), but makes a missing area, full of zeros and with mode 0660.
  [[nodiscard]] int open_or_create(std::string_view name, std::size_t size);
  void close();
  /// Takes the name away. Whoever has the area open keeps it.
  static void remove(std::string_view name);

  [[nodiscard]] bool is_open() const { return !bytes_.empty(); }
  [[nodiscard]] std::size_t size() const { return bytes_.size(); }

  // load() and store() move a number in one piece; its offset is a multiple of its size. Whoever loads it
  // sees all that was written before the store.
  template <std::unsigned_integral T>
  [[nodiscard]] T load(std::size_t offset) const {
    T* const number = place_of<T>(offset);
    return number != nullptr ? std::atomic_ref(*number).load(std::memory_order_acquire) : 0;
  }
  template <std::unsigned_integral T>
  void store(std::size_t offset, T value) {
    if (T* const number = place_of<T>(offset))
      std::atomic_ref(*number).store(value, std::memory_order_release);
  }

  // Byte by byte.
  void read(std::size_t offset, std::span<std::byte> bytes) const;
  void write(std::size_t offset, std::span<const std::byte> bytes);
  /// Sets the first bytes to 0.
  void clear(std::size_t count);

 private:
  template <class T>
  [[nodiscard]] T* place_of(std::size_t offset) const {
    const bool fits = offset % sizeof(T) == 0 && offset < size() && sizeof(T) <= size() - offset;
    return fits ? reinterpret_cast<T*>(bytes_.data() + offset) : nullptr;
  }
  [[nodiscard]] int map(int descriptor, std::size_t size);

  std::span<std::byte> bytes_;
};

}  // namespace plat
