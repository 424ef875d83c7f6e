/*
 * Wraps platform and core library calls in free functions that keep no state between calls. Dotted
 * numbers pass through one 32-bit form: parsing and making build it, SYS_SplitU32 takes it apart,
 * and SYS_FormatDottedNumber prints the parts of that split. Failures show as false, 0 or a
 * negative code, while the strict Unicode conversions throw. Restarting and switching off both go
 * through SYS_ExitWindows.
 */
#include "frameworklib/core/system.h"

#include <algorithm>
#include <charconv>
#include <cstdarg>
#include <filesystem>
#include <stdexcept>
#include <system_error>

#include "corelib/io/paths.h"
#include "corelib/io/tagged_value.h"
#include "corelib/io/version_resource.h"
#include "corelib/utils.h"
#include "platform/blanks.h"
#include "platform/computer.h"
#include "platform/network/adapters.h"
#include "platform/processes/process.h"
#include "platform/processes/program.h"
#include "platform/text.h"

namespace {

constexpr const char* invalidUnicode = "found invalid unicode in a string";

}  // namespace

std::string SYS_JoinPath(std::string_view a, std::string_view b) {
  return tw::io::join_paths(a, b).string();
}

// Goes through UTF-8, so that wide paths follow the same separator rule as narrow ones.
std::wstring SYS_JoinPathW(std::wstring_view a, std::wstring_view b) {
  return plat::wide(SYS_JoinPath(plat::utf8(a), plat::utf8(b)));
}

std::size_t SYS_LastSeparator(std::string_view path) {
  const std::size_t backslash = path.rfind('\\');
  return backslash != path.npos ? backslash : path.rfind('/');
}

std::wstring SYS_ToWide(std::string_view text) {
  return plat::wide(plat::utf8_from_any(text));
}

std::wstring SYS_Utf8ToWide(std::string_view text) {
  if (!plat::is_utf8(text)) throw std::domain_error(invalidUnicode);
  return plat::wide(text);
}

std::string SYS_WideToUtf8(std::wstring_view text) {
  std::string converted = plat::utf8(text);
  // What can't be converted is replaced by another character, so the way back gives a different text.
  if (plat::wide(converted) != text) throw std::domain_error(invalidUnicode);
  return converted;
}

std::vector<SYS_FileEntry> SYS_ListFiles(std::string_view patterns, SYS_Compare order) {
  std::vector<SYS_FileEntry> files = plat::list_files(patterns);
  // The sort is stable, so files that compare equal, such as two of the same size, keep their
  // pattern order.
  if (order) std::ranges::stable_sort(files, order);
  return files;
}

bool SYS_CompareByTimeAsc(const SYS_FileEntry& a, const SYS_FileEntry& b) {
  return a.modified < b.modified;
}

// Swaps the operands instead of negating the ascending comparison. Two equal times then give false
// both ways round, as the sort requires.
bool SYS_CompareByTimeDesc(const SYS_FileEntry& a, const SYS_FileEntry& b) {
  return b.modified < a.modified;
}

bool SYS_CompareByNameAsc(const SYS_FileEntry& a, const SYS_FileEntry& b) {
  return a.name < b.name;
}

bool SYS_CompareByNameDesc(const SYS_FileEntry& a, const SYS_FileEntry& b) {
  return b.name < a.name;
}

bool SYS_CompareBySizeAsc(const SYS_FileEntry& a, const SYS_FileEntry& b) {
  return a.size < b.size;
}

bool SYS_CompareBySizeDesc(const SYS_FileEntry& a, const SYS_FileEntry& b) {
  return b.size < a.size;
}

std::uint32_t SYS_ParseIpAddress(std::string_view text) {
  text = plat::trimmed_front(text);
  std::uint32_t value = 0;
  // Each turn reads one part and puts it into its byte. The number ends at the first part that is missing.
  for (int shift = 24; shift >= 0; shift -= 8) {
    std::uint8_t part = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), part);
    // `part` has eight bits, so from_chars itself reports 256 and above. Parts already read are
    // dropped too: "10.300.1" gives 0, not 10.0.0.0.
    if (error == std::errc::result_out_of_range) return 0;
    if (error != std::errc()) break;
    value |= static_cast<std::uint32_t>(part) << shift;
    text.remove_prefix(static_cast<std::size_t>(end - text.data()));
    if (!text.starts_with('.')) break;
    text.remove_prefix(1);
  }
  return value;
}

std::uint32_t SYS_MakeIpAddress(int a, int b, int c, int d) {
  std::uint32_t value = 0;
  // Each turn moves the earlier parts up by one byte, so `a` ends in the highest. The cast keeps a
  // part from spilling into its neighbours: 256 becomes 0, and -1 becomes 255.
  for (const int part : {a, b, c, d}) value = value << 8 | static_cast<std::uint8_t>(part);
  return value;
}

void SYS_SplitU32(std::uint32_t value, std::uint8_t& a, std::uint8_t& b, std::uint8_t& c, std::uint8_t& d) {
  a = static_cast<std::uint8_t>(value >> 24);
  b = static_cast<std::uint8_t>(value >> 16);
  c = static_cast<std::uint8_t>(value >> 8);
  d = static_cast<std::uint8_t>(value);
}

std::string SYS_FormatDottedNumber(std::uint32_t value, bool dropTrailingZeros) {
  std::uint8_t parts[4];
  SYS_SplitU32(value, parts[0], parts[1], parts[2], parts[3]);
  std::size_t count = std::size(parts);
  while (dropTrailingZeros && count > 1 && parts[count - 1] == 0) --count;

  std::string text = std::to_string(parts[0]);
  for (std::size_t i = 1; i < count; ++i) text += '.' + std::to_string(parts[i]);
  return text;
}

std::uint32_t SYS_FindAddressInFile(std::string_view file, std::string_view key) {
  return SYS_ParseIpAddress(tw::io::find_tagged_value(file, key).text);
}

bool SYS_GetFileVersion(std::string_view file, std::string& out) {
  out = tw::io::VersionResource(file).file_version().value_or("");
  return !out.empty();
}

std::string SYS_FormatString(const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  std::string text = tw::utils::vformat(format, arguments);
  va_end(arguments);
  return text;
}

// Adapters whose addresses differ only in the first two bytes get the same number. `found` keeps
// its old text when there is no such adapter.
std::uint32_t SYS_GetAdapterId(std::string_view name, std::string* found) {
  const auto adapter = plat::find_adapter(name);
  if (!adapter) return 0;
  if (found) *found = adapter->name;
  // The address has six bytes, of which the last four are kept.
  return static_cast<std::uint32_t>(adapter->hardware_address);
}

bool SYS_SetIpAddress(std::string_view adapter, std::string_view ip, std::string_view mask,
                      std::string_view gateway) {
  const auto found = plat::find_adapter(adapter);
  return found && plat::set_adapter_address(*found, ip, mask, gateway);
}

int SYS_RunProcess(std::string_view commandLine, bool wait) {
  using Outcome = plat::RunResult::Outcome;
  const std::vector<std::string> arguments = plat::split_command_line(commandLine);
  if (arguments.empty()) return SYS_ProcessNotStarted;
  const plat::RunResult result = wait ? plat::run(arguments) : plat::run_detached(arguments);
  switch (result.outcome) {
    case Outcome::not_found:
    case Outcome::not_permitted:
      return SYS_ProcessNotStarted;
    // There is no exit code yet. This 0 looks like that of a program that ended with code 0, so
    // the caller has to go by `wait`.
    case Outcome::running:
      return 0;
    case Outcome::exited:
      return static_cast<int>(result.exit_code);
    case Outcome::killed:
    case Outcome::timed_out:  // does not happen, because plat::run gets no time limit here
      break;
  }
  return -1;
}

bool SYS_ExitWindows(int flags) {
  // Restart is tested first, so it wins when both flags are set. If it fails, switching off is not
  // tried.
  if (flags & SYS_ExitRestart) return plat::restart_computer();
  return (flags & SYS_ExitShutdown) && plat::power_off_computer();
}

bool SYS_Reboot() {
  return SYS_ExitWindows(SYS_ExitRestart);
}

bool SYS_Shutdown() {
  return SYS_ExitWindows(SYS_ExitShutdown);
}

void SYS_FlushVolume(std::string_view path) {
  plat::flush_drive(path);
}

bool SYS_EnsureFolder(std::string_view folder) {
  std::error_code ignored;
  // The error is ignored because the check below decides. A folder that was there before, or that
  // another thread has just created, counts as success.
  std::filesystem::create_directory(plat::host_path(folder), ignored);
  return plat::folder_exists(folder);
}

std::string SYS_MakeAbsolutePath(std::string_view path) {
  return plat::is_relative(path) ? SYS_JoinPath(plat::working_folder(), path) : std::string(path);
}

void SYS_Exit(int code) {
  plat::exit_now(code);
}
