#pragma once

#include <stdexcept>
#include <string>

#include "corelib/writefilter/writefilter.h"
#include "platform/files/volume.h"

namespace tw::writefilter {

/// Thrown when an operation on the write filter fails. `code()` is what the functions of writefilter.h then
/// return.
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

/// Throws a WriteFilterException with the text "WHAT (error code = 0x5)" when `error` is 5, and so for each
/// other error number of the system. Does nothing when `error` is 0.
void throw_on_error(unsigned error, const std::string& what);

/// One kind of write filter. An operation that fails throws a WriteFilterException. During init() and
/// deinit() no other thread may use the object. After init() has succeeded, any thread may call the other
/// operations until deinit().
class IWriteFilter {
 public:
  virtual ~IWriteFilter() = default;

  /// Prepares the object for the other operations. Throws when this computer has no filter of this kind.
  virtual void init(const tw_writefilter_config& config) = 0;
  /// Ends the use of the filter. Until the next init() the other operations must not be called.
  virtual void deinit() = 0;

  /// Returns whether the filter is active now, and whether it will be after the next start of the computer.
  [[nodiscard]] virtual plat::volume::State query() const = 0;

  /// These functions switch the filter on or off, with effect from the next start of the computer.
  virtual void enable() const = 0;
  virtual void disable() const = 0;

  /// Makes the file's present content outlast the next start of the computer. A relative name starts at the
  /// working folder.
  virtual void commit(const std::string& file_name) const = 0;
};

}  // namespace tw::writefilter
