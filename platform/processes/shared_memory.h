#pragma once

#include <atomic>
#include <concepts>
#include <cstddef>
#include <span>
#include <string_view>
#include <utility>

namespace plat {

/// The errors for an area of shared memory that can't be opened or made. Their numbers are those that Windows
/// gives them.
inline constexpr int error_area_not_found = 2;
inline constexpr int error_area_not_permitted = 5;  ///< also for an area that other users may write
inline constexpr int error_area_no_memory = 8;
inline constexpr int error_area_too_small = 122;
inline constexpr int error_area_bad_name = 123;
inline constexpr int error_area_not_locked = 1453;

/// A named area of memory that programs of one user or group share. It is locked into memory, so the
/// automation cycle never has to wait for it. The system knows an area by the text of the setting
/// `shared_memory_prefix`, followed by the area's name.
///
/// An area stays until it is removed or the computer restarts, because nobody can tell whether another
/// program still uses it. Beyond the end of the area every number reads as 0, and writing does nothing. Any
/// thread may read and write, as long as no thread opens or closes the area.
class SharedMemory {
 public:
  SharedMemory() = default;
  SharedMemory(SharedMemory&& other) noexcept : bytes_(std::exchange(other.bytes_, {})) {}
  SharedMemory& operator=(SharedMemory&& other) noexcept {
    std::swap(bytes_, other.bytes_);
    return *this;
  }
  ~SharedMemory() { close(); }

  /// Opens an existing area in its full size. An area of less than `least_size` bytes is refused. Closes the
  /// area that was open before. Returns 0 or one of the errors above.
  [[nodiscard]] int open(std::string_view name, std::size_t least_size = 0);
  /// Does the same as open(), but makes the area when it is missing. A new area has `size` bytes, which are
  /// all 0, and only its user and group may read and write it.
  [[nodiscard]] int open_or_create(std::string_view name, std::size_t size);
  void close();
  /// Removes the area's name, so that nobody can open the area any more. Whoever has it open can go on using
  /// it.
  static void remove(std::string_view name);

  [[nodiscard]] bool is_open() const { return !bytes_.empty(); }
  [[nodiscard]] std::size_t size() const { return bytes_.size(); }

  // load() and store() move a number in one piece, so no other program sees half of a change. `offset` counts
  // in bytes and has to be a multiple of the number's size. Whoever loads a number also sees all that was
  // written before that number was stored.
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

  // read() and write() move bytes one by one. So another program may see some bytes new and others still old.
  void read(std::size_t offset, std::span<std::byte> bytes) const;
  void write(std::size_t offset, std::span<const std::byte> bytes);
  /// Sets the first `count` bytes to 0.
  void clear(std::size_t count);

 private:
  /// Returns the place of a number, or null when the number would reach beyond the area's end, or `offset` is
  /// no multiple of its size.
  template <class T>
  [[nodiscard]] T* place_of(std::size_t offset) const {
    const bool fits = offset % sizeof(T) == 0 && offset < size() && sizeof(T) <= size() - offset;
    return fits ? reinterpret_cast<T*>(bytes_.data() + offset) : nullptr;
  }
  /// Brings the area behind `descriptor` into the memory of this process, and locks it there. Returns 0 or
  /// one of the errors above.
  [[nodiscard]] int map(int descriptor, std::size_t size);

  std::span<std::byte> bytes_;
};

}  // namespace plat
