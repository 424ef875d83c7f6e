// What platform/host.h says of threads is in threads/thread.cpp, of the clock in clock.cpp.
#include "platform/host.h"

#include <fcntl.h>
#include <pwd.h>
#include <signal.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <filesystem>
#include <fstream>
#include <limits>
#include <sstream>
#include <thread>
#include <utility>

#include "platform/clock.h"
#include "platform/files/descriptor.h"
#include "platform/files/files.h"

namespace plat {

std::string last_error_text() {
  const char* const text = strerrordesc_np(errno);
  return text ? text : "";
}

void write_debug_output(std::string_view text) {
  if (!text.empty()) std::fwrite(text.data(), 1, text.size(), stderr);
}

std::string home_folder() {
  if (const char* const home = std::getenv("HOME"); home && *home) return home;
  // A system service is started without that variable.
  std::array<char, 4096> texts{};
  passwd user{}, *found = nullptr;
  getpwuid_r(geteuid(), &user, texts.data(), texts.size(), &found);
  return found && found->pw_dir ? found->pw_dir : "";
}

std::string user_settings_folder() {
  if (const char* const chosen = std::getenv("XDG_CONFIG_HOME"); chosen && *chosen == '/') return chosen;
  const std::filesystem::path home = home_folder();
  return home.empty() ? "" : (home / ".config").string();
}

std::vector<ContentType> content_types() {
  std::vector<ContentType> types;
  std::ifstream file("/etc/mime.types");
  for (std::string line; std::getline(file, line);) {
    std::istringstream words(line.substr(0, line.find('#')));
    ContentType one;
    if (!(words >> one.name)) continue;
    for (std::string extension; words >> extension;) one.extensions.push_back(extension);
    types.push_back(std::move(one));
  }
  return types;
}

std::string temporary_folder() {
  std::error_code none;
  return std::filesystem::temp_directory_path(none).string();
}

std::optional<std::string> create_temporary_file(std::string_view folder) {
  const std::filesystem::path place = host_path(folder);
  if (place.empty()) return std::nullopt;
  const std::string extension = ".tmp";
  std::string path = place / ("XXXXXX" + extension);
  if (!Descriptor(mkostemps(path.data(), static_cast<int>(extension.size()), O_CLOEXEC))) return std::nullopt;
  return std::filesystem::path(path).filename().string();
}

bool is_administrator() {
  return geteuid() == 0;
}

std::uint32_t processor_count() {
  return std::max(std::thread::hardware_concurrency(), 1u);
}

std::optional<std::int64_t> processor_ticks() {
  timespec used{};
  if (clock_gettime(CLOCK_PROCESS_CPUTIME_ID, &used) != 0) return std::nullopt;
  return used.tv_sec * ticks_per_second + used.tv_nsec / (1'000'000'000 / ticks_per_second);
}

std::optional<std::uint64_t> committed_memory() {
  // The file counts in pages. Its sixth number is that of data and stack.
  std::ifstream figures("/proc/self/statm");
  std::uint64_t pages = 0;
  for (int i = 0; i < 6; ++i) figures >> pages;
  if (!figures) return std::nullopt;
  return pages * static_cast<std::uint64_t>(sysconf(_SC_PAGESIZE));
}

std::uint32_t process_id() {
  return static_cast<std::uint32_t>(getpid());
}

bool is_process_alive(std::uint32_t id) {
  // To the system, 0 and negative numbers mean groups of processes.
  if (id == 0 || id > std::numeric_limits<pid_t>::max()) return false;
  return kill(static_cast<pid_t>(id), 0) == 0 || errno == EPERM;
}

}  // namespace plat
