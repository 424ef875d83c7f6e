#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace tw::io {

/// The version resource of a program file or library of Windows, 32 or 64 bits. Only the file's tables and
/// the resource are read, so other programs that an installer carries are not taken for it. Any thread may
/// use it.
class VersionResource {
 public:
  enum class State {
    read,
    no_file,  ///< it does not open
    absent,   ///< the file is no program, or one without such a resource
    damaged,
  };

  explicit VersionResource(std::string_view path);

  [[nodiscard]] State state() const { return state_; }
  /// "a.b.c.d".
  [[nodiscard]] std::optional<std::string> file_version() const;
  /// One of its texts. `language` is eight hexadecimal digits for language and code page: "040904b0".
  [[nodiscard]] std::optional<std::string> text(std::string_view language, std::string_view name) const;

 private:
  State state_ = State::no_file;
  std::string bytes_;
};

}  // namespace tw::io
