#pragma once

#include <string>
#include <string_view>

#include "corelib/writefilter/iwritefilter.h"

namespace tw::writefilter::uwf {

/// The Unified Write Filter, which is part of the system: it asks plat::volume directly.
class UWFFilter : public IWriteFilter {
 public:
  void init(const tw_writefilter_config& config) override;
  void deinit() override;
  [[nodiscard]] plat::volume::State query() const override;
  void enable() const override;
  void disable() const override;
  void commit(const std::string& file_name) const override;

 private:
  void require_init() const;
  void exec_filter_method(std::string_view method, bool on) const;

  bool initialised_ = false;
};

}  // namespace tw::writefilter::uwf
