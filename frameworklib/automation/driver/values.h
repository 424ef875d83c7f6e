#pragma once

#include <concepts>
#include <cstddef>
#include <cstdint>
#include <forward_list>
#include <initializer_list>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>
#include <variant>
#include <vector>

#include "platform/threads/shared.h"

/// One value of a driver's setting, question or answer: a whole number, a real number or a text. The value
/// only refers to the text, so the text has to exist for as long as the value. A pointer to anything but a
/// text does not compile.
class TWFvalue {
 public:
  template <class T>
  requires std::integral<T> || std::is_enum_v<T>
  constexpr TWFvalue(T number) : value_(static_cast<std::int64_t>(number)) {}
  constexpr TWFvalue(std::floating_point auto number) : value_(static_cast<double>(number)) {}
  constexpr TWFvalue(const std::convertible_to<std::string_view> auto& text)
      : value_(std::string_view(text)) {}
  template <class T>
  TWFvalue(const plat::Shared<T>& word) : TWFvalue(word.load()) {}

 private:
  friend class TWFvalues;
  friend class TWFanswer;
  std::variant<std::int64_t, double, std::string_view> value_;
};

/// A read-only list of values, as in `driver->SetConfig("Setting", {1, 2.5, "text"})`, with functions that
/// read them by type. The list allocates nothing. It is valid for as long as the call lasts, so a driver
/// copies what it keeps.
class TWFvalues {
 public:
  constexpr TWFvalues() = default;
  constexpr TWFvalues(std::span<const TWFvalue> values) : values_(values) {}
  constexpr TWFvalues(std::initializer_list<TWFvalue> values) : values_(values) {}

  [[nodiscard]] std::size_t size() const { return values_.size(); }
  [[nodiscard]] bool empty() const { return values_.empty(); }

  // Integer, Real and Text return the value at `index`, which counts from 0. When the value is missing or of
  // another type, the log gets a line, and the result is empty. A whole number passes for a real one, but not
  // the other way round.
  [[nodiscard]] std::optional<std::int64_t> Integer(std::size_t index) const;
  [[nodiscard]] std::optional<double> Real(std::size_t index) const;
  [[nodiscard]] std::optional<std::string_view> Text(std::size_t index) const;

  /// Returns the same values, which then know the setting or question that they belong to. A line in the log
  /// about a missing or wrong value names that `key`, and goes to `logChannel`.
  [[nodiscard]] TWFvalues About(std::string_view key, int logChannel = 0) const;
  /// Returns the same values, marked as a setting that the driver may not have (see TWFdrv::OfferConfig). A
  /// driver without this setting then ignores it silently.
  [[nodiscard]] TWFvalues AsOffer() const;
  /// Returns true for values that AsOffer has marked.
  [[nodiscard]] bool IsOffer() const { return isOffer_; }

 protected:
  std::span<const TWFvalue> values_;

 private:
  /// Returns the value at `index`, or null when it is missing or not of type T.
  template <class T>
  [[nodiscard]] const T* Find(std::size_t index) const;
  /// Logs that the value at `index` is not `wanted`, such as "a text". Returns an empty result to pass on.
  std::nullopt_t Refuse(std::size_t index, const char* wanted) const;

  std::string_view key_ = "Values";
  int logChannel_ = 0;
  bool isOffer_ = false;
};

/// What a driver answers to a question (TWFdrv::GetInfo). Unlike the base class, an answer keeps copies of
/// its texts. An answer that is used again allocates memory for texts only, unless it has more values than
/// before.
class TWFanswer : public TWFvalues {
 public:
  TWFanswer() = default;
  TWFanswer(const TWFanswer&) = delete;
  TWFanswer& operator=(const TWFanswer&) = delete;

  /// Appends the value, with a copy of its text.
  void Add(TWFvalue value);
  void Clear();
  /// Replaces all values, and copies the texts among them. Always returns true, so that GetInfo can end with
  /// `return answer.Set({...})`.
  bool Set(std::initializer_list<TWFvalue> values);

 private:
  std::vector<TWFvalue> kept_;            ///< the values, which the base class reads through `values_`
  std::forward_list<std::string> texts_;  ///< a list, because texts must not move: `kept_` points to them
};
