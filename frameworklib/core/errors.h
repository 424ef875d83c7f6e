#pragma once

#include <array>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "platform/threads/mutex.h"

/// Something that errors can belong to: a driver with its axes. Its id and names are copied.
class TWFerrorUnit {
 public:
  /// Stands for every unit where texts are registered.
  static const TWFerrorUnit* const any;

  virtual ~TWFerrorUnit() = default;
  [[nodiscard]] virtual int ErrorUnitId() const = 0;
  [[nodiscard]] virtual std::string ErrorUnitName() const = 0;
  [[nodiscard]] virtual std::string ErrorAxisName(int axis) const = 0;
};

inline constexpr int errorNoUnit = 0;
inline constexpr int errorAnyUnit = -1;  ///< registration only
inline constexpr int errorNoAxis = -1;
inline constexpr int errorAnyAxis = -2;  ///< registration only

/// Bits of an error's flags that the registry itself reads or gives; all others belong to the receivers.
inline constexpr unsigned errorContinueButton = 0x20;
inline constexpr unsigned errorHexSubCodes = 0x10000;

/// The error that shows its custom text and nothing else.
inline constexpr int errorMessage = 900;

/// An entry of the error registry, and also the request for an event.
struct TWFerrorDef {
  int unit = errorNoUnit;
  std::string unitName;
  int axis = errorNoAxis;
  std::string axisName;
  int code = 0;
  int sub1 = 0, sub2 = 0, sub3 = 0;
  std::string text;  ///< the template; in a request the custom text
  unsigned flags = 0;
};

/// A raised error: `text` is the whole message with its translation keys.
struct TWFerrorEvent : TWFerrorDef {
  std::string idText;  ///< code, unit, axis and sub-codes, as in "#514,U3:0,1"
};

/// The error registry and the road of a raised error: built from the best-fitting text, offered to the
/// application's hook, posted to the main panel. Part of the application object. Any thread may register and
/// raise.
///
/// The automation cycle raises errors too. There an error costs some allocations, a walk over the registry
/// under a lock that nobody holds longer than such a walk, and whatever the hook does: microseconds, right
/// for an event, too much for every cycle. Raise when a fault begins, not while it lasts.
class TWFerrors {
 public:
  virtual ~TWFerrors() = default;

  /// Adds a text, or replaces the one with the same unit, axis, code and sub-codes.
  void RegisterText(TWFerrorDef entry);

  /// The event of a request, worded by the entry that fits best. `describe`: the request is itself an entry
  /// to be shown, with visible placeholders for what only a raised error knows.
  [[nodiscard]] std::unique_ptr<TWFerrorEvent> BuildErrorEvent(const TWFerrorDef& request,
                                                               bool describe) const;

  /// Returns true when the event was posted to the panel.
  bool RaiseError(int code, int sub1, int sub2, int sub3, std::string_view text);
  bool RaiseErrorArg(int code, int sub1, std::string_view text) { return RaiseError(code, sub1, 0, 0, text); }
  bool RaiseErrorArgs(int code, int sub1, int sub2, std::string_view text) {
    return RaiseError(code, sub1, sub2, 0, text);
  }
  bool RaiseErrorText(int code, std::string_view text) { return RaiseError(code, 0, 0, 0, text); }
  /// Raises an error that is no reason to stop or pause the machine.
  bool RaiseNotice(int code, std::string_view text);
  /// Offers an event that was built elsewhere to the hook and posts it.
  bool RaiseEvent(std::unique_ptr<TWFerrorEvent> event);
  /// The event that RaiseError would build, neither offered nor posted.
  [[nodiscard]] TWFerrorEvent DescribeError(int code, int sub1, int sub2, int sub3,
                                            std::string_view text) const;

  /// The registry as lines of identification and translated message. Sorted by code.
  [[nodiscard]] std::string DescribeErrors(std::string_view lineEnd) const;
  /// Writes what DescribeErrors tells to "errors (MACHINE).txt" in the working folder.
  void DumpErrors() const;

  /// The application's hook for every raised error, called on the raising thread: true posts it to the panel.
  virtual bool SetError(const TWFerrorEvent& /*event*/) { return true; }

 private:
  using Entry = std::shared_ptr<const TWFerrorDef>;
  [[nodiscard]] Entry Find(const TWFerrorDef& request) const;

  mutable plat::Mutex mutex_;
  std::vector<Entry> entries_;
  std::map<std::array<int, 6>, std::size_t> places_;  ///< of the entries, by unit, axis, code and sub-codes
};

/// Registration in the application's registry: for a unit (null: for none; TWFerrorUnit::any) and one of its
/// axes, errorNoAxis or errorAnyAxis.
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

/// Registration of errors that belong to no unit.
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

/// DescribeError of the application's registry.
[[nodiscard]] TWFerrorEvent ERR_Describe(int code, int sub1, int sub2, int sub3, std::string_view text);
