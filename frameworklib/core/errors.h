#pragma once

#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

/// Something that errors can belong to: a driver with its axes. Its id and names are copied.
class TWFerrorUnit {
 public:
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
/// application's hook, posted to the main panel. Part of the application object. Any thread may raise.
class TWFerrors {
 public:
  virtual ~TWFerrors() = default;

  /// Adds a text, or replaces the one with the same unit, axis, code and sub-codes.
  void RegisterText(TWFerrorDef entry);

  /// `describe`: missing names appear as visible placeholders.
  [[nodiscard]] std::unique_ptr<TWFerrorEvent> BuildErrorEvent(const TWFerrorDef& request,
                                                               bool describe) const;

  /// Returns true when the event was posted to the panel.
  bool RaiseError(int code, int sub1, int sub2, int sub3, std::string_view text);
  bool RaiseErrorArg(int code, int sub1, std::string_view text) { return RaiseError(code, sub1, 0, 0, text); }
  bool RaiseErrorArgs(int code, int sub1, int sub2, std::string_view text) {
    return RaiseError(code, sub1, sub2, 0, text);
  }
  bool RaiseErrorText(int code, std::string_view text) { return RaiseError(code, 0, 0, 0, text); }
  /// Offers an event that was built elsewhere to the hook and posts it.
  bool RaiseEvent(std::unique_ptr<TWFerrorEvent> event);

  /// The registry, sorted by code, as lines of identification and translated message.
  [[nodiscard]] std::string DescribeErrors(std::string_view lineEnd);
  /// Writes it to "errors (MACHINE).txt" in the working folder.
  void DumpErrors();

  /// The application's hook for every raised error: true posts it to the panel.
  virtual bool SetError(const TWFerrorEvent& event);

 private:
  mutable std::mutex mutex_;
  std::vector<TWFerrorDef> entries_;
};

/// Registration in the application's registry.
void ERR_RegisterText(const TWFerrorUnit* unit, int axis, int code, int sub1, int sub2, int sub3,
                      std::string_view text, unsigned flags);
void ERR_Register3(int code, int sub1, int sub2, int sub3, std::string_view text, unsigned flags);
void ERR_Register2(int code, int sub1, int sub2, std::string_view text, unsigned flags);
void ERR_Register1(int code, int sub1, std::string_view text, unsigned flags);
void ERR_Register(int code, std::string_view text, unsigned flags);
/// For a unit's axis; errorAnyUnit and errorAnyAxis stand for all of them.
void ERR_RegisterAxis2(int unit, int axis, int code, int sub1, int sub2, std::string_view text,
                       unsigned flags);
void ERR_RegisterAxis1(int unit, int axis, int code, int sub1, std::string_view text, unsigned flags);
void ERR_RegisterAxis(int unit, int axis, int code, std::string_view text, unsigned flags);

/// The event that RaiseError would build, neither offered nor posted.
[[nodiscard]] TWFerrorEvent ERR_Describe(int code, int sub1, int sub2, int sub3, std::string_view text);
