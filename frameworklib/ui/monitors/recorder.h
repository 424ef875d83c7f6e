#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/threads/shared.h"

/// The values that the graph watches, and their last samples. Any thread but the automation cycle.
class TWFrecorder {
 public:
  using Word = plat::Shared<std::int32_t>;
  static constexpr int maxTraces = 8;
  static constexpr int ringSize = 1000;

  /// Ignores a name that is there already, and a ninth trace.
  void AddTrace(std::string_view name, const Word& data, int minimum, int maximum, bool onRequest);
  /// Removes the traces with their samples. Their words are not read any more once it has returned.
  void RemoveTraces();
  void ToggleVisible(int trace);

  /// Samples the traces once. `periodMs`: the time between two samples.
  void Sample(int periodMs);

  struct Trace {
    std::string name;
    std::int32_t now = 0;  ///< as its word has it
    std::int64_t range = 0;
    bool isVisible = true;
  };
  struct Tick {
    enum class Mark : std::uint8_t { none, wholeSecond, late };
    std::int64_t ms = 0;  ///< on plat::ticks_ms()
    Mark mark = Mark::none;
    std::array<std::int32_t, maxTraces> percent{};
  };
  struct Recording {
    std::vector<Trace> traces;
    std::vector<Tick> ticks;  ///< the oldest first

    /// A trace's value `age` ticks before the newest, in its own unit; none where there is no sample.
    [[nodiscard]] std::optional<std::int64_t> ValueAt(int trace, int age) const;
  };
  [[nodiscard]] Recording Copy() const;

 private:
  struct Source : Trace {
    const Word* data = nullptr;
    int minimum = 0;
    bool onRequest = false;
  };
  struct State {
    std::vector<Source> sources;
    std::array<Tick, ringSize> ring{};  ///< tick n lies at n modulo ringSize
    std::int64_t tickCount = 0;
  };
  plat::Guarded<State> state_;
};
