#include "frameworklib/core/write_filter.h"

#include <string>

#include "corelib/io/paths.h"
#include "corelib/writefilter/iwritefilter.h"
#include "corelib/writefilter/writefilter.h"
#include "frameworklib/core/log/logger.h"
#include "frameworklib/core/system.h"
#include "platform/files/files.h"
#include "platform/files/volume.h"
#include "platform/settings.h"
#include "platform/text.h"
#include "platform/threads/shared.h"

using tw::writefilter::WriteFilterException;

namespace {

bool initialised = false;           // a start of the write filter's library was tried
plat::Shared<bool> active = false;  // the computer may have a write filter, so files have to be committed
plat::Shared<int> channel = 0;      // the log's channel "WriteFilter"

/// Writes a message of the write filter's library into the log.
void WriteFilter_LogCallback(const char* text, int /*level*/) {
  TWFlogger::Printf(channel, "writefilterlib: '%s'", text);
}

/// Starts the library by which files are committed to the protected disk, and writes the outcome into the
/// log. Returns the library's result: 0, or a negative code of WriteFilterException. When an earlier call has
/// already tried to start the library, this function only returns `failed`.
int StartLibrary() {
  if (initialised) return WriteFilterException::failed;
  initialised = true;
  channel = TWFlogger::RegisterChannel("WriteFilter");
  TWFlogger::Printf(channel, "writefilterlib: version '%s' initializing...", tw_writefilter_version());

  const tw_writefilter_config configuration{.log_callback = WriteFilter_LogCallback};
  const int result = tw_writefilter_init(&configuration);
  // Only the code `no_filter` means that the computer has no write filter, so that files need no commit.
  // After any other failure the disk may still be protected. So commits are tried, and the log tells of each
  // that fails.
  active = result != WriteFilterException::no_filter;
  if (result >= 0) {
    TWFlogger::Printf(channel, "writefilterlib: initialization completed");
  } else if (!active) {
    TWFlogger::Printf(channel, "writefilterlib: write filter not available on this machine");
  } else {
    TWFlogger::Printf(channel, "writefilterlib: initialization failed (%d)", result);
  }
  return result;
}

}  // namespace

bool WriteFilter_Init() {
  // It is no failure when the computer has no write filter, because files then need no commit.
  const int result = StartLibrary();
  if (result < 0 && result != WriteFilterException::no_filter) return false;
  // At present no part of the program writes on the channel "System".
  TWFlogger::RegisterChannel("System");
  return true;
}

bool WriteFilter_InitForEdition() {
  const int result = StartLibrary();
  return result == WriteFilterException::no_filter ? !WriteFilter_EditionSupported() : result >= 0;
}

int WriteFilter_Deinit() {
  active = false;
  initialised = false;
  return tw_writefilter_deinit();
}

bool WriteFilter_EditionSupported() {
  return plat::setting_is_on("panel_computer");
}

bool WriteFilter_EmbeddedEdition() {
  return WriteFilter_EditionSupported();
}

bool WriteFilter_CommitFile(std::string_view path, std::size_t recordSize) {
  // No file needs a commit on a computer without a write filter. Before WriteFilter_Init and after
  // WriteFilter_Deinit this function does nothing either, and also returns true.
  if (!active) return true;
  // Only the platform's own commit knows records. If it fails, the library commits the whole file.
  if (recordSize != 0 && plat::volume::commit(path, recordSize) == 0) return true;
  const std::string absolute = SYS_MakeAbsolutePath(path);
  const int result = tw_writefilter_commit(absolute.c_str());
  if (result >= 0) return true;
  TWFlogger::Printf(channel, "writefilterlib: '%s' commit failed (%d)", absolute.c_str(), result);
  return false;
}

bool WriteFilter_CommitFileW(std::wstring_view path) {
  return WriteFilter_CommitFile(plat::utf8(path));
}

bool WriteFilter_CommitFolder(std::string_view folder) {
  const auto commit = [](const tw::io::Path& file) { return WriteFilter_CommitFile(file.string()); };
  return !plat::folder_exists(folder) ||
         tw::io::for_each_entry(folder, commit, tw::io::is_regular_file, true);
}

bool WriteFilter_Enable() {
  return active && tw_writefilter_enable() >= 0;
}

bool WriteFilter_Disable() {
  return active && tw_writefilter_disable() >= 0;
}

bool WriteFilter_IsEnabled() {
  bool now = false;
  bool afterRestart = false;
  return active && tw_writefilter_query(&now, &afterRestart) >= 0 && now;
}

bool WriteFilter_ReplaceFile(std::string_view path, std::string_view content) {
  return plat::replace_file(path, content) && WriteFilter_CommitFile(path);
}
