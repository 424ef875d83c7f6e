#pragma once

#include <string>
#include <string_view>

#include "corelib/writefilter/iwritefilter.h"

namespace tw::writefilter::uwf {

/// The Unified Write Filter, which Windows 10 has. It is part of the system, so this class loads no library
/// for it, but calls the functions of plat::volume.
class UWFFilter : public IWriteFilter {
 public:
  void init(const tw_writefilter_config& config) override;
  void deinit() override;
  [[nodiscard]] plat::volume::State query() const override;
  void enable() const override;
  void disable() const override;
  /// Writes the file's present content to the protected disk, so that it outlasts the next start of the
  /// computer.
  void commit(const std::string& file_name) const override;

 private:
  /// Throws when init() has not succeeded yet. The exception's text speaks of WMI, which is the interface
  /// through which programs on Windows reach this filter.
  void require_init() const;
  /// Switches the filter on or off for the next start of the computer. `method` is only the operation's name
  /// in the text of the exception for a protected disk that cannot be reached.
  void exec_filter_method(std::string_view method, bool on) const;

  bool initialised_ = false;
};

}  // namespace tw::writefilter::uwf
