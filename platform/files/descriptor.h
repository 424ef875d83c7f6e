#pragma once

#include <utility>

namespace plat {

/// Owns one file descriptor of the system, and closes it when the object is destroyed.
class Descriptor {
 public:
  Descriptor() = default;
  explicit Descriptor(int fd) : fd_(fd) {}
  Descriptor(Descriptor&& other) noexcept : fd_(std::exchange(other.fd_, -1)) {}
  /// Swaps the two descriptors. So the descriptor that this object had is closed when `other` is destroyed.
  Descriptor& operator=(Descriptor&& other) noexcept {
    std::swap(fd_, other.fd_);
    return *this;
  }
  ~Descriptor() { close(); }

  [[nodiscard]] int get() const { return fd_; }
  [[nodiscard]] explicit operator bool() const { return fd_ >= 0; }
  /// Closes the descriptor now, if there is one.
  void close();

 private:
  int fd_ = -1;  ///< -1 when this object owns none
};

}  // namespace plat
