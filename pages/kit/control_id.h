#pragma once

#include <string_view>

/// The id of a control, and the name by which layout files find the control. Can be used wherever a plain id
/// is asked for.
struct ControlId {
  int id;
  std::string_view name;

  constexpr operator int() const { return id; }
  /// Returns the same id with another name, for a page whose layout file knows the control by that name.
  [[nodiscard]] constexpr ControlId Named(std::string_view other) const { return {id, other}; }
};

/// A run of controls whose ids follow each other, such as one control for each colour, head or line. Where a
/// single id is asked for, the run stands for its first control. Where a ControlRange is asked for, it stands
/// for all its controls.
struct ControlRun : ControlId {
  int count;
  /// The name that operator[] gives to every control of the run. Layout files tell these controls apart by
  /// their ids.
  std::string_view memberName;

  /// Returns the control at the place `index` of the run, counted from 0. For an index outside the run,
  /// returns a control with the id 0, because the ids there belong to other controls. The panel leaves out
  /// such a control and notes that in the log, and the widget with the id 0 ignores all calls.
  [[nodiscard]] constexpr ControlId operator[](int index) const {
    return {index >= 0 && index < count ? id + index : 0, memberName};
  }
  /// Returns the same run with another name, which each of its controls gets too.
  [[nodiscard]] constexpr ControlRun Named(std::string_view other) const {
    return {{id, other}, count, other};
  }
};

/// Ids that follow each other, from `first` to `last`, which both belong to the range. A single id and a
/// whole run of controls convert to a range by themselves. FromTo makes a range of any two ids.
struct ControlRange {
  constexpr ControlRange(int id) : first(id), last(id) {}
  constexpr ControlRange(const ControlId& control) : ControlRange(control.id) {}
  constexpr ControlRange(const ControlRun& run) : first(run.id), last(run.id + run.count - 1) {}

  [[nodiscard]] constexpr bool Contains(int id) const { return id >= first && id <= last; }

  int first, last;
};

/// Returns the range from `first` to `last`, which both belong to it.
[[nodiscard]] constexpr ControlRange FromTo(int first, int last) {
  ControlRange range(first);
  range.last = last;
  return range;
}
