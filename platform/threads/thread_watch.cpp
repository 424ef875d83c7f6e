#include "platform/threads/thread_watch.h"

#include <dirent.h>
#include <fcntl.h>
#include <sys/resource.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cstdlib>
#include <memory>
#include <string>
#include <string_view>

namespace plat {
namespace {

/// The file begins "ID (NAME) STATE". That of a thread which has ended is empty.
bool is_awake(const Descriptor& state) {
  std::array<char, 48> bytes{};
  const ssize_t size = pread(state.get(), bytes.data(), bytes.size(), 0);
  const std::string_view text(bytes.data(), size > 0 ? static_cast<std::size_t>(size) : 0);
  const std::size_t name_end = text.rfind(") ");
  return name_end != text.npos && text.find_first_of("RD", name_end) == name_end + 2;
}

int niceness_of(pid_t thread) {
  return getpriority(PRIO_PROCESS, static_cast<id_t>(thread));
}

}  // namespace

bool ThreadWatch::others_sleep() {
  const std::unique_ptr<DIR, int (*)(DIR*)> folder(opendir("/proc/self/task"), closedir);
  if (!folder) return true;
  const pid_t own = gettid();
  // The folder names them in the order of their start, so most are where they were at the last look.
  auto thread = threads_.begin();
  while (const dirent* const entry = readdir(folder.get())) {
    const pid_t id = std::atoi(entry->d_name);
    if (id == 0 || id == own) continue;
    const auto known = std::ranges::find(thread, threads_.end(), id, &Thread::id);
    if (known != threads_.end()) {
      thread = threads_.erase(thread, known);
    } else {
      const std::string state = std::string(entry->d_name) + "/stat";
      thread = threads_.insert(
          thread, {id, Descriptor(openat(dirfd(folder.get()), state.c_str(), O_RDONLY | O_CLOEXEC))});
    }
    if (is_awake(thread->state) && niceness_of(id) <= niceness_of(own)) return false;
    ++thread;
  }
  threads_.erase(thread, threads_.end());
  return true;
}

}  // namespace plat
