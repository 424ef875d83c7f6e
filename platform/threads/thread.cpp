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

/// How the system ranks a thread among all others.
struct Scheduling {
  int policy;
  int real_time_priority;  ///< 1 to 99, where 99 is the most urgent; 0 outside real time
  int niceness;  ///< how readily a thread outside real time gives way to others: 0 is normal, 19 the most
};

/// The scheduling of each Priority, in the order of that enumeration. The real-time priorities stay below 50,
/// at which the system handles its interrupts.
constexpr std::array<Scheduling, 5> scheduling{{
    {SCHED_FIFO, 45, 0},
    {SCHED_FIFO, 40, 0},
    {SCHED_OTHER, 0, 0},
    {SCHED_BATCH, 0, 10},
    {SCHED_IDLE, 0, 19},
}};

constexpr std::size_t longest_name = 15;  // the system keeps no more of a thread's name
constexpr std::size_t signal_stack_size = 64 * 1024;

std::mutex refusal_mutex;
std::function<void()> refusal_report;  ///< set by on_priority_refused(); empty once it was called

/// Calls the report of on_priority_refused(), if it was not called before.
void report_refusal() {
  std::function<void()> report;
  {
    const std::scoped_lock lock(refusal_mutex);
    report = std::exchange(refusal_report, nullptr);
  }
  if (report) report();
}

/// Gives a thread the scheduling of its priority class. Returns false when the thread does not get it.
bool schedule(pid_t thread, Priority priority) {
  const Scheduling& wanted = scheduling[static_cast<std::size_t>(priority)];
  // SCHED_RESET_ON_FORK: the threads and programs that a real-time thread starts do not inherit its priority.
  const int policy = wanted.policy == SCHED_FIFO ? SCHED_FIFO | SCHED_RESET_ON_FORK : wanted.policy;
  const sched_param parameter{.sched_priority = wanted.real_time_priority};
  const bool has_policy = sched_setscheduler(thread, policy, &parameter) == 0;
  // Without a special right, a thread can only become nicer. A new thread begins with the niceness of the
  // thread that has started it. So a normal thread that was started by one of a lower class may have to stay
  // as nice as that one.
  const bool has_niceness = setpriority(PRIO_PROCESS, static_cast<id_t>(thread), wanted.niceness) == 0;
  // A real-time thread needs no niceness, because the system ranks it only by its real-time priority.
  return has_policy && (has_niceness || wanted.policy == SCHED_FIFO);
}

/// Gives the calling thread its name and its priority class. Only a refused real-time priority is reported.
void set_up(const std::string& name, Priority priority) {
  pthread_setname_np(pthread_self(), name.substr(0, longest_name).c_str());
  const bool has_priority = schedule(gettid(), priority);
  const bool is_real_time = priority < Priority::normal;
  if (!has_priority && is_real_time) report_refusal();
}

/// A second stack, on which the calling thread can handle a signal when its first stack is used up. The
/// thread has this stack until the object is destroyed. Without memory for it the thread runs on with only
/// one stack.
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
        // `signal_stack` is no thread_local object, because making such an object can take a lock of the
        // system, which is also held while a library is loaded. A thread that has faulted while it loaded a
        // library holds that lock for good, and then the threads that report the fault could not start.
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
  thread_local const SignalStack signal_stack;  // lasts until the thread ends
  set_up(name, priority);
}

std::uint32_t thread_id() {
  return static_cast<std::uint32_t>(gettid());
}

bool set_thread_priority(std::uint32_t id, Priority priority) {
  const auto thread = static_cast<pid_t>(id);
  // The signal 0 is never sent. The call only tells whether this process has such a thread.
  const bool is_ours = tgkill(getpid(), thread, 0) == 0;
  return is_ours && schedule(thread, priority);
}

void on_priority_refused(std::function<void()> report) {
  const std::scoped_lock lock(refusal_mutex);
  refusal_report = std::move(report);
}

}  // namespace plat
