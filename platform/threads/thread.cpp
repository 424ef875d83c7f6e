#include "platform/threads/thread.h"

#include <pthread.h>
#include <sched.h>
#include <signal.h>
#include <sys/resource.h>
#include <unistd.h>

#include <array>
#include <cstddef>
#include <memory>
#include <mutex>
#include <new>
#include <utility>

#include "platform/host.h"

namespace plat {
namespace {

struct Scheduling {
  int policy;
  int real_time_priority;
  int niceness;
};

/// In the order of Priority. The real-time ones stay below 50, where the system serves its interrupts.
constexpr std::array<Scheduling, 5> scheduling{{
    {SCHED_FIFO, 45, 0},
    {SCHED_FIFO, 40, 0},
    {SCHED_OTHER, 0, 0},
    {SCHED_BATCH, 0, 10},
    {SCHED_IDLE, 0, 19},
}};

constexpr std::size_t longest_name = 15;
constexpr std::size_t signal_stack_size = 64 * 1024;

std::mutex refusal_mutex;
std::function<void()> refusal_report;

void report_refusal() {
  std::function<void()> report;
  {
    const std::scoped_lock lock(refusal_mutex);
    report = std::exchange(refusal_report, nullptr);
  }
  if (report) report();
}

bool schedule(pid_t thread, Priority priority) {
  const Scheduling& wanted = scheduling[static_cast<std::size_t>(priority)];
  // Threads and programs that a real-time thread starts do not inherit its priority.
  const int policy = wanted.policy == SCHED_FIFO ? SCHED_FIFO | SCHED_RESET_ON_FORK : wanted.policy;
  const sched_param parameter{.sched_priority = wanted.real_time_priority};
  const bool has_policy = sched_setscheduler(thread, policy, &parameter) == 0;
  // Niceness only ever grows without rights: what a thread below normal starts may then stay below as well.
  const bool has_niceness = setpriority(PRIO_PROCESS, static_cast<id_t>(thread), wanted.niceness) == 0;
  // Niceness means nothing in real time.
  return has_policy && (has_niceness || wanted.policy == SCHED_FIFO);
}

void set_up(const std::string& name, Priority priority) {
  pthread_setname_np(pthread_self(), name.substr(0, longest_name).c_str());
  if (!schedule(gettid(), priority) && priority < Priority::normal) report_refusal();
}

/// The stack on which the calling thread handles a signal when its own is used up. The thread goes on without
/// one when there is no memory for it.
class SignalStack {
 public:
  SignalStack() {
    if (memory_ == nullptr) return;
    const stack_t ours{.ss_sp = memory_.get(), .ss_flags = 0, .ss_size = signal_stack_size};
    sigaltstack(&ours, &previous_);
  }
  ~SignalStack() {
    if (memory_ != nullptr) sigaltstack(&previous_, nullptr);
  }
  SignalStack(const SignalStack&) = delete;
  SignalStack& operator=(const SignalStack&) = delete;

 private:
  const std::unique_ptr<std::byte[]> memory_{new (std::nothrow) std::byte[signal_stack_size]};
  stack_t previous_{};
};

}  // namespace

Thread::Thread(std::string name, Priority priority, std::function<void()> body)
    : thread_([name = std::move(name), priority, body = std::move(body)] {
        // Not thread_local: to register its destructor would wait for a thread that stands still while it
        // loads a library.
        const SignalStack signal_stack;
        set_up(name, priority);
        body();
      }) {}

Thread::~Thread() {
  join();
}

Thread& Thread::operator=(Thread&& other) noexcept {
  join();
  thread_ = std::move(other.thread_);
  return *this;
}

void Thread::join() {
  if (thread_.joinable()) thread_.join();
}

void Thread::start_detached(std::string name, Priority priority, std::function<void()> body) {
  Thread(std::move(name), priority, std::move(body)).thread_.detach();
}

std::string current_thread_name() {
  std::array<char, longest_name + 1> name{};
  pthread_getname_np(pthread_self(), name.data(), name.size());
  return name.data();
}

void adopt_current_thread(const std::string& name, Priority priority) {
  thread_local const SignalStack signal_stack;
  set_up(name, priority);
}

std::uint32_t thread_id() {
  return static_cast<std::uint32_t>(gettid());
}

bool set_thread_priority(std::uint32_t id, Priority priority) {
  const auto thread = static_cast<pid_t>(id);
  const bool is_ours = tgkill(getpid(), thread, 0) == 0;
  return is_ours && schedule(thread, priority);
}

void on_priority_refused(std::function<void()> report) {
  const std::scoped_lock lock(refusal_mutex);
  refusal_report = std::move(report);
}

}  // namespace plat
