#include "frameworklib/ui/monitors/recorder.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

#include "platform/clock.h"
#include "platform/number.h"
#include "platform/text.h"

void TWFrecorder::AddTrace(std::string_view name, const Word& data, int minimum, int maximum,
                           bool onRequest) {
  constexpr std::size_t longestName = 31;  // bytes; a longer name is cut
  // This is the distance between the limits as long as neither of them is negative.
  const std::int64_t range = std::llabs(maximum) - std::llabs(minimum);
  Source source{
      {.name = std::string(plat::cut(name, longestName)), .range = range}, &data, minimum, onRequest};
  state_.with([&](State& state) {
    const bool isKnown = std::ranges::count(state.sources, source.name, &Source::name) != 0;
    if (!isKnown && state.sources.size() < maxTraces) state.sources.push_back(std::move(source));
  });
}

void TWFrecorder::RemoveTraces() {
  state_.with([](State& state) {
    state.sources.clear();
    state.tickCount = 0;
  });
}

void TWFrecorder::ToggleVisible(int trace) {
  state_.with([&](State& state) {
    if (trace >= 0 && std::cmp_less(trace, state.sources.size())) state.sources[trace].isVisible ^= true;
  });
}

void TWFrecorder::Sample(int periodMs) {
  Tick tick{.ms = plat::ticks_ms()};
  state_.with([&](State& state) {
    for (std::size_t i = 0; i < state.sources.size(); ++i) {
      const Source& source = state.sources[i];
      // With `onRequest` only the word's present value is shown, so nothing is recorded. A trace without a
      // range has no percent value. Such traces stay at 0.
      if (source.onRequest || source.range == 0) continue;
      const double part = (static_cast<double>(*source.data) - source.minimum) / source.range;
      tick.percent[i] = plat::clamp_to_integer<std::int32_t>(part * 100);
    }
    // The number of this record, counted from 0.
    const std::int64_t number = state.tickCount++;
    // `1000 / periodMs` records make a second. The mark lets the graph draw lines that are a second apart.
    if (number % (1000 / periodMs) == 0) tick.mark = Tick::Mark::wholeSecond;
    // A late record gets the mark `late`, even if a whole second begins with it.
    if (number > 0 && tick.ms - state.ring[(number - 1) % ringSize].ms > 2 * periodMs) {
      tick.mark = Tick::Mark::late;
    }
    state.ring[number % ringSize] = tick;
  });
}

TWFrecorder::Recording TWFrecorder::Copy() const {
  Recording copy;
  copy.ticks.reserve(ringSize);
  state_.with([&](const State& state) {
    // A source is a Trace with further members. Only the Trace is copied, and gets the word's present value.
    for (const Source& source : state.sources) copy.traces.emplace_back(source).now = *source.data;
    // Record n lies at n modulo `ringSize`. The ring holds only the last `ringSize` records.
    for (std::int64_t n = std::max<std::int64_t>(state.tickCount - ringSize, 0); n < state.tickCount; ++n) {
      copy.ticks.push_back(state.ring[n % ringSize]);
    }
  });
  return copy;
}

std::optional<std::int64_t> TWFrecorder::Recording::ValueAt(int trace, int age) const {
  if (trace < 0 || trace >= std::ssize(traces) || age < 0 || age >= std::ssize(ticks)) return std::nullopt;
  return ticks.rbegin()[age].percent[trace] * traces[trace].range / 100;
}
