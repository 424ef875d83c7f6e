#pragma once

#include <atomic>
#include <cstdint>

#include "platform/clock.h"

/// One object's requests to a PLC, each with its answer: the cycle asks, and the receive thread hears.
class MODBUS_EXCHANGE {
 public:
  // Cycle thread.
  /// Also false for a while after a refusal, so that a PLC that refuses everything is not asked all the time.
  [[nodiscard]] bool MayAsk() const {
    constexpr int restMs = 250;
    const State state = StateOf(word_);
    return state == State::idle || (state == State::refused && AgeMs() >= restMs);
  }
  [[nodiscard]] bool IsUnderWay() const { return StateOf(word_) == State::asked; }
  [[nodiscard]] bool WasRefused() const { return StateOf(word_) == State::refused; }
  /// Before the request leaves, as its answer may be here at once.
  void Ask() { Enter(State::asked); }
  /// For a request that did not leave, and for a new connection.
  void Reset() { Enter(State::idle); }
  /// Counts the wait from now on.
  void Renew() {
    if (IsUnderWay()) Ask();
  }

  // Receive thread.
  void Answer(bool isRefusal) {
    if (IsUnderWay()) Enter(isRefusal ? State::refused : State::idle);
  }
  [[nodiscard]] bool IsOverdue(std::int64_t limitMs) const { return IsUnderWay() && AgeMs() >= limitMs; }

 private:
  enum class State : std::uint8_t { idle, asked, refused };
  static constexpr int stateBits = 2;

  [[nodiscard]] static State StateOf(std::int64_t word) {
    return static_cast<State>(word & ((1 << stateBits) - 1));
  }
  [[nodiscard]] std::int64_t AgeMs() const {
    return (plat::ticks() - (word_ >> stateBits)) / plat::ticks_per_ms;
  }
  void Enter(State state) { word_ = plat::ticks() << stateBits | static_cast<std::int64_t>(state); }

  /// The state and since when, in one word: each thread sees both change together.
  std::atomic<std::int64_t> word_ = 0;
};
