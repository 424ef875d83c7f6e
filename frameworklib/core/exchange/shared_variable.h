#pragma once

#include <cstdint>
#include <cstring>
#include <string>
#include <string_view>
#include <type_traits>

#include "frameworklib/core/exchange/subscribers.h"
#include "platform/threads/shared.h"

/// A named variable whose value can be mirrored in other programs of the machine. Lives for the whole run.
/// Any thread may read and set it; names are given before the exchange starts.
class TWFshvar {
 public:
  /// Copies the value's bytes out, or in without telling the subscribers.
  virtual void Get(void* out) const = 0;
  virtual void Assign(const void* in) = 0;
  /// Names the variable, sets it to 0 and enters it in the table that peers see.
  virtual void Init(std::string_view name, bool writable) = 0;

  TWFsubscriberList subscribers;
  std::string name;
  const std::uint8_t size;
  const std::uint8_t typeCode;  ///< the value's type on the wire
  bool writable = false;        ///< for peers

  /// The first variable of that name in the table, or null.
  [[nodiscard]] static TWFshvar* Find(std::string_view name);

 protected:
  TWFshvar(std::uint8_t valueSize, std::uint8_t code) : size(valueSize), typeCode(code) {}
  ~TWFshvar() = default;
  /// Enters the variable in the table that peers see.
  void Register();
};

/// Type codes on the wire.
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

template <class T>
class TWFvar final : public TWFshvar {
 public:
  TWFvar() : TWFshvar(sizeof(T), TWFtypeCode<T>()) {}

  /// Stores a changed value and queues it to every subscriber. An equal one changes nothing.
  void Set(T newValue) {
    if (value_.exchange(newValue) != newValue || newValue != newValue) subscribers.QueueValue(*this, false);
  }
  T SetAndGet(T newValue) {
    Set(newValue);
    return value_;
  }
  [[nodiscard]] T Value() const { return value_; }
  /// The value itself, to be bound to a driver's channel.
  [[nodiscard]] plat::Shared<T>* GetValuePtr() { return &value_; }

  void Get(void* out) const override {
    const T value = value_;
    std::memcpy(out, &value, sizeof value);
  }
  void Assign(const void* in) override {
    if constexpr (std::is_same_v<T, bool>) {
      value_ = *static_cast<const unsigned char*>(in) != 0;
    } else {
      T value;
      std::memcpy(&value, in, sizeof value);
      value_ = value;
    }
  }
  void Init(std::string_view newName, bool isWritable) override { InitType(newName, isWritable, true); }
  /// Names the variable and sets it to 0. `share`: peers can find it.
  void InitType(std::string_view newName, bool isWritable, bool share) {
    value_ = T{};
    name = newName;
    writable = isWritable;
    if (share) Register();
  }

 private:
  plat::Shared<T> value_;
};
