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

constexpr std::string_view exit_variable = "ELKFW_EXIT_FD=";
constexpr int exit_descriptor = 3;  // right after the standard streams

/// What a child is given: its descriptors in their order, its signals and its place among the processes.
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
    // A session of its own, so that the child can be ended with all that it started.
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

/// A descriptor above those that a child is given, so that giving one does not overwrite another.
Descriptor above_given(int fd) {
  Descriptor low(fd);
  if (fd < 0 || fd > exit_descriptor) return low;
  return Descriptor(fcntl(fd, F_DUPFD_CLOEXEC, exit_descriptor + 1));
}

/// A file in memory that holds `content`, read from its beginning.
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

/// Why `file` did not start.
RunResult::Outcome outcome_of(int error, const std::string& file) {
  // A folder of the search path that is closed to us refuses every program that is nowhere.
  const bool searched = file.find('/') == std::string::npos;
  const bool missing = error == ENOENT || error == ENOTDIR || error == ENAMETOOLONG || error == ELOOP ||
                       (searched && error == EACCES);
  return missing ? RunResult::Outcome::not_found : RunResult::Outcome::not_permitted;
}

bool may_be_run(const fs::path& file) {
  return file_exists(file.string()) && access(file.c_str(), X_OK) == 0;
}

/// The search path knows upper and lower case apart, those who name a program do not: "Msiexec" is installed
/// as "msiexec". The name itself when it is found as it is, or not at all.
std::string on_search_path(const std::string& name) {
  const char* const search_path = std::getenv("PATH");
  std::vector<std::string> folders;
  std::istringstream all(search_path ? search_path : "");
  for (std::string folder; std::getline(all, folder, ':');) {
    if (may_be_run(fs::path(folder) / name)) return name;
    folders.push_back(folder);
  }
  for (const std::string& folder : folders) {
    const fs::path other = host_path(folder + '/' + name);
    if (may_be_run(other)) return other.string();
  }
  return name;
}

/// A path as the program writes it, from our working folder; a bare name is looked for on the search path.
std::string program_file(const std::string& name) {
  if (name.find_first_of("/\\") == std::string::npos) return on_search_path(name);
  const fs::path path = host_path(name);
  std::error_code no_folder;
  return path.empty() ? std::string() : fs::absolute(path, no_folder).string();
}

/// Our own environment, with the descriptor to which the child writes a wide exit code.
std::vector<char*> child_environment() {
  static std::string exit_setting = std::string(exit_variable) + std::to_string(exit_descriptor);
  std::vector<char*> environment = {exit_setting.data()};
  for (char** variable = environ; *variable; ++variable)
    if (!std::string_view(*variable).starts_with(exit_variable)) environment.push_back(*variable);
  environment.push_back(nullptr);
  return environment;
}

/// Returns 0 or the error number.
int spawn(pid_t& id, const std::string& file, const SpawnPlan& plan, std::vector<std::string> arguments) {
  const std::vector<char*> list = argument_list(arguments);
  const std::vector<char*> environment = child_environment();

  // A program that was just written may for a moment be open in a child that another thread is starting.
  int error = ETXTBSY;
  for (int tries = 0; error == ETXTBSY && tries < 100; ++tries) {
    if (tries > 0) std::this_thread::sleep_for(std::chrono::milliseconds(10));
    error = posix_spawnp(&id, file.c_str(), &plan.actions, &plan.attributes, list.data(), environment.data());
  }
  return error;
}

}  // namespace

struct Child::State {
  int id = 0;
  Descriptor end;                   ///< readable once the child has ended
  Descriptor output;                ///< its standard output and error, if anybody wants them
  Descriptor exit_file;             ///< where it may write a wide exit code
  std::function<void(char)> taker;  ///< of its output

  std::mutex mutex;  ///< held while the end is taken, or a signal sent to an id that is still the child's
  std::optional<RunResult> result;

  void pass_output();
  RunResult take_end();
};

/// Hands on the output that is there at this moment. A child's child may go on adding to it.
void Child::State::pass_output() {
  if (!output) return;
  int size = 0;
  ioctl(output.get(), FIONREAD, &size);
  std::string bytes(static_cast<std::size_t>(size), '\0');
  const ssize_t got = size > 0 ? read(output.get(), bytes.data(), bytes.size()) : 0;
  if (got <= 0) return output.close();  // everybody closed it
  bytes.resize(static_cast<std::size_t>(got));
  for (const char byte : bytes)
    if (taker) taker(byte);
}

RunResult Child::State::take_end() {
  const std::scoped_lock lock(mutex);
  siginfo_t info{};
  if (waitid(P_PIDFD, static_cast<id_t>(end.get()), &info, WEXITED) != 0 || info.si_code != CLD_EXITED) {
    result = RunResult{RunResult::Outcome::killed};
    return *result;
  }
  result = RunResult{RunResult::Outcome::exited, info.si_status};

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
  if (file.empty() || folder.empty()) return nullptr;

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
  if (!state->end) {  // out of descriptors: nobody could wait for it
    ::kill(-state->id, SIGKILL);
    waitpid(state->id, nullptr, 0);
    return nullptr;
  }
  why = RunResult::Outcome::running;
  return std::unique_ptr<Child>(new Child(std::move(state)));
}

Child::Child(std::shared_ptr<State> state) : state_(std::move(state)) {}

Child::~Child() {
  state_->taker = nullptr;
  if (wait(0)) return;
  try {
    // Its output is still read, or the child would stand still or die of writing.
    Thread::start_detached("Reaper", Priority::lowest, [state = state_] { (void)Child(state).wait(); });
  } catch (const std::system_error&) {
    // Without a thread for it the child runs on all the same.
  }
}

std::optional<RunResult> Child::wait(int ms) {
  using std::chrono::steady_clock;
  State& state = *state_;
  if (state.result) return state.result;
  const auto start = steady_clock::now();
  while (true) {
    const auto passed = std::chrono::duration_cast<std::chrono::milliseconds>(steady_clock::now() - start);
    const int left = ms < 0 ? forever : static_cast<int>(std::max<std::int64_t>(ms - passed.count(), 0));
    pollfd items[] = {{state.end.get(), POLLIN, 0}, {state.output.get(), POLLIN, 0}};
    if (poll(items, std::size(items), left) < 0) continue;  // interrupted by a signal
    if (items[0].revents || items[1].revents) state.pass_output();
    if (items[0].revents) return state.take_end();
    if (left == 0) return std::nullopt;
  }
}

void Child::kill() {
  const std::scoped_lock lock(state_->mutex);
  if (!state_->result) ::kill(-state_->id, SIGKILL);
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
  // Whoever hangs in a dead drive ends only when the drive answers.
  constexpr int limit_ms = 5000;
  (void)child->wait(limit_ms);
  return {RunResult::Outcome::timed_out};
}

RunResult run_detached(const std::vector<std::string>& arguments, const RunOptions& options) {
  RunOptions unread = options;
  unread.output = nullptr;
  RunResult result;
  (void)Child::start(arguments, unread, result.outcome);
  return result;
}

std::vector<std::string> split_command_line(std::string_view line) {
  std::vector<std::string> arguments;
  bool inside = false;  // an argument has begun
  bool quoted = false;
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
      const std::size_t end = std::min(line.find_first_not_of('\\', i), line.size());
      const std::size_t count = end - i;
      const bool before_quote = end < line.size() && line[end] == '"';
      argument.append(before_quote ? count / 2 : count, '\\');
      i = end - 1;
      if (before_quote && count % 2 == 1) argument += line[++i];
    } else if (c != '"') {
      argument += c;
    } else if (quoted && line.substr(i + 1).starts_with('"')) {
      argument += line[++i];  // a doubled quote stands for itself
    } else {
      quoted = !quoted;
    }
  }
  return arguments;
}

namespace {

/// Empty when the process has ended meanwhile.
std::string process_file(const fs::path& process, const char* name) {
  return read_file((process / name).string()).value_or("");
}

std::string_view after_last(std::string_view text, char separator) {
  return text.substr(text.rfind(separator) + 1);  // npos + 1 is 0
}

/// A Windows program keeps the ending ".exe" here; other programs have none.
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
    // "12 (short name) S ...": the short name is all there is of a script, but it ends after 15 bytes.
    const std::string status = process_file(process, "stat");
    const std::size_t open = status.find('('), close = status.rfind(") ");
    if (close == std::string::npos || status[close + 2] == 'Z') continue;  // it has ended
    const std::string command = process_file(process, "cmdline");
    if (is_wanted(std::string_view(status).substr(open + 1, close - open - 1)) ||
        is_wanted(after_last(command.c_str(), '/')))
      return true;
  }
  return false;
}

}  // namespace plat
