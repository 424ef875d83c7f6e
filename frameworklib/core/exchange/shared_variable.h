#pragma once

#include <cstdint>
#include <cstring>
#include <string>
#include <string_view>
#include <type_traits>

#include "frameworklib/core/exchange/subscribers.h"
#include "platform/threads/shared.h"

/// A variable whose value other programs of the machine can follow, and change if it is writable. The
/// variable must live until the program ends. Any thread may read and set the value. The name must not change
/// once other programs can find the variable.
class TWFshvar {
 public:
  /// Copies the value to `out`, which must have room for `size` bytes.
  virtual void Get(void* out) const = 0;
  /// Sets the value to the `size` bytes at `in`, without telling the subscribers.
  virtual void Assign(const void* in) = 0;
  /// Gives the variable its name, sets its value to 0, and offers the variable to other programs.
  virtual void Init(std::string_view name, bool writable) = 0;

  TWFsubscriberList subscribers;  ///< the programs that follow the variable
  std::string name;               ///< other programs ask for the variable by this name, if it is offered
  const std::uint8_t size;        ///< the bytes of the value
  const std::uint8_t typeCode;    ///< the code of the value's type (TWFtypeCode)
  bool writable = false;          ///< other programs may change the variable

  /// Returns the first variable that is offered by this name; null when there is none.
  [[nodiscard]] static TWFshvar* Find(std::string_view name);

 protected:
  TWFshvar(std::uint8_t valueSize, std::uint8_t code) : size(valueSize), typeCode(code) {}
  ~TWFshvar() = default;
  /// Offers the variable to other programs.
  void Register();
};

/// Returns the code that stands for the type T in the messages of the exchange. 0 means that T has no code.
/// The codes 8 and 9 stand for the 32-bit `long` and `unsigned long` of other systems, which this program
/// does not have.
template <class T>
constexpr std::uint8_t TWFtypeCode() {
  if constexpr (std::is_same_v<T, bool>) return 1;
  if constexpr (std::is_same_v<T, char>) return 2;
  if constexpr (std::is_same_v<T, unsigned char>) return 3;
  if constexpr (std::is_same_v<T, short>) return 4;
  if constexpr (std::is_same_v<T, unsigned short>) return 5;
  if constexpr (std::is_same_v<T, int>) return 6;
  if constexpr (std::is_same_v<T, unsigned int>) return 7;
  if constexpr (std::is_same_v<T, std::int64_t>) return 10;
  if constexpr (std::is_same_v<T, std::uint64_t>) return 11;
  if constexpr (std::is_same_v<T, float>) return 12;
  if constexpr (std::is_same_v<T, double>) return 13;
  return 0;
}

/// A shared variable with a value of type T.
template <class T>
class TWFvar final : public TWFshvar {
 public:
  TWFvar() : TWFshvar(sizeof(T), TWFtypeCode<T>()) {}

  /// Stores the value, and tells all subscribers if it has changed. "Not a number" always counts as changed,
  /// because it is not equal even to itself.
  void Set(T newValue) {
    if (value_.exchange(newValue) != newValue || newValue != newValue)
      subscribers.QueueValue(*this, /*force=*/false);
  }
  /// Does the same as Set, and returns the value that the variable then has. Nothing in the program calls
  /// this function.
  T SetAndGet(T newValue) {
    Set(newValue);
    return value_;
  }
  [[nodiscard]] T Value() const { return value_; }
  /// Returns the word that holds the value, so that a driver's channel can be bound to it. A value that is
  /// written there is told to no subscriber.
  [[nodiscard]] plat::Shared<T>* GetValuePtr() { return &value_; }

  void Get(void* out) const override {
    const T value = value_;
    std::memcpy(out, &value, sizeof value);
  }
  void Assign(const void* in) override {
    // A peer may send any byte for a `bool`, and all but 0 mean true.
    if constexpr (std::is_same_v<T, bool>) {
      value_ = *static_cast<const unsigned char*>(in) != 0;
    } else {
      T value;
      std::memcpy(&value, in, sizeof value);
      value_ = value;
    }
  }
  void Init(std::string_view newName, bool isWritable) override {
    InitType(newName, isWritable, /*share=*/true);
  }
  /// Gives the variable its name and sets its value to 0. With `share` the variable is offered to other
  /// programs.
  void InitType(std::string_view newName, bool isWritable, bool share) {
    value_ = T{};
    name = newName;
    writable = isWritable;
    if (share) Register();
  }

 private:
  plat::Shared<T> value_;
};
