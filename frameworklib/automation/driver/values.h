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

/// A whole number, a real number or a text that somebody else keeps. Never an address.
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

/// A view of some values, as in `driver->SetConfig("Key", {1, 2.5, "text"})`, and their reader. It allocates
/// nothing and is good for as long as the call lasts: a driver copies what it keeps.
class TWFvalues {
 public:
  constexpr TWFvalues() = default;
  constexpr TWFvalues(std::span<const TWFvalue> values) : values_(values) {}
  constexpr TWFvalues(std::initializer_list<TWFvalue> values) : values_(values) {}

  [[nodiscard]] std::size_t size() const { return values_.size(); }
  [[nodiscard]] bool empty() const { return values_.empty(); }

  // None, and a line in the log, when the value is missing or of another type. A whole number passes for a
  // real one, but not the other way round.
  [[nodiscard]] std::optional<std::int64_t> Integer(std::size_t index) const;
  [[nodiscard]] std::optional<double> Real(std::size_t index) const;
  [[nodiscard]] std::optional<std::string_view> Text(std::size_t index) const;

  /// The same values. A line in the log about a missing or wrong one names `key`, on that channel.
  [[nodiscard]] TWFvalues About(std::string_view key, int logChannel = 0) const;
  /// The same values for a key that the driver may not know: the log does not tell of it then.
  [[nodiscard]] TWFvalues AsOffer() const;
  [[nodiscard]] bool IsOffer() const { return isOffer_; }

 protected:
  std::span<const TWFvalue> values_;

 private:
  template <class T>
  [[nodiscard]] const T* Find(std::size_t index) const;
  std::nullopt_t Refuse(std::size_t index, const char* wanted) const;

  std::string_view key_ = "Values";
  int logChannel_ = 0;
  bool isOffer_ = false;
};

/// Values that keep their own texts: what a driver answers to a question. An answer that is cleared and used
/// again allocates for texts only.
class TWFanswer : public TWFvalues {
 public:
  TWFanswer() = default;
  TWFanswer(const TWFanswer&) = delete;
  TWFanswer& operator=(const TWFanswer&) = delete;

  void Add(TWFvalue value);
  void Clear();
  /// Replaces the values. Answers true, so that GetInfo can end with `return answer.Set({...})`.
  bool Set(std::initializer_list<TWFvalue> values);

 private:
  std::vector<TWFvalue> kept_;
  std::forward_list<std::string> texts_;
};
