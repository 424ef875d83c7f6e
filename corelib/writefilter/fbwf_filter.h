#pragma once

#include <memory>
#include <string>

#include "corelib/writefilter/iwritefilter.h"

namespace tw::writefilter::fbwf {

/// The File-Based Write Filter, which versions of Windows before Windows 10 have. This class calls the
/// filter's library, the module "fbwflib.dll". To commit a file is to write it to the protected disk. With
/// the flag tw_writefilter_flag_use_fbwfmgr, the filter's manager program commits the files in place of the
/// library.
class FBWFFilter : public IWriteFilter {
 public:
  FBWFFilter();
  ~FBWFFilter() override;

  /// Loads the filter's library and finds the functions in it. Throws when this computer has no such library,
  /// or when the library lacks a function.
  void init(const tw_writefilter_config& config) override;
  void deinit() override;
  [[nodiscard]] plat::volume::State query() const override;
  void enable() const override;
  void disable() const override;
  void commit(const std::string& file_name) const override;

 private:
  /// The loaded library with its functions.
  struct Impl;
  std::unique_ptr<const Impl> impl_;  ///< null while the library is not loaded
};

}  // namespace tw::writefilter::fbwf
