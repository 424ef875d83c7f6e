#include "corelib/writefilter/fbwf_filter.h"

#include <fmt/format.h>

#include <cstdint>

#include "corelib/text.h"
#include "corelib/writefilter/volume_path.h"
#include "platform/processes/module.h"
#include "platform/processes/process.h"

namespace tw::writefilter::fbwf {

namespace {

constexpr const char* library_name = "fbwflib.dll";
constexpr const char* manager_program = "fbwfMgr.exe";

/// What the functions of the filter's library return: 0 on success, else an error number of the system.
using Status = std::uint32_t;
constexpr Status file_not_found = 2;
constexpr Status access_denied = 5;

/// Starts the filter's manager program, which commits the file: it writes the file to the protected disk.
/// Returns 0 as soon as the program has been started, without waiting for its result. Returns an error number
/// when the program is missing or must not be run.
Status start_manager(const VolumePath& file) {
  using Outcome = plat::RunResult::Outcome;
  const Outcome outcome = plat::run_detached({manager_program, "/commit", text::wide_to_utf8(file.volume),
                                              text::wide_to_utf8(file.path)})
                              .outcome;
  if (outcome == Outcome::not_found) return file_not_found;
  return outcome == Outcome::not_permitted ? access_denied : 0;
}

}  // namespace

struct FBWFFilter::Impl {
  /// Finds the library's function with that name and stores its address. Throws when the library has no such
  /// function.
  template <class Procedure>
  void load_procedure(const char* name, Procedure*& address) const {
    address = library->function<Procedure>(name);
    if (address) return;
    throw WriteFilterException(fmt::format("cannot find procedure '{}' in library '{}'", name, library_name));
  }

  bool commit_with_manager = false;
  std::unique_ptr<plat::Module> library;
  Status (*commit_file)(const wchar_t* volume, const wchar_t* path) = nullptr;
  Status (*is_filter_enabled)(std::uint32_t* now, std::uint32_t* after_restart) = nullptr;
  Status (*enable_filter)() = nullptr;
  Status (*disable_filter)() = nullptr;
};

FBWFFilter::FBWFFilter() = default;
FBWFFilter::~FBWFFilter() = default;

void FBWFFilter::init(const tw_writefilter_config& config) {
  if (impl_) throw WriteFilterException("bad api call (filter already initialized)");
  auto impl = std::make_unique<Impl>();
  impl->library = plat::Module::open(library_name);
  if (!impl->library) {
    throw WriteFilterException(fmt::format("cannot load library '{}'", library_name),
                               WriteFilterException::no_filter);
  }
  impl->load_procedure("FbwfCommitFile", impl->commit_file);
  // These four functions are looked up only to check the library. A library that lacks any is refused.
  for (const char* name : {"FbwfRestoreFile", "FbwfFindFirst", "FbwfFindNext", "FbwfFindClose"}) {
    Status (*unused)() = nullptr;
    impl->load_procedure(name, unused);
  }
  impl->load_procedure("FbwfEnableFilter", impl->enable_filter);
  impl->load_procedure("FbwfDisableFilter", impl->disable_filter);
  impl->load_procedure("FbwfIsFilterEnabled", impl->is_filter_enabled);
  // With this flag, commit() starts the filter's manager program and does not call the library.
  impl->commit_with_manager = (config.flags & tw_writefilter_flag_use_fbwfmgr) != 0;
  impl_ = std::move(impl);
}

void FBWFFilter::deinit() {
  impl_.reset();
}

plat::volume::State FBWFFilter::query() const {
  std::uint32_t now = 0;
  std::uint32_t after_restart = 0;
  throw_on_error(impl_->is_filter_enabled(&now, &after_restart), "could not query write filter state");
  return {now != 0, after_restart != 0};
}

void FBWFFilter::enable() const {
  throw_on_error(impl_->enable_filter(), "could not enable write filter");
}

void FBWFFilter::disable() const {
  throw_on_error(impl_->disable_filter(), "could not disable write filter");
}

void FBWFFilter::commit(const std::string& file_name) const {
  const VolumePath file = split_volume_path(make_absolute_path(text::utf8_to_wide(file_name)));
  const Status status = impl_->commit_with_manager
                            ? start_manager(file)
                            : impl_->commit_file(file.volume.c_str(), file.path.c_str());
  throw_on_error(status, "cannot commit file '" + file_name + "'");
}

}  // namespace tw::writefilter::fbwf
