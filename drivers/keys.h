#pragma once

// A driver's settings (SetConfig) and questions (GetInfo) are called by names. Here is what a driver needs to
// write its settings and questions as tables. Each row names a member of the driver, or holds a lambda
// without captures whose first parameter is the driver:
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
// The types of the function's parameters decide how the values are read: as whole numbers, bool,
// enumerations, real numbers or std::string_view. A whole number that is too large for its parameter loses
// its high bits. When a value is missing or has another type, the setting or question is refused with a line
// in the log. Values for which there is no parameter are ignored. A parameter of the type TWFvalues gets all
// values at once.

#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>

#include "frameworklib/automation/driver/driver.h"

/// The helpers behind the rows of a driver's tables (ConfigKey and InfoKey). Each row names a member of
/// the driver or holds a lambda. Here that member or lambda is called the row's action.
namespace keys {

/// A type that carries a pointer to a member of a driver as its template argument. So the constructor of a
/// row can use the pointer in a lambda that captures nothing. Only such a lambda can be stored in the row's
/// function pointer `act`.
template <auto Pointer>
struct MemberTag {};

/// Returns the value at `index` as a T, or nothing when the value is missing or has another type. With
/// TWFvalues as T the function returns the whole list of values.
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

/// Reads the values of a setting or question for an action that takes the driver, of the type `Self`, and
/// after it these `Parameters`.
template <class Self, class... Parameters>
struct Caller {
  using Driver = Self;

  /// Calls `act` with one value for each parameter, and returns what `act` returns. Returns false without
  /// calling `act` when a value is missing or has another type.
  static bool With([[maybe_unused]] TWFvalues values, auto act) {
    // `call` gets the values as Read returns them, and passes them on to `act` only if none is missing.
    const auto call = [&](const auto&... value) { return (value && ...) && act(*value...); };
    return [&]<std::size_t... index>(std::index_sequence<index...>) {
      return call(Read<std::decay_t<Parameters>>(values, index)...);
    }
    (std::index_sequence_for<Parameters...>());
  }
};
/// Reads the values for an action that writes the answer to a question itself. Such an action takes a
/// TWFanswer& between the driver and the other parameters.
template <class Self, class... Parameters>
struct Caller<Self, TWFanswer&, Parameters...> : Caller<Self, Parameters...> {
  static constexpr bool answersItself = true;
};

// CallerOf finds the Caller that fits an action. These functions are never defined, because only the types of
// their results are used. They accept pointers but no lambdas. So ConfigKey and InfoKey put a "+" before a
// lambda, which turns the lambda into a function pointer.
template <class Result, class Self, class... Parameters>
Caller<Self, Parameters...> CallerOf(Result (Self::*)(Parameters...));
template <class Result, class Self, class... Parameters>
Caller<Self, Parameters...> CallerOf(Result (Self::*)(Parameters...) const);
template <class Result, class Self, class... Parameters>
Caller<Self, Parameters...> CallerOf(Result (*)(Self&, Parameters...));
template <class Field, class Self>
requires std::is_object_v<Field> Caller<Self> CallerOf(Field Self::*);

// Store puts the first value into a field of the driver. It returns false when the value is missing or has
// another type. The Caller gets `void` in place of the driver's type, because here the Caller only reads the
// value.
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

/// Carries out a setting: puts the first value into the field that `action` names, or calls `action` with the
/// values. Returns false when a value is missing or has another type, or when the called function returns
/// false.
template <class Action>
bool Configure(Action action, TWFdrv& driver, TWFvalues values) {
  // The type `Call` knows the class of the driver, and the parameters that `action` takes.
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

/// Answers a question with the field that `action` names or with what `action` returns, or lets `action`
/// write the answer itself. Returns false when there is no answer.
template <class Action>
bool Answer(Action action, TWFdrv& driver, TWFvalues arguments, TWFanswer& answer) {
  // The type `Call` knows the class of the driver, and the parameters that `action` takes.
  using Call = decltype(CallerOf(action));
  auto& self = static_cast<typename Call::Driver&>(driver);
  return Call::With(arguments, [&](const auto&... value) {
    if constexpr (requires { Call::answersItself; }) {  // `action` takes a TWFanswer& to write into
      return std::invoke(action, self, answer, value...);
    } else {
      return answer.Set({TWFvalue(std::invoke(action, self, value...))});
    }
  });
}

}  // namespace keys

/// Names a member of the driver in a row of a table, as in `Member<&Heater::configFile_>`.
template <auto Pointer>
inline constexpr keys::MemberTag<Pointer> Member;

/// A row in a driver's table of settings. If the row names a field (plain, plat::Shared or plat::Guarded),
/// the field takes the first value. If the row names a function, the function gets the values and returns
/// whether it has succeeded. A function that returns nothing counts as successful.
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

/// A row in a driver's table of questions. The answer is the field that the row names, or the number or text
/// that its function returns. A function that answers with several values, or sometimes with none, takes a
/// TWFanswer& before its arguments. It then returns whether it has answered.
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
