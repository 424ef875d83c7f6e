#pragma once

#include <atomic>
#include <cstdint>
#include <optional>

#include "platform/clock.h"

/// Keeps account of the requests that a PLC got for one of its objects, and of their answers. The cycle sends
/// the requests, and the device's receive thread takes the answers. The device numbers the requests of all
/// its objects in the order in which they are sent.
class MODBUS_EXCHANGE {
 public:
  using Number = std::uint16_t;

  // These functions are for the cycle, and for the thread that connects the PLC while no cycle runs.
  /// Returns true for a short time after a request was refused or got lost. The cycle then sends no request
  /// for the object, so that a PLC that refuses everything is not asked all the time.
  [[nodiscard]] bool IsResting() const {
    constexpr int restMs = 250;
    return WasRefused() && AgeMs() < restMs;
  }
  /// Returns true while a request waits for its answer.
  [[nodiscard]] bool IsUnderWay() const { return state_.load().unanswered != 0; }
  /// Returns true when the last request was refused or got lost.
  [[nodiscard]] bool WasRefused() const { return state_.load().isRefused; }
  /// To be called before a request is sent, because its answer may arrive at once. When an earlier request is
  /// still unanswered, the time of the wait goes on from that request.
  void NoteRequest(Number number) {
    Change([number](State state) {
      // A new State lets the wait begin now. The old one keeps the time of the earlier request.
      if (state.unanswered == 0) return State(false, 1, number);
      // The count must fit its field in State.
      if (state.unanswered < mostCounted) ++state.unanswered;
      state.isRefused = 0;
      state.last = number;
      return state;
    });
  }
  /// Takes the last NoteRequest back. To be called when that request could not be sent.
  void TakeRequestBack() { (void)NoteAnswer(false); }
  /// Forgets all requests. To be called for a new connection, and for a lost PLC, because nobody takes its
  /// answers any more.
  void Reset() { state_ = State(); }
  /// Lets the wait for the answer begin anew. To be called when the receive thread starts, because nobody has
  /// taken answers before.
  void RestartWait() {
    Change([](State state) { return State(state.isRefused, state.unanswered, state.last); });
  }

  // These functions are for the receive thread.
  /// To be called when an answer has arrived. Returns the number of the answered request. Returns nothing
  /// when no request was unanswered. Also returns nothing when several were, because the answer may be a late
  /// one to any of them.
  std::optional<Number> NoteAnswer(bool isRefusal) {
    const State before = Change([isRefusal](State state) {
      // Without an unanswered request the answer changes nothing. The answer to the only unanswered request
      // begins a new State, so that the rest after a refusal (see IsResting) is counted from now.
      if (state.unanswered <= 1) return state.unanswered == 0 ? state : State(isRefusal, 0, state.last);
      --state.unanswered;
      state.isRefused = isRefusal;
      return state;
    });
    return before.unanswered == 1 ? std::optional<Number>(before.last) : std::nullopt;
  }
  /// Counts this object's requests as lost if they were all sent before the request `answered`, which was for
  /// another object. The PLC takes one request after the other, so it will not answer them any more. Returns
  /// true when requests were lost. The object then counts as refused from the time at which they were sent,
  /// so its rest (IsResting) is mostly over already.
  bool LoseRequestsBefore(Number answered) {
    // The numbers begin at 0 again after the highest one. So the sign of the difference tells which request
    // came first.
    const auto isLost = [answered](State state) {
      return state.unanswered != 0 && static_cast<std::int16_t>(answered - state.last) > 0;
    };
    // Change returns the state from before the change, which tells whether there were such requests.
    return isLost(Change([&](State state) {
      if (isLost(state)) {
        state.isRefused = 1;
        state.unanswered = 0;
      }
      return state;
    }));
  }
  /// Returns true when the object has had unanswered requests for `limitMs` without a break.
  [[nodiscard]] bool IsOverdue(std::int64_t limitMs) const { return IsUnderWay() && AgeMs() >= limitMs; }

 private:
  static constexpr std::uint64_t mostCounted = 127;  ///< the highest value of State::unanswered

  /// All that is kept of the requests. It fits into one word, so that a thread never sees one part changed
  /// and another part not yet.
  struct State {
    // Each new State begins with the present time in `sinceMs`.
    State() = default;
    State(bool refused, std::uint64_t count, Number number)
        : last(number), isRefused(refused), unanswered(count) {}

    /// The time from which the wait for an answer or the rest after a refusal is counted, on
    /// plat::ticks_ms().
    std::uint64_t sinceMs : 40 = static_cast<std::uint64_t>(plat::ticks_ms());
    std::uint64_t last : 16 = 0;       ///< the number of the last request
    std::uint64_t isRefused : 1 = 0;   ///< the last request was refused or got lost
    std::uint64_t unanswered : 7 = 0;  ///< how many requests wait for an answer
  };

  /// Replaces the state by what `to` makes of it, and returns the state before.
  State Change(auto&& to) {
    State state = state_;
    // When the other thread has changed the state meanwhile, `state` gets the new one, and `to` is called
    // again.
    while (!state_.compare_exchange_weak(state, to(state))) {
    }
    return state;
  }
  /// Returns the time since `sinceMs`.
  [[nodiscard]] std::int64_t AgeMs() const {
    return plat::ticks_ms() - static_cast<std::int64_t>(state_.load().sinceMs);
  }

  std::atomic<State> state_;
};
