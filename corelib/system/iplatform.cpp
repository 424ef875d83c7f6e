#include "corelib/system/iplatform.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <thread>

#include "corelib/exception.h"
#include "corelib/io/paths.h"
#include "corelib/text.h"

namespace tw::system {

namespace {

/// `bytes` in a unit of 1024 to the given power, cut off (never rounded up) after its decimals.
std::string in_unit(std::uint64_t bytes, int power, int decimals) {
  constexpr std::array names{"byte", "KB", "MB", "GB", "TB", "PB", "EB"};
  constexpr int tera = 4;
  // Large amounts are too many bytes for a double, and are counted in mebibytes. The little more keeps an
  // exact multiple from falling short in the division.
  const bool is_large = power >= tera;
  const double source =
      is_large ? static_cast<double>(bytes >> 20) + 0.001 : static_cast<double>(bytes) + 0.00001;
  const double unit = std::pow(1024.0, is_large ? power - 2 : power);
  const double parts = std::pow(10.0, decimals);
  return fmt::format("{:.{}f} {}", std::floor(source / (unit / parts)) / parts, decimals, names[power]);
}

}  // namespace

IPlatform::IPlatform(const platform_events_t& events) : events_(events) {
  if (!text::initialize()) throw Exception("text initialization failed");
  if (events_.init_callback && !events_.init_callback()) {
    throw Exception("internal error (init_callback failed)");
  }
}

IPlatform::~IPlatform() {
  if (events_.exit_callback) events_.exit_callback();
  text::cleanup();
}

void IPlatform::notifyThreadStart() const {
  if (events_.thread_start_callback) events_.thread_start_callback();
}

int IPlatform::notifyThreadExit() const {
  return events_.thread_exit_callback ? events_.thread_exit_callback() : 0;
}

void IPlatform::yield() {
  std::this_thread::yield();
}

std::wstring IPlatform::executableFilePath(std::wstring_view name) const {
  return join_windows_path(getExecutableFolder(), name);
}

std::string IPlatform::formatByteSize(std::uint64_t bytes) {
  if (bytes < 1024) return in_unit(bytes, 0, 0);
  constexpr int exa = 6;
  for (int power = 1; power < exa; ++power) {
    std::uint64_t limit = std::uint64_t{10} << (10 * power);
    for (int decimals = 2; decimals >= 0; --decimals, limit *= 10) {
      if (bytes < limit) return in_unit(bytes, power, decimals);
    }
  }
  return in_unit(bytes, exa, 2);
}

std::wstring join_windows_path(std::wstring_view folder, std::wstring_view name) {
  const io::Path joined = io::join_paths(text::wide_to_utf8(folder), text::wide_to_utf8(name));
  return normalize_folder(text::utf8_to_wide(joined.native()), false);
}

std::wstring normalize_folder(std::wstring_view path, bool trailing_backslash) {
  std::wstring normal(path);
  std::ranges::replace(normal, L'/', L'\\');
  if (trailing_backslash && !normal.empty() && normal.back() != L'\\') normal += L'\\';
  return normal;
}

}  // namespace tw::system
