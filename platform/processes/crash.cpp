// Works on x86-64, whose registers it reads.
#include "platform/processes/crash.h"

#include <backtrace.h>
#include <cxxabi.h>
#include <semaphore.h>
#include <signal.h>
#include <sys/resource.h>
#include <ucontext.h>
#include <unistd.h>
#include <unwind.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <bit>
#include <cstdio>
#include <cstdlib>
#include <exception>
#include <memory>
#include <new>
#include <string_view>
#include <typeinfo>
#include <utility>

#include "platform/threads/thread.h"
#include "platform/threads/wait.h"

namespace plat::crash {
namespace {

constexpr std::array fault_signals = {SIGSEGV, SIGBUS, SIGILL, SIGFPE, SIGABRT};

/// What a report may need outside of its steps.
constexpr int spare_seconds = 10;

/// As deep as a recursion gets on a stack of 8 MiB: no frame is smaller than 16 bytes.
constexpr std::size_t most_frames = (8 << 20) / 16;

/// What the first faulting thread leaves for the reporter. That thread stands still from then on, so the
/// exception lives.
struct Evidence {
  int signal = 0;
  Fault fault = Fault::unknown;
  const std::type_info* exception = nullptr;
  const char* exception_text = nullptr;
  std::size_t frame_count = 0;
  std::array<std::uintptr_t, most_frames> frames{};
};
constinit Evidence evidence;

std::atomic_flag has_faulted;
sem_t evidence_ready;
std::atomic<void (*)(const Report&)> installed_reporter;

thread_local bool is_first_faulting = false;
thread_local bool is_reporter = false;
/// The event of the report's step that this thread carries out. It is set when the step is over.
thread_local Event* own_end = nullptr;

// On the faulting thread: nothing here allocates or takes a lock.

[[noreturn]] void stand_still() {
  sigset_t all;
  sigfillset(&all);
  pthread_sigmask(SIG_BLOCK, &all, nullptr);
  while (true) pause();
}

[[noreturn]] void end_by(int signal_number) {
  signal(signal_number, SIG_DFL);
  sigset_t none;
  sigemptyset(&none);
  pthread_sigmask(SIG_SETMASK, &none, nullptr);
  raise(signal_number);
  _exit(128 + signal_number);
}

[[noreturn]] void hand_over_evidence() {
  // Whatever happens to the report, the process ends, and so it does when it is asked to.
  for (const int number : {SIGALRM, SIGTERM, SIGINT}) signal(number, SIG_DFL);
  if (signal(SIGHUP, SIG_DFL) == SIG_IGN) signal(SIGHUP, SIG_IGN);  // as nohup wants it
  alarm(spare_seconds);
  sem_post(&evidence_ready);
  stand_still();
}

/// The report needs some descriptors, and the very fault may be that the program had used them all up.
void allow_more_descriptors() {
  rlimit limit{};
  getrlimit(RLIMIT_NOFILE, &limit);
  limit.rlim_cur = limit.rlim_max;
  setrlimit(RLIMIT_NOFILE, &limit);
}

/// Returns for the first fault of the process only.
void admit_first_fault(int signal_number) {
  if (!has_faulted.test_and_set()) {
    evidence.signal = signal_number;
    is_first_faulting = true;
    allow_more_descriptors();
    return;
  }
  if (is_reporter) end_by(signal_number);
  // A damaged stack could not be read to its end. What there is of it is reported.
  if (is_first_faulting) hand_over_evidence();
  if (own_end) own_end->set();
  stand_still();
}

struct Walk {
  std::uintptr_t begin = 0;      ///< address at which the frames begin to count; 0: at once
  std::uintptr_t first_end = 0;  ///< end of the first frame's part of the stack
};

_Unwind_Reason_Code add_frame(_Unwind_Context* context, void* data) {
  Walk& walk = *static_cast<Walk*>(data);
  int is_interrupted = 0;
  const std::uintptr_t address = _Unwind_GetIPInfo(context, &is_interrupted);
  if (evidence.frame_count == 0 && walk.begin != 0 && address != walk.begin) return _URC_NO_REASON;
  if (evidence.frame_count == 1) walk.first_end = _Unwind_GetCFA(context);
  if (address == 0 || evidence.frame_count == most_frames) return _URC_END_OF_STACK;
  // A return address lies behind the call, which may be another line.
  evidence.frames[evidence.frame_count++] = is_interrupted ? address : address - 1;
  return _URC_NO_REASON;
}

void* function_at(std::uintptr_t address) {
  return _Unwind_FindEnclosingFunction(std::bit_cast<void*>(address + 1));
}

Fault fault_of(const siginfo_t& info, const gregset_t& registers) {
  if (info.si_code <= 0) return Fault::unknown;  // sent by a process
  constexpr greg_t written = 2;
  switch (info.si_signo) {
    case SIGSEGV:
    case SIGBUS:
      return registers[REG_ERR] & written ? Fault::access_write : Fault::access_read;
    case SIGILL:
      return Fault::illegal_instruction;
    case SIGFPE:
      if (info.si_code == FPE_INTDIV) return Fault::integer_division;
      if (info.si_code == FPE_FLTDIV) return Fault::float_division;
      return Fault::unknown;
    default:
      return Fault::unknown;
  }
}

/// Whether a function could not reach its own part of the stack.
bool is_stack_overflow(const siginfo_t& info, const gregset_t& registers, const Walk& walk) {
  if (info.si_code <= 0 || (info.si_signo != SIGSEGV && info.si_signo != SIGBUS)) return false;
  // A function may write below its stack pointer without moving it.
  constexpr std::uintptr_t red_zone = 128;
  const auto address = reinterpret_cast<std::uintptr_t>(info.si_addr);
  return address >= static_cast<std::uintptr_t>(registers[REG_RSP]) - red_zone && address < walk.first_end;
}

void on_fault_signal(int number, siginfo_t* info, void* context) {
  admit_first_fault(number);
  gregset_t& registers = static_cast<ucontext_t*>(context)->uc_mcontext.gregs;
  evidence.fault = fault_of(*info, registers);
  if (!function_at(registers[REG_RIP])) {
    // Somebody called what is no code, a null pointer for instance. The call left its return address.
    registers[REG_RIP] = *std::bit_cast<const greg_t*>(registers[REG_RSP]) - 1;
    registers[REG_RSP] += sizeof(greg_t);
  }
  Walk walk{.begin = static_cast<std::uintptr_t>(registers[REG_RIP])};
  _Unwind_Backtrace(add_frame, &walk);
  if (is_stack_overflow(*info, registers, walk)) evidence.fault = Fault::stack_overflow;
  hand_over_evidence();
}

[[noreturn]] void on_terminate() {
  admit_first_fault(SIGABRT);
  evidence.exception = abi::__cxa_current_exception_type();
  try {
    if (evidence.exception) throw;
  } catch (const std::exception& exception) {
    evidence.exception_text = exception.what();
  } catch (...) {
  }
  Walk walk;
  _Unwind_Backtrace(add_frame, &walk);
  hand_over_evidence();
}

// On the reporter's thread.

/// How many frames lie above the function that raised the fault by a call. They belong to the runtime and to
/// this file.
std::size_t count_raising_frames() {
  static const std::array raisers = {
      reinterpret_cast<void*>(&std::abort), reinterpret_cast<void*>(&std::terminate),
      reinterpret_cast<void*>(&abi::__cxa_throw), reinterpret_cast<void*>(&abi::__cxa_rethrow),
      reinterpret_cast<void*>(&abi::__cxa_pure_virtual)};
  constexpr std::size_t deepest = 16;
  std::size_t count = 0;
  for (std::size_t i = 0; i < std::min(deepest, evidence.frame_count); ++i)
    if (std::ranges::count(raisers, function_at(evidence.frames[i])) > 0) count = i + 1;
  return count;
}

/// A name as the source has it: the compiler writes texts out as templates.
std::string readable(const char* name) {
  static constexpr std::pair<std::string_view, std::string_view> short_names[] = {
      {"std::__cxx11::basic_string<char, std::char_traits<char>, std::allocator<char> >", "std::string"},
      {"std::basic_string_view<char, std::char_traits<char> >", "std::string_view"},
  };
  int status = 0;
  const std::unique_ptr<char, decltype(&std::free)> plain(
      abi::__cxa_demangle(name, nullptr, nullptr, &status), std::free);
  std::string text = plain ? plain.get() : name;
  for (const auto& [full, brief] : short_names)
    for (std::size_t at = 0; (at = text.find(full, at)) != std::string::npos;)
      text.replace(at, full.size(), brief);
  return text;
}

/// Writes the exception's type and text, also when there is no memory left, which may be what the exception
/// tells.
void describe_exception(std::span<char> text) {
  if (!evidence.exception) return;
  const char* const type = evidence.exception->name();
  const char* const message = evidence.exception_text;
  const auto write = [&](const char* name) {
    std::snprintf(text.data(), text.size(), message ? "%s: %s" : "%s", name, message);
  };
  try {
    write(readable(type).c_str());
  } catch (const std::bad_alloc&) {
    write(type);
  }
}

void report_first_fault() {
  is_reporter = true;
  while (sem_wait(&evidence_ready) != 0) {
  }
  Report report;
  report.fault = evidence.fault;
  static std::array<char, 256> exception;
  describe_exception(exception);
  report.exception = exception.data();
  report.frames = std::span(evidence.frames).first(evidence.frame_count).subspan(count_raising_frames());
  installed_reporter.load()(report);
  end_by(evidence.signal);
}

void start_reporter() {
  sem_init(&evidence_ready, 0, 0);
  Thread::start_detached("Crash report", Priority::normal, report_first_fault);
  // The unwinder sets itself up when it is first used.
  _Unwind_Backtrace([](_Unwind_Context*, void*) { return _URC_END_OF_STACK; }, nullptr);
}

}  // namespace

void install(void (*reporter)(const Report&)) {
  static std::array<struct sigaction, fault_signals.size()> system_actions;
  static std::terminate_handler system_terminate;
  const bool was_installed = installed_reporter.exchange(reporter) != nullptr;
  if (was_installed == (reporter != nullptr)) return;

  if (!reporter) {
    for (std::size_t i = 0; i < fault_signals.size(); ++i)
      sigaction(fault_signals[i], &system_actions[i], nullptr);
    std::set_terminate(system_terminate);
    return;
  }

  adopt_current_thread(program_invocation_short_name, Priority::normal);
  [[maybe_unused]] static const bool started = (start_reporter(), true);
  struct sigaction action {};
  action.sa_sigaction = on_fault_signal;
  action.sa_flags = SA_SIGINFO | SA_ONSTACK | SA_NODEFER;
  for (std::size_t i = 0; i < fault_signals.size(); ++i)
    sigaction(fault_signals[i], &action, &system_actions[i]);
  system_terminate = std::set_terminate(on_terminate);
}

bool attempt(void (*step)(), int ms) {
  alarm(ms / 1000 + spare_seconds);
  try {
    const auto end = std::make_shared<Event>(Event::Reset::manual);
    Thread::start_detached("Crash step", Priority::normal, [end, step] {
      own_end = end.get();
      step();
      own_end = nullptr;
      end->set();
    });
    end->wait(ms);
  } catch (const std::exception&) {
    return false;
  }
  alarm(spare_seconds);
  return true;
}

namespace {

void ignore_error(void*, const char*, int) {}

int add_function(void* symbols, std::uintptr_t, const char*, int line, const char* function) {
  if (function) static_cast<std::vector<Symbol>*>(symbols)->push_back({readable(function), line});
  return 0;
}

void set_linked_name(void* name, std::uintptr_t, const char* symbol, std::uintptr_t, std::uintptr_t) {
  if (symbol) *static_cast<std::string*>(name) = readable(symbol);
}

}  // namespace

std::vector<Symbol> symbols_at(std::uintptr_t address) {
  static backtrace_state* const state = backtrace_create_state(nullptr, true, ignore_error, nullptr);
  std::vector<Symbol> symbols;
  if (!state) return symbols;
  backtrace_pcinfo(state, address, add_function, ignore_error, &symbols);

  // The linker's name is there without debug information too, and says more of functions that are local.
  std::string name;
  backtrace_syminfo(state, address, set_linked_name, ignore_error, &name);
  if (name.empty()) return symbols;
  if (symbols.empty()) symbols.emplace_back();
  symbols.back().function = name;
  return symbols;
}

}  // namespace plat::crash
