#pragma once

#include <initializer_list>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

/// A USB stick that the operator has plugged in. He may pull the stick at any moment, so every use of its
/// files can fail. Any thread but the automation cycle.
class UsbStick {
 public:
  /// Returns the stick in the first of the drives "D:" to "J:" that exists, or nothing when none of them
  /// does.
  [[nodiscard]] static std::optional<UsbStick> Find();
  /// Returns `name` with '_' in place of characters such as '/' and '?', which a file's name can't have, and
  /// in place of dots at the beginning.
  [[nodiscard]] static std::string PlainName(std::string name);

  /// Returns the path of the file with this name on the stick.
  [[nodiscard]] std::string Path(std::string_view name) const;
  /// Returns the names of the files on the stick that match one of the patterns, such as "*.zip". After 32
  /// names all further files are left out.
  [[nodiscard]] std::vector<std::string> List(std::initializer_list<std::string_view> patterns) const;

 private:
  explicit UsbStick(char letter) : letter_(letter) {}

  char letter_;  ///< the drive letter of the stick
};
