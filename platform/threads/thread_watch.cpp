#include "platform/threads/thread_watch.h"

#include <dirent.h>
#include <fcntl.h>
#include <sys/resource.h>
#include <unistd.h>

#include <array>
#include <memory>
#include <string_view>
#include <utility>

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

int niceness_of(const std::string& thread) {
  return getpriority(PRIO_PROCESS, static_cast<id_t>(std::stoi(thread)));
}

}  // namespace

bool ThreadWatch::others_sleep() {
  const std::unique_ptr<DIR, int (*)(DIR*)> threads(opendir("/proc/self/task"), closedir);
  if (!threads) return true;
  const std::string own = std::to_string(gettid());
  auto known = std::exchange(states_, {});
  bool sleep = true;
  while (const dirent* const entry = readdir(threads.get())) {
    const std::string id = entry->d_name;
    if (id.starts_with('.')) continue;
    Descriptor& state = states_[id] = std::move(known[id]);
    if (!state)
      state = Descriptor(openat(dirfd(threads.get()), (id + "/stat").c_str(), O_RDONLY | O_CLOEXEC));
    if (sleep && id != own && is_awake(state)) sleep = niceness_of(id) > niceness_of(own);
  }
  return sleep;
}

}  // namespace plat
