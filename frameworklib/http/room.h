#pragma once

#include <atomic>
#include <cstddef>
#include <optional>

/// A limit for the memory that all connections together may take for one purpose, such as the bodies of their
/// requests. So the clients can't use up the program's memory, however many they are. This object only
/// counts. Whoever uses memory for that purpose has to take a share of the room for it. Any thread may call.
class TWFhttpRoom {
 public:
  /// A part of the room. The part is free again once this object is destroyed, which should happen only after
  /// the memory itself was freed.
  class Share {
   public:
    Share() = default;
    Share(Share&& other) noexcept;
    /// Swaps the two parts. What this object held before is given back when `other` is destroyed.
    Share& operator=(Share&& other) noexcept;
    ~Share() { Return(); }

   private:
    friend TWFhttpRoom;
    Share(TWFhttpRoom& room, std::size_t size) : room_(&room), size_(size) {}
    /// Gives this part back to the room.
    void Return();

    TWFhttpRoom* room_ = nullptr;
    std::size_t size_ = 0;
  };

  explicit constexpr TWFhttpRoom(std::size_t size) : size_(size) {}

  /// Returns a share of `size` bytes, or nothing when the other shares leave too little. Half of the room is
  /// kept for clients with a login. A share of up to 64 KiB is always given. A larger share is given in any
  /// case while no other larger share is taken. Otherwise a share that is larger than the room could never be
  /// given.
  [[nodiscard]] std::optional<Share> Take(std::size_t size, bool hasLogin);
  /// Returns a share of `size` bytes even when that exceeds the room. This is meant for a reply that must not
  /// be dropped.
  [[nodiscard]] Share TakeAnyway(std::size_t size);
  /// Returns true when Take would give a share of `size` bytes now.
  [[nodiscard]] bool Has(std::size_t size, bool hasLogin) const { return Fits(size, hasLogin, taken_); }

 private:
  /// Returns true when a share of `size` bytes can be given while `taken` bytes are taken.
  [[nodiscard]] bool Fits(std::size_t size, bool hasLogin, std::size_t taken) const;

  const std::size_t size_;              ///< the size of the whole room, in bytes
  std::atomic<std::size_t> taken_ = 0;  ///< how many bytes all shares above 64 KiB have together
  /// How many bytes were returned to this room since Return last called plat::give_back_free_memory for it.
  std::atomic<std::size_t> returned_ = 0;
};
