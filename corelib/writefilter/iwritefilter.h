#pragma once

#include <stdexcept>
#include <string>

#include "corelib/writefilter/writefilter.h"
#include "platform/files/volume.h"

namespace tw::writefilter {

class WriteFilterException : public std::runtime_error {
 public:
  static constexpr int failed = -1;     ///< misuse of the library, or an operation of the filter failed
  static constexpr int no_filter = -2;  ///< this computer has no write filter

  explicit WriteFilterException(const std::string& message, int code = failed)
      : std::runtime_error(message), code_(code) {}

  [[nodiscard]] int code() const { return code_; }

 private:
  int code_;
};

/// Throws "WHAT (error code = 0x5)" unless the system's error number is 0.
void throw_on_error(unsigned error, const std::string& what);

/// One kind of write filter. Failures are thrown as WriteFilterException. While init() and deinit() run
/// nobody may use the object; between them any thread may call the other operations.
class IWriteFilter {
 public:
  virtual ~IWriteFilter() = default;

  virtual void init(const tw_writefilter_config& config) = 0;
  virtual void deinit() = 0;

  [[nodiscard]] virtual plat::volume::State query() const = 0;

  /// Both take effect at the next start of the computer.
  virtual void enable() const = 0;
  virtual void disable() const = 0;

  /// Keeps the file's present content beyond the next start. A relative name starts at the working folder.
  virtual void commit(const std::string& file_name) const = 0;
};

}  // namespace tw::writefilter
