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

/// Returns the arguments with which this process was started. The first one is the program's name.
std::vector<std::string> command_line() {
  std::ifstream file("/proc/self/cmdline", std::ios::binary);
  std::vector<std::string> arguments;
  for (std::string argument; std::getline(file, argument, '\0');) arguments.push_back(argument);
  return arguments;
}

}  // namespace

const std::string& program_path() {
  // The path is asked for only once, because an update may later move the running file to another name.
  static const std::string path = [] {
    std::error_code unreadable;
    std::string link = fs::read_symlink("/proc/self/exe", unreadable).string();
    // When the running file was removed or replaced, the system adds this text to its path.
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

/// The descriptor of the InstanceLock that this process holds; -1 when it holds none.
std::atomic<int> instance_lock = -1;

/// What happens to the InstanceLock when a new program takes over this process.
enum class Lock { released, kept };

/// Makes the program `file` take over this process. Returns only when that has failed. The signals are then
/// handled as before. But an alarm that was running is off, and the descriptors keep the marks by which the
/// system closes them when a new program starts.
void replace_process(const char* file, const char* const arguments[], Lock lock) {
  // The new program shall start with every signal at its default. The system itself takes away the handlers,
  // but it would hand on which signals are ignored or blocked, and a running alarm. Only SIGHUP stays
  // ignored, because whoever has started this program by nohup wants it to outlive the terminal.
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

  // All descriptors but the standard streams are marked, so that the system closes them when the new program
  // starts. The InstanceLock ends with its descriptor. So to keep the lock, that descriptor has to stay open.
  close_range(STDERR_FILENO + 1, ~0u, CLOSE_RANGE_CLOEXEC);
  if (lock == Lock::kept) fcntl(instance_lock, F_SETFD, 0);
  execv(file, const_cast<char* const*>(arguments));

  // The new program could not be started.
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
  // The path must not be copied here, because a program that has failed may find its heap locked.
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
  constexpr std::size_t longest = 200;  // because a file name may have no more than 255 bytes
  if (name.size() > longest) name.erase(0, name.size() - longest);
  const std::string file = "/run/lock/elkfw" + name;

  // Every user may write to this folder. So a link is not followed, because anybody may have put it there.
  // With O_NONBLOCK the program does not have to wait if somebody has put a pipe in place of the file. The
  // first attempt is made without O_CREAT, because with it the system may refuse a file that belongs to
  // another user.
  constexpr int flags = O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC;
  descriptor_ = Descriptor(open(file.c_str(), flags));
  if (!descriptor_ && errno == ENOENT) {
    descriptor_ = Descriptor(open(file.c_str(), flags | O_CREAT, 0444));
    // All users have to be able to open the file, but the umask may have taken this right away.
    if (descriptor_) fchmod(descriptor_.get(), 0444);
  }
  // Only a lock that another process holds makes this process a second one. When the file can't be opened or
  // locked for another reason, the program counts as the first, so that it can start.
  first_ = flock(descriptor_.get(), LOCK_EX | LOCK_NB) == 0 || errno != EWOULDBLOCK;
  if (first_) instance_lock = descriptor_.get();
}

InstanceLock::~InstanceLock() {
  if (first_) instance_lock = -1;
}

namespace {

/// The event that termination_request() returns.
Event& termination() {
  static Event event(Event::Reset::manual);
  return event;
}

void on_termination_signal(int) {
  // The signal may have interrupted code that has yet to read errno.
  const int interrupted = errno;
  termination().set();
  errno = interrupted;
}

}  // namespace

Event& termination_request() {
  Event& event = termination();  // the event has to exist before the first signal comes
  struct sigaction action {};
  action.sa_handler = on_termination_signal;
  action.sa_flags = SA_RESTART;
  for (const int signal : {SIGTERM, SIGINT}) sigaction(signal, &action, nullptr);
  // signal() returns how SIGHUP was handled before. If SIGHUP was ignored, it stays ignored.
  if (signal(SIGHUP, SIG_IGN) != SIG_IGN) sigaction(SIGHUP, &action, nullptr);
  return event;
}

}  // namespace plat
