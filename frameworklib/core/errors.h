#pragma once

#include <array>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "platform/threads/mutex.h"

/// Something that errors can belong to, such as a driver with its axes. Registered texts and raised errors
/// keep copies of its id and names.
class TWFerrorUnit {
 public:
  /// Stands for every unit when a text is registered.
  static const TWFerrorUnit* const any;

  virtual ~TWFerrorUnit() = default;
  /// Returns the number that stands for the unit in the registry and in the identification of an error.
  [[nodiscard]] virtual int ErrorUnitId() const = 0;
  // The names appear in the error's message, as "NAME unit" or "NAME axis".
  [[nodiscard]] virtual std::string ErrorUnitName() const = 0;
  [[nodiscard]] virtual std::string ErrorAxisName(int axis) const = 0;
};

// Values of TWFerrorDef::unit and TWFerrorDef::axis. Those for "any" are only for registered texts, which
// then hold for every unit or axis.
inline constexpr int errorNoUnit = 0;
inline constexpr int errorAnyUnit = -1;
inline constexpr int errorNoAxis = -1;
inline constexpr int errorAnyAxis = -2;

// Two bits of an error's flags. The other bits are in error_flags.h.
inline constexpr unsigned errorContinueButton = 0x20;  ///< the error's box has a button to go on
inline constexpr unsigned errorHexSubCodes = 0x10000;  ///< TWFerrorEvent::idText has hexadecimal sub-codes

/// The code of an error that shows the text which comes with it, and nothing else.
inline constexpr int errorMessage = 900;

/// An entry of the error registry: a text, and the errors that it is for. Whoever raises an error describes
/// it in the same form.
struct TWFerrorDef {
  int unit = errorNoUnit;
  std::string unitName;
  int axis = errorNoAxis;
  std::string axisName;
  int code = 0;
  int sub1 = 0, sub2 = 0, sub3 = 0;  ///< sub-codes, which tell the error more exactly; 0: none
  /// In an entry of the registry `text` is the template of the message. Its placeholders are $1, $2 and $3
  /// for the sub-codes, $c for the code, $i or $e for the identification, $m for the custom text, $u for the
  /// unit, $a for the axis, and $d for unit and axis. In a request to raise an error `text` is the custom
  /// text: what the caller adds to the message.
  std::string text;
  unsigned flags = 0;
};

/// A raised error. Here `text` is the whole message, in which the texts to translate still stand in angle
/// brackets.
struct TWFerrorEvent : TWFerrorDef {
  std::string idText;  ///< code, unit, axis and sub-codes, as in "#514,U3:0,1"
};

/// The registry of error texts, and the functions that raise errors. The message of a raised error is made
/// from the registered text that fits best. Then SetError lets the application react, and the main panel
/// shows the error. Part of the application object. Any thread may register and raise errors.
///
/// The automation cycle raises errors too. This takes it some microseconds: for a little memory, for a search
/// in the registry under its lock, and for SetError. That is short enough for a single event, but not for
/// every cycle. So an error is raised when a fault begins, and not again while the fault lasts.
class TWFerrors {
 public:
  virtual ~TWFerrors() = default;

  /// Adds an entry to the registry, or replaces the one with the same unit, axis, code and sub-codes.
  void RegisterText(TWFerrorDef entry);

  /// Returns the event that a raised error leads to, with the message and flags of the entry that fits best.
  /// With `describe` the request is itself an entry, which is to be shown in a list. The message then has
  /// placeholders such as "[Unit]" for what only a raised error can tell. Without `describe` the caller can
  /// look at the event before it raises the error with RaiseEvent.
  [[nodiscard]] std::unique_ptr<TWFerrorEvent> BuildErrorEvent(const TWFerrorDef& request,
                                                               bool describe) const;

  /// Raises an error that belongs to no unit. For the errors of a driver, TWFdrv has functions of its own.
  /// `text` is the custom text, which is added to the registered message. Returns true when the event was
  /// posted to the panel, and false when SetError has kept it back. The three functions below are for errors
  /// with fewer sub-codes.
  bool RaiseError(int code, int sub1, int sub2, int sub3, std::string_view text);
  bool RaiseErrorArg(int code, int sub1, std::string_view text) { return RaiseError(code, sub1, 0, 0, text); }
  bool RaiseErrorArgs(int code, int sub1, int sub2, std::string_view text) {
    return RaiseError(code, sub1, sub2, 0, text);
  }
  bool RaiseErrorText(int code, std::string_view text) { return RaiseError(code, 0, 0, 0, text); }
  /// Raises an error that is no reason to stop or pause the machine.
  bool RaiseNotice(int code, std::string_view text);
  /// Raises an error whose event the caller has built. First SetError lets the application react to the
  /// event. Then the event is posted to the main panel, which shows it, unless SetError has returned false.
  /// Returns true when the event was posted.
  bool RaiseEvent(std::unique_ptr<TWFerrorEvent> event);
  /// Returns the event that RaiseError would build, without raising the error.
  [[nodiscard]] TWFerrorEvent DescribeError(int code, int sub1, int sub2, int sub3,
                                            std::string_view text) const;

  /// Returns a list of all registered errors, sorted by code. Each entry has its identification and its
  /// message in the operator's language, and ends with `lineEnd`. In the messages placeholders such as
  /// "[Unit]" stand for a unit or axis that the entry leaves open, and for the text that whoever raises the
  /// error can add.
  [[nodiscard]] std::string DescribeErrors(std::string_view lineEnd) const;
  /// Writes the list of DescribeErrors to the file "errors (MACHINE).txt" in the working folder. The panel
  /// calls this when somebody presses F11.
  void DumpErrors() const;

  /// Called for every raised error, on the thread that raises it, so that the application can react. Returns
  /// true when the event is to be posted to the panel.
  virtual bool SetError(const TWFerrorEvent& /*event*/) { return true; }

 private:
  using Entry = std::shared_ptr<const TWFerrorDef>;
  /// Returns the entry of the registry that fits a raised error best, or null when none fits.
  [[nodiscard]] Entry Find(const TWFerrorDef& request) const;

  /// Guards the two members below.
  mutable plat::Mutex mutex_;
  std::vector<Entry> entries_;
  /// The index in `entries_` of each entry, by its unit, axis, code and three sub-codes.
  std::map<std::array<int, 6>, std::size_t> places_;
};

/// Registers the text of an error in the application's registry. `unit` is null for an error without a unit,
/// and TWFerrorUnit::any for the errors of every unit. `axis` is the index of one of the unit's axes,
/// errorNoAxis or errorAnyAxis. The three functions below are for errors with fewer sub-codes.
void ERR_RegisterText(const TWFerrorUnit* unit, int axis, int code, int sub1, int sub2, int sub3,
                      std::string_view text, unsigned flags);
inline void ERR_RegisterAxis2(const TWFerrorUnit* unit, int axis, int code, int sub1, int sub2,
                              std::string_view text, unsigned flags) {
  ERR_RegisterText(unit, axis, code, sub1, sub2, 0, text, flags);
}
inline void ERR_RegisterAxis1(const TWFerrorUnit* unit, int axis, int code, int sub1, std::string_view text,
                              unsigned flags) {
  ERR_RegisterText(unit, axis, code, sub1, 0, 0, text, flags);
}
inline void ERR_RegisterAxis(const TWFerrorUnit* unit, int axis, int code, std::string_view text,
                             unsigned flags) {
  ERR_RegisterText(unit, axis, code, 0, 0, 0, text, flags);
}

/// Registers the text of an error that belongs to no unit. The three functions below are for errors with
/// fewer sub-codes.
inline void ERR_Register3(int code, int sub1, int sub2, int sub3, std::string_view text, unsigned flags) {
  ERR_RegisterText(nullptr, errorNoAxis, code, sub1, sub2, sub3, text, flags);
}
inline void ERR_Register2(int code, int sub1, int sub2, std::string_view text, unsigned flags) {
  ERR_Register3(code, sub1, sub2, 0, text, flags);
}
inline void ERR_Register1(int code, int sub1, std::string_view text, unsigned flags) {
  ERR_Register3(code, sub1, 0, 0, text, flags);
}
inline void ERR_Register(int code, std::string_view text, unsigned flags) {
  ERR_Register3(code, 0, 0, 0, text, flags);
}

/// Returns the event that this error would lead to, with its message and flags from the application's
/// registry. Does not raise the error.
[[nodiscard]] TWFerrorEvent ERR_Describe(int code, int sub1, int sub2, int sub3, std::string_view text);
