#pragma once

#include <atomic>
#include <cstdint>

#include "platform/clock.h"

/// One object's requests to a PLC, each with its answer: the cycle asks, and the receive thread hears.
class MODBUS_EXCHANGE {
 public:
  // Cycle thread.
  /// A refused object rests for a while, so that a PLC that refuses everything is not asked all the time.
  [[nodiscard]] bool IsResting() const {
    constexpr int restMs = 250;
    return WasRefused() && AgeMs() < restMs;
  }
  [[nodiscard]] bool IsUnderWay() const { return state_.load().unanswered != 0; }
  [[nodiscard]] bool WasRefused() const { return state_.load().isRefused; }
  /// Before the request leaves, as its answer may be here at once. One that follows an unanswered one counts
  /// with that.
  void Ask() {
    Change([](State state) {
      if (state.unanswered == 0) return State(false, 1);
      if (state.unanswered < mostCounted) ++state.unanswered;
      state.isRefused = 0;
      return state;
    });
  }
  /// For a request that did not leave.
  void TakeBack() { Answer(false); }
  /// For a new connection.
  void Reset() { state_ = State(); }
  /// Counts the wait from now on.
  void Renew() {
    Change([](State state) { return State(state.isRefused, state.unanswered); });
  }

  // Receive thread.
  void Answer(bool isRefusal) {
    Change([isRefusal](State state) {
      if (state.unanswered <= 1) return state.unanswered == 0 ? state : State(isRefusal, 0);
      --state.unanswered;
      state.isRefused = isRefusal;
      return state;
    });
  }
  /// Of the first request that is unanswered.
  [[nodiscard]] bool IsOverdue(std::int64_t limitMs) const { return IsUnderWay() && AgeMs() >= limitMs; }

 private:
  static constexpr std::uint64_t mostCounted = 127;

  /// In one word, so that each thread sees all of it change together.
  struct State {
    State() = default;
    State(bool refused, std::uint64_t count) : isRefused(refused), unanswered(count) {}

    std::uint64_t since : 56 = static_cast<std::uint64_t>(plat::ticks());
    std::uint64_t isRefused : 1 = 0;
    std::uint64_t unanswered : 7 = 0;
  };

  void Change(auto&& to) {
    State state = state_;
    while (!state_.compare_exchange_weak(state, to(state))) {
    }
  }
  [[nodiscard]] std::int64_t AgeMs() const {
    return (plat::ticks() - static_cast<std::int64_t>(state_.load().since)) / plat::ticks_per_ms;
  }

  std::atomic<State> state_;
};
