#pragma once

#include <atomic>
#include <cstdint>
#include <optional>

#include "platform/clock.h"

/// One object's requests to a PLC, each with its answer: the cycle asks, and the receive thread hears. The
/// device numbers the requests of all its objects, in their order.
class MODBUS_EXCHANGE {
 public:
  using Number = std::uint16_t;

  // Cycle thread.
  /// A refused object rests for a while, so that a PLC that refuses everything is not asked all the time.
  [[nodiscard]] bool IsResting() const {
    constexpr int restMs = 250;
    return WasRefused() && AgeMs() < restMs;
  }
  [[nodiscard]] bool IsUnderWay() const { return state_.load().unanswered != 0; }
  /// Whether the last request was refused, or was lost.
  [[nodiscard]] bool WasRefused() const { return state_.load().isRefused; }
  /// To be called before the request leaves, as its answer may be here at once. The time of a request that
  /// follows an unanswered one is counted from that one on.
  void Ask(Number number) {
    Change([number](State state) {
      if (state.unanswered == 0) return State(false, 1, number);
      if (state.unanswered < mostCounted) ++state.unanswered;
      state.isRefused = 0;
      state.last = number;
      return state;
    });
  }
  /// Takes Ask() back, when the request could not be sent.
  void TakeBack() { (void)Answer(false); }
  /// Forgets all requests, as a new connection begins without any.
  void Reset() { state_ = State(); }
  /// Counts the wait from now on.
  void Renew() {
    Change([](State state) { return State(state.isRefused, state.unanswered, state.last); });
  }

  // Receive thread.
  /// The number of the request that was answered; none when it may be any of several, as the first answer can
  /// be a late one.
  std::optional<Number> Answer(bool isRefusal) {
    const State before = Change([isRefusal](State state) {
      if (state.unanswered <= 1) return state.unanswered == 0 ? state : State(isRefusal, 0, state.last);
      --state.unanswered;
      state.isRefused = isRefusal;
      return state;
    });
    return before.unanswered == 1 ? std::optional<Number>(before.last) : std::nullopt;
  }
  /// Counts this object's requests as lost, and is true, if they came before the request `answered` of
  /// another object: the PLC takes one request after the other. A loss is a refusal that dates from the lost
  /// request, so the object's rest is mostly over.
  bool LoseThoseBefore(Number answered) {
    const auto isLost = [answered](State state) {
      return state.unanswered != 0 && static_cast<std::int16_t>(answered - state.last) > 0;
    };
    return isLost(Change([&](State state) {
      if (isLost(state)) {
        state.isRefused = 1;
        state.unanswered = 0;
      }
      return state;
    }));
  }
  /// Whether the first unanswered request has waited for `limitMs`.
  [[nodiscard]] bool IsOverdue(std::int64_t limitMs) const { return IsUnderWay() && AgeMs() >= limitMs; }

 private:
  static constexpr std::uint64_t mostCounted = 127;

  /// In one word, so that each thread sees all of it change together.
  struct State {
    State() = default;
    State(bool refused, std::uint64_t count, Number number)
        : last(number), isRefused(refused), unanswered(count) {}

    std::uint64_t sinceMs : 40 = static_cast<std::uint64_t>(plat::ticks_ms());
    std::uint64_t last : 16 = 0;
    std::uint64_t isRefused : 1 = 0;
    std::uint64_t unanswered : 7 = 0;
  };

  /// Returns the state before.
  State Change(auto&& to) {
    State state = state_;
    while (!state_.compare_exchange_weak(state, to(state))) {
    }
    return state;
  }
  [[nodiscard]] std::int64_t AgeMs() const {
    return plat::ticks_ms() - static_cast<std::int64_t>(state_.load().sinceMs);
  }

  std::atomic<State> state_;
};
