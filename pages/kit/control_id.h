#pragma once

#include <string_view>

/// A control's id, with the name by which layout files find it. Stands wherever an id is asked for.
struct ControlId {
  int id;
  std::string_view name;

  constexpr operator int() const { return id; }
  /// For a page that knows the control by another name.
  [[nodiscard]] constexpr ControlId Named(std::string_view other) const { return {id, other}; }
};

/// Controls whose ids follow each other: one for each colour, head, line ... As one id it is the first;
/// as a ControlRange it is all of them.
struct ControlRun : ControlId {
  int count;
  std::string_view memberName;

  /// Counts from 0. Beyond the run lie the ids of other commands, so there it gives the id 0: a control that
  /// the panel skips and logs, and a widget that ignores all.
  [[nodiscard]] constexpr ControlId operator[](int index) const {
    return {index >= 0 && index < count ? id + index : 0, memberName};
  }
  [[nodiscard]] constexpr ControlRun Named(std::string_view other) const {
    return {{id, other}, count, other};
  }
};

/// One id, a whole run, or a range made by FromTo.
struct ControlRange {
  constexpr ControlRange(int id) : first(id), last(id) {}
  constexpr ControlRange(const ControlId& control) : ControlRange(control.id) {}
  constexpr ControlRange(const ControlRun& run) : first(run.id), last(run.id + run.count - 1) {}

  [[nodiscard]] constexpr bool Contains(int id) const { return id >= first && id <= last; }

  int first, last;
};

/// With both ends.
[[nodiscard]] constexpr ControlRange FromTo(int first, int last) {
  ControlRange range(first);
  range.last = last;
  return range;
}
