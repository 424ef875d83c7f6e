#pragma once

// The keys of SetConfig and GetInfo as tables. A row names a member of the driver, or holds a lambda without
// captures whose first parameter is the driver:
//
//   bool Heater::SetConfig(std::string_view name, TWFvalues values) {
//     static constexpr ConfigKey keys[] = {
//         {"ConfigFile", Member<&Heater::configFile_>},  // stores the first value
//         {"Latch", Member<&Heater::SetLatch>},          // calls void SetLatch(int input, int ms)
//         {"Run", [](Heater& self, bool on) { self.control_.Set(run, on); }},
//     };
//     return ConfigureOrIgnore(keys, name, values);
//   }
//
// The values are read by the types of the parameters: whole numbers (their low bits), bool, enumerations,
// real numbers, std::string_view. A value that is missing or of another type refuses the key with a line in
// the log; further values are ignored. A parameter TWFvalues gets all values.

#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>

#include "frameworklib/automation/driver/driver.h"

namespace keys {

template <auto Pointer>
struct MemberTag {};

template <class T>
[[nodiscard]] std::optional<T> Read(TWFvalues values, std::size_t index) {
  const auto convert = [](const auto& value) { return value ? std::optional(T(*value)) : std::nullopt; };
  if constexpr (std::is_same_v<T, TWFvalues>) {
    return values;
  } else if constexpr (std::is_floating_point_v<T>) {
    return convert(values.Real(index));
  } else if constexpr (std::is_integral_v<T> || std::is_enum_v<T>) {
    return convert(values.Integer(index));
  } else {
    return convert(values.Text(index));
  }
}

/// How values reach a function with these parameters.
template <class Self, class... Parameters>
struct Caller {
  using Driver = Self;

  /// False when the values do not fit; else what `act` answers.
  static bool With([[maybe_unused]] TWFvalues values, auto act) {
    const auto call = [&](const auto&... value) { return (value && ...) && act(*value...); };
    return [&]<std::size_t... index>(std::index_sequence<index...>) {
      return call(Read<std::decay_t<Parameters>>(values, index)...);
    }
    (std::index_sequence_for<Parameters...>());
  }
};
template <class Self, class... Parameters>
struct Caller<Self, TWFanswer&, Parameters...> : Caller<Self, Parameters...> {
  static constexpr bool answersItself = true;
};

// Never defined: only their result types count.
template <class Result, class Self, class... Parameters>
Caller<Self, Parameters...> CallerOf(Result (Self::*)(Parameters...));
template <class Result, class Self, class... Parameters>
Caller<Self, Parameters...> CallerOf(Result (Self::*)(Parameters...) const);
template <class Result, class Self, class... Parameters>
Caller<Self, Parameters...> CallerOf(Result (*)(Self&, Parameters...));
template <class Field, class Self>
requires std::is_object_v<Field> Caller<Self> CallerOf(Field Self::*);

template <class T>
bool Store(T& field, TWFvalues values) {
  return Caller<void, T>::With(values, [&](const T& value) { return field = value, true; });
}
template <class T>
bool Store(plat::Shared<T>& field, TWFvalues values) {
  return Caller<void, T>::With(values, [&](T value) { return field = value, true; });
}
template <class T>
bool Store(plat::Guarded<T>& field, TWFvalues values) {
  return Caller<void, T>::With(values, [&](const T& value) { return field.set(value), true; });
}

template <class Action>
bool Configure(Action action, TWFdrv& driver, TWFvalues values) {
  using Call = decltype(CallerOf(action));
  auto& self = static_cast<typename Call::Driver&>(driver);
  if constexpr (std::is_member_object_pointer_v<Action>) {
    return Store(self.*action, values);
  } else {
    return Call::With(values, [&](const auto&... value) {
      if constexpr (std::is_void_v<decltype(std::invoke(action, self, value...))>) {
        return std::invoke(action, self, value...), true;
      } else {
        return static_cast<bool>(std::invoke(action, self, value...));
      }
    });
  }
}

template <class Action>
bool Answer(Action action, TWFdrv& driver, TWFvalues arguments, TWFanswer& answer) {
  using Call = decltype(CallerOf(action));
  auto& self = static_cast<typename Call::Driver&>(driver);
  return Call::With(arguments, [&](const auto&... value) {
    if constexpr (requires { Call::answersItself; }) {
      return std::invoke(action, self, answer, value...);
    } else {
      return answer.Set({TWFvalue(std::invoke(action, self, value...))});
    }
  });
}

}  // namespace keys

template <auto Pointer>
inline constexpr keys::MemberTag<Pointer> Member;

/// A field (plain, plat::Shared or plat::Guarded) takes the first value. A function answers whether it
/// succeeded, or nothing.
struct ConfigKey {
  template <auto Pointer>
  constexpr ConfigKey(std::string_view key, keys::MemberTag<Pointer>)
      : name(key), act([](TWFdrv& driver, TWFvalues all) { return keys::Configure(Pointer, driver, all); }) {}
  template <class Lambda>
  constexpr ConfigKey(std::string_view key, Lambda)
      : name(key),
        act([](TWFdrv& driver, TWFvalues all) { return keys::Configure(+Lambda{}, driver, all); }) {}

  std::string_view name;
  bool (*act)(TWFdrv& driver, TWFvalues values);
};

/// The answer is the field, or the number or text that the function returns. A function that has several
/// values or may have none takes a TWFanswer& before its arguments, and returns whether it has answered.
struct InfoKey {
  template <auto Pointer>
  constexpr InfoKey(std::string_view key, keys::MemberTag<Pointer>)
      : name(key), act([](TWFdrv& driver, TWFvalues arguments, TWFanswer& answer) {
          return keys::Answer(Pointer, driver, arguments, answer);
        }) {}
  template <class Lambda>
  constexpr InfoKey(std::string_view key, Lambda)
      : name(key), act([](TWFdrv& driver, TWFvalues arguments, TWFanswer& answer) {
          return keys::Answer(+Lambda{}, driver, arguments, answer);
        }) {}

  std::string_view name;
  bool (*act)(TWFdrv& driver, TWFvalues arguments, TWFanswer& answer);
};
