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

/// Returns the size as text, such as "1.50 KB". The unit is 1024^`power` bytes, so 1 stands for "KB" and 2
/// for "MB". The number gets `decimals` digits after its point, and further digits are cut off.
std::string in_unit(std::uint64_t bytes, int power, int decimals) {
  constexpr std::array names{"byte", "KB", "MB", "GB", "TB", "PB", "EB"};
  constexpr int tera = 4;
  // A double cannot hold each large number of bytes exactly. So from a terabyte on `source` and `unit` are
  // counted in mebibytes (1024^2 bytes), and below that in bytes.
  const bool is_large = power >= tera;
  // In both cases a small fraction is added, because an exact multiple of the unit could otherwise come out a
  // little too small in the division below.
  const double source =
      is_large ? static_cast<double>(bytes >> 20) + 0.001 : static_cast<double>(bytes) + 0.00001;
  const double unit = std::pow(1024.0, is_large ? power - 2 : power);
  // The size is counted in the smallest steps that the decimals can show, and cut off there.
  const double steps_per_unit = std::pow(10.0, decimals);
  const double shown = std::floor(source / (unit / steps_per_unit)) / steps_per_unit;
  return fmt::format("{:.{}f} {}", shown, decimals, names[power]);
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
  // From a kilobyte on, a size below 10 units has two decimals, below 100 units one, and below 1000 units
  // none. A size of 1000 units or more is shown in the next unit.
  constexpr int exa = 6;
  for (int power = 1; power < exa; ++power) {
    std::uint64_t limit = std::uint64_t{10} << (10 * power);  // 10 units, in bytes
    for (int decimals = 2; decimals >= 0; --decimals, limit *= 10) {
      if (bytes < limit) return in_unit(bytes, power, decimals);
    }
  }
  // Exabytes are the last unit, and always have two decimals.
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
