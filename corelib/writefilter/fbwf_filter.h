#pragma once

#include <memory>
#include <string>

#include "corelib/writefilter/iwritefilter.h"

namespace tw::writefilter::fbwf {

/// The File-Based Write Filter of older systems. It is driven through its library, the module "fbwflib.dll";
/// when the configuration says so, files are committed by its manager program.
class FBWFFilter : public IWriteFilter {
 public:
  FBWFFilter();
  ~FBWFFilter() override;

  void init(const tw_writefilter_config& config) override;
  void deinit() override;
  [[nodiscard]] plat::volume::State query() const override;
  void enable() const override;
  void disable() const override;
  void commit(const std::string& file_name) const override;

 private:
  struct Impl;
  std::unique_ptr<const Impl> impl_;  ///< null while the library is not loaded
};

}  // namespace tw::writefilter::fbwf
