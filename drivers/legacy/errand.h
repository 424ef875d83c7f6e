#pragma once

#include <atomic>
#include <cstdint>
#include <optional>

/// An exchange with a device that any thread asks of the cycle. The cycle does it once for all who have asked
/// so far; who asks meanwhile gets another.
class Errand {
 public:
  using Ticket = std::uint64_t;

  // Any thread.
  Ticket Ask() { return ++asked_; }
  [[nodiscard]] Ticket Latest() const { return asked_; }
  /// Whether the exchange, or one that was asked for later, has succeeded; none while it is open.
  [[nodiscard]] std::optional<bool> Result(Ticket ticket) const {
    if (answered_ < ticket) return std::nullopt;
    return succeeded_ >= ticket;
  }

  // Cycle thread.
  [[nodiscard]] bool IsOpen() const { return answered_ < asked_; }
  /// `ticket`: what Latest() was before the exchange began.
  void Answer(Ticket ticket, bool done) {
    if (done) succeeded_ = ticket;
    answered_ = ticket;
  }

 private:
  std::atomic<Ticket> asked_ = 0, answered_ = 0, succeeded_ = 0;
};
