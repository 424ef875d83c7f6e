#pragma once

#include <atomic>
#include <cstddef>
#include <optional>

/// Memory that all connections share for what they hold, so that no number of clients can use the program up.
/// Any thread.
class TWFhttpRoom {
 public:
  /// A part of the room, which is free again once this is destroyed. Should outlive the memory it stands for.
  class Share {
   public:
    Share() = default;
    Share(Share&& other) noexcept;
    Share& operator=(Share&& other) noexcept;
    ~Share() { Return(); }

   private:
    friend TWFhttpRoom;
    Share(TWFhttpRoom& room, std::size_t size) : room_(&room), size_(size) {}
    void Return();

    TWFhttpRoom* room_ = nullptr;
    std::size_t size_ = 0;
  };

  explicit constexpr TWFhttpRoom(std::size_t size) : size_(size) {}

  /// None when other shares leave too little. Half of the room is kept for clients with a login. A small
  /// share can always be had, as can the only one.
  [[nodiscard]] std::optional<Share> Take(std::size_t size, bool hasLogin);
  /// Takes a share, however little others leave.
  [[nodiscard]] Share TakeAnyway(std::size_t size);
  /// Whether Take would give that much now.
  [[nodiscard]] bool Has(std::size_t size, bool hasLogin) const { return Fits(size, hasLogin, taken_); }

 private:
  [[nodiscard]] bool Fits(std::size_t size, bool hasLogin, std::size_t taken) const;

  const std::size_t size_;
  std::atomic<std::size_t> taken_ = 0;
  std::atomic<std::size_t> returned_ = 0;  ///< since the program gave free memory back to the system
};
