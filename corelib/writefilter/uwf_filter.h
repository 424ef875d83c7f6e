#pragma once

#include <stdexcept>
#include <string>

#include "platform/volume.h"

namespace tw::writefilter {

class WriteFilterException : public std::runtime_error {
 public:
  static constexpr int failed = -1;     ///< misuse of the library, or an operation of the filter failed
  static constexpr int no_filter = -2;  ///< this computer has no write filter

  WriteFilterException(int code, const std::string& message) : std::runtime_error(message), code_(code) {}

  [[nodiscard]] int code() const { return code_; }

 private:
  int code_;
};

namespace uwf {

/// The write filter of this computer's protected volume. Failures are thrown as WriteFilterException. While
/// init() and deinit() run nobody may use the object; the other operations may be called by any thread.
class UWFFilter {
 public:
  void init();
  void deinit();

  [[nodiscard]] plat::volume::State query() const;

  /// Both take effect at the next start of the computer.
  void enable() const;
  void disable() const;

  /// Keeps the file's present content beyond the next start. A relative name starts at the working folder.
  void commit(const std::string& file_name) const;

 private:
  void require_init() const;
  void switch_filter(bool on) const;

  bool initialised_ = false;
};

}  // namespace uwf
}  // namespace tw::writefilter
