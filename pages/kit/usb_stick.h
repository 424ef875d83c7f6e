#pragma once

#include <initializer_list>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

/// The drive that the operator has plugged in. It may be pulled at any moment. Any thread but the cycle.
class UsbStick {
 public:
  /// The first of "D:" to "J:" that is there.
  [[nodiscard]] static std::optional<UsbStick> Find();
  /// With '_' for every character that a file's name can't have.
  [[nodiscard]] static std::string PlainName(std::string name);

  [[nodiscard]] std::string Path(std::string_view name) const;
  /// The names of the first 32 files that match.
  [[nodiscard]] std::vector<std::string> List(std::initializer_list<std::string_view> patterns) const;

 private:
  explicit UsbStick(char letter) : letter_(letter) {}

  char letter_;
};
