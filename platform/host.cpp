// Some functions of platform/host.h are elsewhere: those for threads in threads/thread.cpp, and
// now_microseconds() in clock.cpp.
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
  // A system service may be started without the variable HOME. Then the system's list of users tells the
  // folder.
  std::array<char, 4096> texts{};
  passwd user{}, *found = nullptr;
  getpwuid_r(geteuid(), &user, texts.data(), texts.size(), &found);
  return found && found->pw_dir ? found->pw_dir : "";
}

std::string user_settings_folder() {
  // The standard of XDG_CONFIG_HOME allows only absolute paths, and asks programs to ignore any other value.
  if (const char* const chosen = std::getenv("XDG_CONFIG_HOME"); chosen && *chosen == '/') return chosen;
  const std::filesystem::path home = home_folder();
  return home.empty() ? "" : (home / ".config").string();
}

std::vector<ContentType> content_types() {
  std::vector<ContentType> types;
  // Each line holds a type and its extensions, separated by blanks. A '#' begins a comment.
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
  std::string path = place / ("XXXXXX" + extension);  // the system replaces the six X to make a new name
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
  // The file holds sizes in memory pages. The sixth number is the size of data and stack.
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
  // kill() would take 0 and negative numbers for groups of processes.
  if (id == 0 || id > std::numeric_limits<pid_t>::max()) return false;
  // The signal 0 only asks whether the process exists. EPERM means that it exists, but belongs to another
  // user.
  return kill(static_cast<pid_t>(id), 0) == 0 || errno == EPERM;
}

}  // namespace plat
