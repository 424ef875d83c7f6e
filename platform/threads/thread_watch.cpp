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

/// Returns true when a thread runs, or waits for a processor or the disk. `state` is the thread's file in
/// /proc. It begins with "ID (NAME) STATE", where STATE is one letter, and is empty once the thread has
/// ended.
bool is_awake(const Descriptor& state) {
  std::array<char, 48> bytes{};
  const ssize_t size = pread(state.get(), bytes.data(), bytes.size(), 0);
  const std::string_view text(bytes.data(), size > 0 ? static_cast<std::size_t>(size) : 0);
  const std::size_t name_end = text.rfind(") ");
  return name_end != text.npos && text.find_first_of("RD", name_end) == name_end + 2;
}

/// Returns how readily a thread gives way to others: a greater number means a lower priority.
int niceness_of(pid_t thread) {
  return getpriority(PRIO_PROCESS, static_cast<id_t>(thread));
}

}  // namespace

bool ThreadWatch::others_sleep() {
  const std::unique_ptr<DIR, int (*)(DIR*)> folder(opendir("/proc/self/task"), closedir);
  if (!folder) return true;  // nobody can tell what the threads do, so the caller does not wait for them
  const pid_t own = gettid();
  // The folder names the threads in the order of their start, as `threads_` does. So each thread is looked
  // for from the place behind the one before. Whatever is passed over on the way has ended, and is removed.
  auto thread = threads_.begin();
  while (const dirent* const entry = readdir(folder.get())) {
    const pid_t id = std::atoi(entry->d_name);
    if (id == 0 || id == own) continue;  // the entries "." and ".." give 0
    const auto known = std::ranges::find(thread, threads_.end(), id, &Thread::id);
    if (known != threads_.end()) {
      thread = threads_.erase(thread, known);
    } else {
      const std::string state = std::string(entry->d_name) + "/stat";
      thread = threads_.insert(
          thread, {id, Descriptor(openat(dirfd(folder.get()), state.c_str(), O_RDONLY | O_CLOEXEC))});
    }
    // After an early return, the threads behind this one stay in `threads_` for a later call.
    if (is_awake(thread->state) && niceness_of(id) <= niceness_of(own)) return false;
    ++thread;
  }
  threads_.erase(thread, threads_.end());
  return true;
}

}  // namespace plat
