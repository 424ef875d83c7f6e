#pragma once

// A driver's settings (SetConfig) and questions (GetInfo) are called by names, the keys. Here is what a
// driver needs to write its keys as a table. Each row names a member of the driver, or holds a lambda without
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
// The types of the function's parameters decide how the values are read: as whole numbers (only their low
// bits count), bool, enumerations, real numbers or std::string_view. When a value is missing or has another
// type, the key is refused with a line in the log. Values for which there is no parameter are ignored. A
// parameter of the type TWFvalues gets all values at once.

#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>

#include "frameworklib/automation/driver/driver.h"

/// What the rows of the tables, ConfigKey and InfoKey, are made of. The member or lambda of a row is called
/// its action here.
namespace keys {

/// Makes a pointer to a member part of a type. So the constructor of a row can use the pointer in a lambda
/// that captures nothing, and only such a lambda fits into `act`.
template <auto Pointer>
struct MemberTag {};

/// Returns the value at `index` as a T. For TWFvalues that means all values. Returns nothing when the value
/// is missing or has another type.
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

/// Reads the values of a key for an action that takes these parameters after the driver `Self`.
template <class Self, class... Parameters>
struct Caller {
  using Driver = Self;

  /// Calls `act` with one value for each parameter, and returns its result. Returns false without the call
  /// when a value is missing or has another type.
  static bool With([[maybe_unused]] TWFvalues values, auto act) {
    const auto call = [&](const auto&... value) { return (value && ...) && act(*value...); };
    return [&]<std::size_t... index>(std::index_sequence<index...>) {
      return call(Read<std::decay_t<Parameters>>(values, index)...);
    }
    (std::index_sequence_for<Parameters...>());
  }
};
/// The same for an action that writes the answer to a question itself. Such an action takes a TWFanswer&
/// before the other parameters.
template <class Self, class... Parameters>
struct Caller<Self, TWFanswer&, Parameters...> : Caller<Self, Parameters...> {
  static constexpr bool answersItself = true;
};

// CallerOf finds the Caller for an action. These functions are never defined, because only the types of their
// results are used. They know no lambdas, so ConfigKey and InfoKey turn a lambda into a function pointer, by
// a "+" before it.
template <class Result, class Self, class... Parameters>
Caller<Self, Parameters...> CallerOf(Result (Self::*)(Parameters...));
template <class Result, class Self, class... Parameters>
Caller<Self, Parameters...> CallerOf(Result (Self::*)(Parameters...) const);
template <class Result, class Self, class... Parameters>
Caller<Self, Parameters...> CallerOf(Result (*)(Self&, Parameters...));
template <class Field, class Self>
requires std::is_object_v<Field> Caller<Self> CallerOf(Field Self::*);

// Store puts the first value into a field of the driver. It returns false when the value is missing or has
// another type. The Caller gets `void` in place of the driver, because it only reads the value.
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

/// Carries out a key of SetConfig: puts the first value into the field that `action` names, or calls `action`
/// with the values. Returns false when a value is missing or has another type, or when the called function
/// returns false.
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

/// Carries out a key of GetInfo: answers with the field that `action` names or with what `action` returns, or
/// lets `action` write the answer itself. Returns false when there is no answer.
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

/// Names a member of the driver in a row of a table, as in `Member<&Heater::configFile_>`.
template <auto Pointer>
inline constexpr keys::MemberTag<Pointer> Member;

/// A row in a driver's table of settings. If the row names a field (plain, plat::Shared or plat::Guarded),
/// the field takes the first value. A function returns whether it has succeeded; a function that returns
/// nothing counts as successful.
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
