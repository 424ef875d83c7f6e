#pragma once

#include <exception>
#include <source_location>
#include <string>
#include <utility>

namespace tw {

/// An error of this library. It holds a message, and the place in the source code where the error was thrown.
class Exception : public std::exception {
 public:
  Exception(std::string message, const char* file, int line, const char* function)
      : message_(std::move(message)), file_(file), line_(line), function_(function) {}
  /// Notes the line that calls this constructor as the place where the error was thrown.
  explicit Exception(std::string message, std::source_location where = std::source_location::current())
      : Exception(std::move(message), where.file_name(), static_cast<int>(where.line()),
                  where.function_name()) {}

  /// Replaces the message and the place.
  void set(std::string message, const char* file, int line, const char* function) {
    *this = Exception(std::move(message), file, line, function);
  }

  /// Returns the message without the place.
  [[nodiscard]] const char* what() const noexcept override { return message_.c_str(); }
  [[nodiscard]] const std::string& file() const { return file_; }
  [[nodiscard]] int line() const { return line_; }
  [[nodiscard]] const std::string& function() const { return function_; }

 private:
  std::string message_;
  std::string file_;
  int line_;
  std::string function_;
};

}  // namespace tw
