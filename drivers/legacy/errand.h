#pragma once

#include <atomic>
#include <cstdint>
#include <optional>

/// An exchange with a device that other threads leave to the automation cycle, such as a reading of its
/// encoders. The cycle does the exchange once for all who have asked for it so far. Whoever asks while the
/// exchange is under way gets the next one.
class Errand {
 public:
  /// The number of a request. Each request has a higher number than those before it.
  using Ticket = std::uint64_t;

  // Any thread may call these functions.
  /// Asks for the exchange. Returns the ticket with which the result can be asked for.
  Ticket Ask() { return ++asked_; }
  /// Returns the ticket of the newest request; 0 when nobody has asked yet.
  [[nodiscard]] Ticket Latest() const { return asked_; }
  /// Returns nothing while the exchange for this ticket is still to be done. Afterwards returns true when
  /// that exchange or a later one has succeeded, else false.
  [[nodiscard]] std::optional<bool> Result(Ticket ticket) const {
    if (answered_ < ticket) return std::nullopt;
    return succeeded_ >= ticket;
  }

  // These functions are for the thread that does the exchange. That is the cycle, or the thread that connects
  // the buses.
  /// Returns true while an exchange is asked for and not done yet.
  [[nodiscard]] bool IsOpen() const { return answered_ < asked_; }
  /// Ends all requests up to `ticket` with this result. `ticket` has to be the value of Latest() from before
  /// the exchange began, because a request that has come since then needs another exchange.
  void Answer(Ticket ticket, bool hasSucceeded) {
    // Result reads `succeeded_` as soon as `answered_` has reached the ticket. So `answered_` is changed
    // last.
    if (hasSucceeded) succeeded_ = ticket;
    answered_ = ticket;
  }

 private:
  /// Three tickets: that of the newest request, that of the newest request whose exchange is over, and that
  /// of the newest request whose exchange has succeeded.
  std::atomic<Ticket> asked_ = 0, answered_ = 0, succeeded_ = 0;
};
