#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/threads/shared.h"

/// Records up to eight words of the machine for the graph, and keeps the last thousand records. Any thread
/// may call these functions, except that of the automation cycle: a call may take memory, or wait while
/// another thread copies all records.
class TWFrecorder {
 public:
  using Word = plat::Shared<std::int32_t>;
  static constexpr int maxTraces = 8;
  static constexpr int ringSize = 1000;  ///< how many records are kept

  /// Adds a word, which Sample records from now on. The records hold the word in percent: 0 stands for
  /// `minimum`, and 100 for `maximum`. A negative limit gives wrong percentages, because the distance between
  /// the limits is computed as |maximum| - |minimum|. For example, a trace from -100 to 100 stays at 0. The
  /// program's own traces have no negative limits. With `onRequest` the word is not recorded, and only its
  /// present value is shown. Does nothing when a trace of that name exists already, or when there are eight
  /// traces.
  void AddTrace(std::string_view name, const Word& data, int minimum, int maximum, bool onRequest);
  /// Removes all traces with their records. When this function has returned, the words of the traces are not
  /// read any more, so they can be freed.
  void RemoveTraces();
  /// Shows a hidden trace, or hides a visible one.
  void ToggleVisible(int trace);

  /// Takes one record of all traces. `periodMs`, from 1 to 1000, is the time that the caller lets pass
  /// between two records. Only the record's mark depends on this number (see Tick::Mark).
  void Sample(int periodMs);

  /// What the graph shows of a word.
  struct Trace {
    std::string name;
    std::int32_t now = 0;    ///< the present value of the word
    std::int64_t range = 0;  ///< the distance from the trace's minimum (0 percent) to 100 percent
    bool isVisible = true;
  };
  /// One record: the values of all traces at one time.
  struct Tick {
    /// What is special about a record. `wholeSecond` marks every n-th record, where n periods make a second.
    /// `late` marks a record that came more than two periods after the one before it, even if it is an n-th
    /// record.
    enum class Mark : std::uint8_t { none, wholeSecond, late };
    std::int64_t ms = 0;  ///< when the record was taken, on plat::ticks_ms()
    Mark mark = Mark::none;
    /// The value of each trace, in percent of its range. 0 for a trace that is not recorded.
    std::array<std::int32_t, maxTraces> percent{};
  };
  /// A copy of all records, with what is known of their traces.
  struct Recording {
    std::vector<Trace> traces;
    std::vector<Tick> ticks;  ///< the oldest first

    /// Returns by how much a trace's word was above the trace's minimum. With a minimum of 0 that is the
    /// word's value. The result is not exact, because the records hold whole percents. `age` tells which
    /// record counts: 0 is the newest, and 1 the one before it. Returns nothing when there is no such trace
    /// or record.
    [[nodiscard]] std::optional<std::int64_t> ValueAt(int trace, int age) const;
  };
  /// Returns a copy of all records, and of the traces with their present values.
  [[nodiscard]] Recording Copy() const;

 private:
  /// A trace with the word that it records.
  struct Source : Trace {
    const Word* data = nullptr;
    int minimum = 0;
    bool onRequest = false;  ///< the word is not recorded, and only its present value is shown
  };
  struct State {
    std::vector<Source> sources;
    std::array<Tick, ringSize> ring{};  ///< record n lies at n modulo ringSize
    std::int64_t tickCount = 0;         ///< how many records there were since RemoveTraces
  };
  plat::Guarded<State> state_;
};
