#pragma once

#include <source_location>
#include <stdexcept>
#include <string>

namespace tw {

/// What the library throws: a text for the log, and where it was thrown.
class Exception : public std::runtime_error {
 public:
  explicit Exception(const std::string& message, std::source_location where = std::source_location::current())
      : std::runtime_error(message), where_(where) {}

  /// File, line and function of the throw site.
  [[nodiscard]] const std::source_location& where() const { return where_; }

 private:
  std::source_location where_;
};

}  // namespace tw
