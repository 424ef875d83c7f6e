#include "platform/processes/process.h"

#include <fcntl.h>
#include <poll.h>
#include <signal.h>
#include <spawn.h>
#include <sys/ioctl.h>
#include <sys/mman.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cctype>
#include <charconv>
#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <mutex>
#include <sstream>
#include <system_error>
#include <thread>

#include "platform/files/files.h"
#include "platform/processes/argument_list.h"
#include "platform/text.h"
#include "platform/threads/thread.h"

namespace fs = std::filesystem;

namespace plat {

namespace {

/// The environment variable that tells a child the number of `exit_descriptor`.
constexpr std::string_view exit_variable = "ELKFW_EXIT_FD=";
/// The descriptor to which a child can write an exit code above 255. It comes right after the standard
/// streams.
constexpr int exit_descriptor = 3;

/// Tells the system how to start a child. The constructor sets what is the same for every child: no signal is
/// blocked or ignored, and the child begins a session of its own. `actions` gets what the child does before
/// its program starts, such as taking its standard streams.
class SpawnPlan {
 public:
  SpawnPlan() {
    posix_spawn_file_actions_init(&actions);
    posix_spawnattr_init(&attributes);

    sigset_t signals;
    sigemptyset(&signals);
    posix_spawnattr_setsigmask(&attributes, &signals);
    sigfillset(&signals);
    posix_spawnattr_setsigdefault(&attributes, &signals);
    // The new session is also a new group of processes. So Child::kill() can end the child together with the
    // programs that it has started, except those that have left the group.
    posix_spawnattr_setflags(&attributes,
                             POSIX_SPAWN_SETSID | POSIX_SPAWN_SETSIGMASK | POSIX_SPAWN_SETSIGDEF);
  }
  ~SpawnPlan() {
    posix_spawnattr_destroy(&attributes);
    posix_spawn_file_actions_destroy(&actions);
  }
  SpawnPlan(const SpawnPlan&) = delete;
  SpawnPlan& operator=(const SpawnPlan&) = delete;

  posix_spawn_file_actions_t actions;
  posix_spawnattr_t attributes;
};

/// Takes over the descriptor `fd`, and returns one for the same file that is greater than exit_descriptor.
/// The child gets its descriptors 0 to 3 one after the other, as copies of ours. If one of ours lay in that
/// range itself, it could be overwritten before it is copied.
Descriptor above_given(int fd) {
  Descriptor taken(fd);
  if (fd < 0 || fd > exit_descriptor) return taken;
  return Descriptor(fcntl(fd, F_DUPFD_CLOEXEC, exit_descriptor + 1));
}

/// Returns a file in memory that holds `content`, and is read from its beginning. Returns no descriptor when
/// that fails.
Descriptor memory_file(std::string_view content) {
  Descriptor file = above_given(memfd_create("child", MFD_CLOEXEC));
  while (file && !content.empty()) {
    const ssize_t written = write(file.get(), content.data(), content.size());
    if (written <= 0) return {};
    content.remove_prefix(static_cast<std::size_t>(written));
  }
  if (file) lseek(file.get(), 0, SEEK_SET);
  return file;
}

Descriptor null_device() {
  return above_given(open("/dev/null", O_RDWR | O_CLOEXEC));
}

/// Returns why `file` could not be started. `error` is the error number of the attempt.
RunResult::Outcome outcome_of(int error, const std::string& file) {
  // For a program that is in no folder of the search path the system may also answer "no access" (EACCES). It
  // does so when it could not look into one of the folders.
  const bool searched = file.find('/') == std::string::npos;
  const bool missing = error == ENOENT || error == ENOTDIR || error == ENAMETOOLONG || error == ELOOP ||
                       (searched && error == EACCES);
  return missing ? RunResult::Outcome::not_found : RunResult::Outcome::not_permitted;
}

/// Returns true when `file` is a program that we may start.
bool may_be_run(const fs::path& file) {
  return file_exists(file.string()) && access(file.c_str(), X_OK) == 0;
}

/// Looks for a program on the search path. The caller may say "Msiexec" where "msiexec" is installed. So when
/// only a name that differs in upper and lower case is found, returns the path of that program. Otherwise
/// returns `name` itself, which the system then looks up on the search path.
std::string on_search_path(const std::string& name) {
  const char* const search_path = std::getenv("PATH");
  std::vector<std::string> folders;
  std::istringstream all(search_path ? search_path : "");
  for (std::string folder; std::getline(all, folder, ':');) {
    if (may_be_run(fs::path(folder) / name)) return name;
    folders.push_back(folder);
  }
  // No folder has the exact name. host_path() also finds a file whose name differs in upper and lower case.
  for (const std::string& folder : folders) {
    const fs::path other = host_path(folder + '/' + name);
    if (may_be_run(other)) return other.string();
  }
  return name;
}

/// Returns the file to start for `name`. A name without a folder is looked for on the search path. A path
/// becomes absolute, because the child changes to its own working folder before it starts the program.
/// Returns an empty text for a path that no file can have, for instance on a drive that does not exist.
std::string program_file(const std::string& name) {
  if (name.find_first_of("/\\") == std::string::npos) return on_search_path(name);
  const fs::path path = host_path(name);
  std::error_code no_folder;
  return path.empty() ? std::string() : fs::absolute(path, no_folder).string();
}

/// Returns the environment for a child: our own, in which `exit_variable` names the descriptor to which the
/// child can write an exit code above 255.
std::vector<char*> child_environment() {
  // The setting is static because the returned list points to its text.
  static std::string exit_setting = std::string(exit_variable) + std::to_string(exit_descriptor);
  std::vector<char*> environment = {exit_setting.data()};
  for (char** variable = environ; *variable; ++variable)
    if (!std::string_view(*variable).starts_with(exit_variable)) environment.push_back(*variable);
  environment.push_back(nullptr);
  return environment;
}

/// Starts `file` as a child and writes the number of the new process to `id`. Returns 0 or the error number.
int spawn(pid_t& id, const std::string& file, const SpawnPlan& plan, std::vector<std::string> arguments) {
  const std::vector<char*> list = argument_list(arguments);
  const std::vector<char*> environment = child_environment();

  // The system does not start a file that is still open for writing (ETXTBSY). A file that we have just
  // written may still be open in another child, until that child starts its own program. So this is tried
  // again for a second.
  int error = ETXTBSY;
  for (int tries = 0; error == ETXTBSY && tries < 100; ++tries) {
    if (tries > 0) std::this_thread::sleep_for(std::chrono::milliseconds(10));
    error = posix_spawnp(&id, file.c_str(), &plan.actions, &plan.attributes, list.data(), environment.data());
  }
  return error;
}

}  // namespace

/// What is known of a child process. The Child object shares this with the thread that goes on waiting for
/// the process when the object is destroyed.
struct Child::State {
  int id = 0;                       ///< the system's number of the child process
  Descriptor end;                   ///< readable once the child has ended
  Descriptor output;                ///< the child's standard output and error; none when nobody wants them
  Descriptor exit_file;             ///< the file to which the child may write an exit code above 255
  std::function<void(char)> taker;  ///< gets each byte of the output

  /// Held while the child's end is taken, and while a signal is sent to the child. Once the end is taken, the
  /// system may give `id` to another process, which must not get the signal.
  std::mutex mutex;
  std::optional<RunResult> result;  ///< set once the child's end is taken

  void pass_output();
  RunResult take_end();
};

/// Hands on the output that is there at this moment. To be called only when there is output to read, when
/// everybody has closed the output, or when the child has ended. Does not wait for the end of the output,
/// because a program that the child has started may go on writing for long after the child's own end.
void Child::State::pass_output() {
  if (!output) return;
  int size = 0;
  ioctl(output.get(), FIONREAD, &size);
  std::string bytes(static_cast<std::size_t>(size), '\0');
  const ssize_t got = size > 0 ? read(output.get(), bytes.data(), bytes.size()) : 0;
  // Without a byte, either everybody has closed the output or the child has ended. Nothing more will be read.
  if (got <= 0) return output.close();
  bytes.resize(static_cast<std::size_t>(got));
  for (const char byte : bytes)
    if (taker) taker(byte);
}

/// Asks the system how the child has ended, and notes that in `result`. To be called only once, after the
/// child's end, because the system then forgets the child.
RunResult Child::State::take_end() {
  // The lock keeps kill() from sending a signal now, because the system may soon give the child's number to
  // another process.
  const std::scoped_lock lock(mutex);
  siginfo_t info{};
  // When the system does not tell how the child has ended, the child counts as killed too.
  if (waitid(P_PIDFD, static_cast<id_t>(end.get()), &info, WEXITED) != 0 || info.si_code != CLD_EXITED) {
    result = RunResult{RunResult::Outcome::killed};
    return *result;
  }
  result = RunResult{RunResult::Outcome::exited, info.si_status};

  // The system passes on only exit codes up to 255. So a child can write a greater one to its file for exit
  // codes. A number in that file takes the place of the code that the system has passed on.
  char text[32];
  const ssize_t size = pread(exit_file.get(), text, sizeof text, 0);
  std::int64_t code = 0;
  const char* const text_end = text + std::max<ssize_t>(size, 0);
  const auto [rest, error] = std::from_chars(text, text_end, code);
  if (error == std::errc() && (rest == text_end || *rest == '\n')) result->exit_code = code;
  return *result;
}

std::unique_ptr<Child> Child::start(const std::vector<std::string>& arguments, const RunOptions& options,
                                    RunResult::Outcome& why) {
  why = RunResult::Outcome::not_found;
  const std::string file = arguments.empty() ? std::string() : program_file(arguments[0]);
  const std::string folder = options.folder.empty() ? "." : host_path(options.folder).string();
  // `file` or `folder` is empty, for instance, when its path lies on a drive that does not exist.
  if (file.empty() || folder.empty()) return nullptr;

  // The caller gets this reason when one of the next steps fails, for instance because there are no
  // descriptors left.
  why = RunResult::Outcome::not_permitted;
  auto state = std::make_shared<State>();
  state->taker = options.output;
  state->exit_file = memory_file({});
  const Descriptor input = options.input ? memory_file(*options.input) : null_device();
  Descriptor output;
  if (options.output) {
    int ends[2];
    if (pipe2(ends, O_CLOEXEC) != 0) return nullptr;
    state->output = Descriptor(ends[0]);
    output = above_given(ends[1]);
  } else {
    output = null_device();
  }
  if (!state->exit_file || !input || !output) return nullptr;

  SpawnPlan plan;
  posix_spawn_file_actions_adddup2(&plan.actions, input.get(), STDIN_FILENO);
  posix_spawn_file_actions_adddup2(&plan.actions, output.get(), STDOUT_FILENO);
  posix_spawn_file_actions_adddup2(&plan.actions, output.get(), STDERR_FILENO);
  posix_spawn_file_actions_adddup2(&plan.actions, state->exit_file.get(), exit_descriptor);
  posix_spawn_file_actions_addclosefrom_np(&plan.actions, exit_descriptor + 1);
  posix_spawn_file_actions_addchdir_np(&plan.actions, folder.c_str());

  const int error = spawn(state->id, file, plan, arguments);
  if (error != 0) {
    why = outcome_of(error, file);
    return nullptr;
  }
  state->end = Descriptor(static_cast<int>(syscall(SYS_pidfd_open, state->id, 0)));
  if (!state->end) {
    // Without this descriptor nobody could wait for the child. So it is ended at once. The minus means its
    // whole group of processes.
    ::kill(-state->id, SIGKILL);
    waitpid(state->id, nullptr, 0);
    return nullptr;
  }
  why = RunResult::Outcome::running;
  return std::unique_ptr<Child>(new Child(std::move(state)));
}

Child::Child(std::shared_ptr<State> state) : state_(std::move(state)) {}

Child::~Child() {
  state_->taker = nullptr;  // whoever wanted the output may be gone from now on
  if (wait(0)) return;      // the child has already ended
  try {
    // The thread "Reaper" waits for the child's end, and also goes on reading its output. Otherwise the child
    // would have to wait for ever when it writes much, or would be ended for writing to nobody. The thread
    // uses a Child object of its own. When that object is destroyed, the child has ended, so no further
    // thread is started.
    Thread::start_detached("Reaper", Priority::lowest, [state = state_] { (void)Child(state).wait(); });
  } catch (const std::system_error&) {
    // No thread could be started. The child runs on, but nobody waits for its end.
  }
}

std::optional<RunResult> Child::wait(int ms) {
  using std::chrono::steady_clock;
  State& state = *state_;
  if (state.result) return state.result;
  // Real time counts here, even while a test moves the program's clock, because the child does not follow
  // that clock.
  const auto start = steady_clock::now();
  while (true) {
    const auto passed = std::chrono::duration_cast<std::chrono::milliseconds>(steady_clock::now() - start);
    const int left = ms < 0 ? forever : static_cast<int>(std::max<std::int64_t>(ms - passed.count(), 0));
    // Without an output, or once it is closed, the second descriptor is -1, which poll() passes over.
    pollfd items[] = {{state.end.get(), POLLIN, 0}, {state.output.get(), POLLIN, 0}};
    if (poll(items, std::size(items), left) < 0) continue;  // interrupted by a signal
    if (items[0].revents || items[1].revents) state.pass_output();
    if (items[0].revents) return state.take_end();
    if (left == 0) return std::nullopt;
  }
}

void Child::kill() {
  const std::scoped_lock lock(state_->mutex);
  if (!state_->result) ::kill(-state_->id, SIGKILL);  // the minus means the child's whole group of processes
}

int Child::id() const {
  return state_->id;
}

int Child::wait_descriptor() const {
  return state_->end.get();
}

RunResult run(const std::vector<std::string>& arguments, const RunOptions& options, int ms) {
  RunResult result;
  const auto child = Child::start(arguments, options, result.outcome);
  if (!child) return result;
  if (const auto ended = child->wait(ms)) return *ended;
  child->kill();
  // A program that waits for a disk which does not answer can't be killed before the disk answers. So the
  // wait for its end has a limit as well, in milliseconds.
  constexpr int limit_ms = 5000;
  (void)child->wait(limit_ms);
  return {RunResult::Outcome::timed_out};
}

RunResult run_detached(const std::vector<std::string>& arguments, const RunOptions& options) {
  RunOptions unread = options;
  unread.output = nullptr;
  RunResult result;
  // The Child object is destroyed at once, but the program runs on.
  (void)Child::start(arguments, unread, result.outcome);
  return result;
}

std::vector<std::string> split_command_line(std::string_view line) {
  std::vector<std::string> arguments;
  bool inside = false;  // an argument has begun
  bool quoted = false;  // a double quote has been opened
  for (std::size_t i = 0; i < line.size(); ++i) {
    const char c = line[i];
    if (!quoted && (c == ' ' || c == '\t')) {
      inside = false;
      continue;
    }
    if (!inside) arguments.emplace_back();
    inside = true;
    std::string& argument = arguments.back();
    if (c == '\\') {
      // Before a double quote, two backslashes stand for one, and a single one makes the quote an ordinary
      // character. Elsewhere all backslashes stay.
      const std::size_t end = std::min(line.find_first_not_of('\\', i), line.size());
      const std::size_t count = end - i;
      const bool before_quote = end < line.size() && line[end] == '"';
      argument.append(before_quote ? count / 2 : count, '\\');
      i = end - 1;
      if (before_quote && count % 2 == 1) argument += line[++i];
    } else if (c != '"') {
      argument += c;
    } else if (quoted && line.substr(i + 1).starts_with('"')) {
      argument += line[++i];  // between quotes, two quotes stand for one
    } else {
      quoted = !quoted;
    }
  }
  return arguments;
}

namespace {

/// Returns what the system tells of a process in the file `name`. `process` is the process's folder in /proc.
/// Empty when the process has ended meanwhile.
std::string process_file(const fs::path& process, const char* name) {
  return read_file((process / name).string()).value_or("");
}

/// Returns what follows the last `separator`, or the whole text when there is none.
std::string_view after_last(std::string_view text, char separator) {
  return text.substr(text.rfind(separator) + 1);  // npos + 1 is 0
}

/// Returns the name of a program without the ending ".exe". On this system only programs of Windows have this
/// ending, but callers may write it for any program, or leave it out.
std::string_view without_exe(std::string_view name) {
  const std::size_t end = name.size() - std::min<std::size_t>(name.size(), 4);
  return equal_ignoring_case(name.substr(end), ".exe") ? name.substr(0, end) : name;
}

}  // namespace

bool is_process_running(std::string_view executable) {
  const std::string_view name = without_exe(executable);
  if (name.empty()) return false;
  const auto is_wanted = [name](std::string_view file) {
    return equal_ignoring_case(without_exe(file), name);
  };
  std::error_code unreadable;
  for (const fs::directory_entry& process : fs::directory_iterator("/proc", unreadable)) {
    if (!std::isdigit(process.path().filename().native()[0])) continue;
    // A process has two names, and either may be the wanted one. The first stands between brackets in the
    // file "stat", but the system cuts it after 15 bytes. The second begins the command line, and ends with a
    // zero byte. For a script it is the name of the script's interpreter.
    const std::string status = process_file(process, "stat");
    const std::size_t open = status.find('('), close = status.rfind(") ");
    // The letter behind the first name is Z for a process that has ended, but whose parent has not yet
    // noticed.
    const bool has_ended = close == std::string::npos || status[close + 2] == 'Z';
    if (has_ended) continue;
    const std::string command = process_file(process, "cmdline");
    if (is_wanted(std::string_view(status).substr(open + 1, close - open - 1)) ||
        is_wanted(after_last(command.c_str(), '/')))
      return true;
  }
  return false;
}

}  // namespace plat
