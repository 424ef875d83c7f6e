#include "platform/processes/program.h"

#include <fcntl.h>
#include <signal.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <cerrno>
#include <filesystem>
#include <fstream>

#include "platform/processes/argument_list.h"
#include "platform/settings.h"
#include "platform/threads/thread.h"

namespace fs = std::filesystem;

namespace plat {

namespace {

std::vector<std::string> command_line() {
  std::ifstream file("/proc/self/cmdline", std::ios::binary);
  std::vector<std::string> arguments;
  for (std::string argument; std::getline(file, argument, '\0');) arguments.push_back(argument);
  return arguments;
}

}  // namespace

std::string program_path() {
  // Kept from the first call on: an update may move the running file aside.
  static const std::string path = [] {
    std::error_code unreadable;
    std::string link = fs::read_symlink("/proc/self/exe", unreadable).string();
    constexpr std::string_view replaced = " (deleted)";
    if (link.ends_with(replaced) && !fs::exists(link)) link.resize(link.size() - replaced.size());
    return link;
  }();
  return path;
}

std::vector<std::string> program_arguments() {
  std::vector<std::string> arguments = command_line();
  if (!arguments.empty()) arguments.erase(arguments.begin());
  return arguments;
}

namespace {

/// The descriptor of the lock that this process holds.
std::atomic<int> instance_lock = -1;

enum class Lock { released, kept };

/// Returns only when there is no new program; all is then as before, but that an alarm is off.
void replace_process(const char* file, const char* const arguments[], Lock lock) {
  // The new program starts with every signal at its default. Handlers end by themselves, but ignored signals,
  // the mask and an alarm would be handed on. SIGHUP alone stays ignored: whoever started this program by
  // nohup wants it to outlive the terminal.
  std::array<struct sigaction, NSIG> before{};
  struct sigaction standard {};
  standard.sa_handler = SIG_DFL;
  for (int signal = 1; signal < NSIG; ++signal)
    if (sigaction(signal, nullptr, &before[signal]) == 0 && before[signal].sa_handler == SIG_IGN &&
        signal != SIGHUP)
      sigaction(signal, &standard, nullptr);
  sigset_t none, mask;
  sigemptyset(&none);
  pthread_sigmask(SIG_SETMASK, &none, &mask);
  alarm(0);

  close_range(STDERR_FILENO + 1, ~0u, CLOSE_RANGE_CLOEXEC);
  if (lock == Lock::kept) fcntl(instance_lock, F_SETFD, 0);
  execv(file, const_cast<char* const*>(arguments));

  pthread_sigmask(SIG_SETMASK, &mask, nullptr);
  for (int signal = 1; signal < NSIG; ++signal)
    if (before[signal].sa_handler == SIG_IGN) sigaction(signal, &before[signal], nullptr);
}

}  // namespace

void restart_self() {
  if (setting_is_on("supervised")) exit_now(exit_code_for_restart);
  std::vector<std::string> arguments = command_line();
  replace_process(program_path().c_str(), argument_list(arguments).data(), Lock::released);
}

void become(const char* const arguments[]) {
  replace_process(program_path().c_str(), arguments, Lock::kept);
}

void adopt_children() {
  std::ifstream children("/proc/thread-self/children");
  for (pid_t id; children >> id;)
    Thread::start_detached("Reaper", Priority::lowest, [id] { waitpid(id, nullptr, 0); });
}

void exit_now(int code) {
  _exit(code);
}

InstanceLock::InstanceLock() {
  std::string name = program_path();
  std::replace(name.begin(), name.end(), '/', '_');
  constexpr std::size_t longest = 200;  // of a file name's 255 bytes
  if (name.size() > longest) name.erase(0, name.size() - longest);
  const std::string file = "/run/lock/elkfw" + name;

  // Everybody may write there, so a link that somebody put in this place is not followed. The file of another
  // user opens only without O_CREAT.
  constexpr int flags = O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC;
  descriptor_ = Descriptor(open(file.c_str(), flags));
  if (!descriptor_ && errno == ENOENT) {
    descriptor_ = Descriptor(open(file.c_str(), flags | O_CREAT, 0444));
    if (descriptor_) fchmod(descriptor_.get(), 0444);  // whatever our umask
  }
  // Where there can be no lock file the program starts all the same.
  first_ = flock(descriptor_.get(), LOCK_EX | LOCK_NB) == 0 || errno != EWOULDBLOCK;
  if (first_) instance_lock = descriptor_.get();
}

InstanceLock::~InstanceLock() {
  if (first_) instance_lock = -1;
}

namespace {

Event& termination() {
  static Event event(Event::Reset::manual);
  return event;
}

void on_termination_signal(int) {
  const int interrupted = errno;
  termination().set();
  errno = interrupted;
}

}  // namespace

Event& termination_request() {
  Event& event = termination();  // made before the first signal can need it
  struct sigaction action {};
  action.sa_handler = on_termination_signal;
  action.sa_flags = SA_RESTART;
  for (const int signal : {SIGTERM, SIGINT}) sigaction(signal, &action, nullptr);
  if (signal(SIGHUP, SIG_IGN) != SIG_IGN) sigaction(SIGHUP, &action, nullptr);
  return event;
}

}  // namespace plat
