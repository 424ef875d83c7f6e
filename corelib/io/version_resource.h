#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace tw::io {

/// The version resource of a program or library for Windows, of 32 or 64 bits: the record in the file that
/// tells its version and other texts. The constructor reads only this resource, so it never finds the version
/// of another program that an installer carries in itself. Any thread may use it.
class VersionResource {
 public:
  enum class State {
    read,
    no_file,  ///< the file cannot be opened
    absent,   ///< the file is no program or library, or has no version resource
    damaged,  ///< the file ends early or contradicts itself
  };

  /// Reads the resource of the file. state() then tells whether that has worked.
  explicit VersionResource(std::string_view path);

  [[nodiscard]] State state() const { return state_; }
  /// Returns the version of the file, as "a.b.c.d". Returns none when the file has no readable version.
  [[nodiscard]] std::optional<std::string> file_version() const;
  /// Returns one of the texts in the resource, such as "ProductVersion". `language` is eight hexadecimal
  /// digits that stand for a language and a code page. For US English in Unicode that is "040904b0". Returns
  /// none when the resource has no such text.
  [[nodiscard]] std::optional<std::string> text(std::string_view language, std::string_view name) const;

 private:
  State state_ = State::no_file;
  std::string bytes_;  ///< the whole resource, or empty when it was not read
};

}  // namespace tw::io
