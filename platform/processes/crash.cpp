// This file works on x86-64 only, because it reads the registers of that processor.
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

/// The signals that a thread gets from the system when it has faulted. The last one comes from abort().
constexpr std::array fault_signals = {SIGSEGV, SIGBUS, SIGILL, SIGFPE, SIGABRT};

/// How many seconds the reporter may take before its first step, between two steps and after the last one.
/// Then an alarm ends the process, because a report that hangs must not keep the process alive.
constexpr int spare_seconds = 10;

/// The deepest call stack that is noted. An endless recursion gets no deeper on a stack of 8 MiB, because
/// each call takes at least 16 bytes.
constexpr std::size_t most_frames = (8 << 20) / 16;

/// What the first thread that faults notes for the report. The thread then stands still for good. So its
/// exception is never destroyed, and the exception's text stays valid.
struct Evidence {
  int signal = 0;
  Fault fault = Fault::unknown;
  const std::type_info* exception = nullptr;
  const char* exception_text = nullptr;
  std::size_t frame_count = 0;
  std::array<std::uintptr_t, most_frames> frames{};
};
constinit Evidence evidence;

std::atomic_flag has_faulted;  ///< set by the first fault of the process
sem_t evidence_ready;          ///< wakes the reporter's thread once `evidence` is complete
std::atomic<void (*)(const Report&)> installed_reporter;

thread_local bool is_first_faulting = false;  ///< this thread had the first fault of the process
thread_local bool is_reporter = false;        ///< this thread runs the reporter
/// The event for which the reporter waits while this thread carries out a step of the report. Null on all
/// other threads.
thread_local Event* end_of_step = nullptr;

// The functions from here to on_terminate() run on a thread that has faulted. They neither allocate memory
// nor take a lock, because this thread may have faulted while it held the very lock that they would wait for.

/// Stops the calling thread for good. It takes no signals either, so no signal handler runs on it any more.
[[noreturn]] void stand_still() {
  sigset_t all;
  sigfillset(&all);
  pthread_sigmask(SIG_BLOCK, &all, nullptr);
  while (true) pause();
}

/// Ends the process by this signal, so that whoever has started the program can see which fault it was.
[[noreturn]] void end_by(int signal_number) {
  signal(signal_number, SIG_DFL);
  // A signal that this thread blocks would not end the process. So no signal stays blocked.
  sigset_t none;
  sigemptyset(&none);
  pthread_sigmask(SIG_SETMASK, &none, nullptr);
  raise(signal_number);
  // Reached only when the signal has not ended the process. Shells use the same code for an end by a signal.
  _exit(128 + signal_number);
}

/// Lets the reporter's thread begin with the report, and stops the calling thread for good.
[[noreturn]] void hand_over_evidence() {
  // From now on these signals end the process at once: the alarm when the report hangs, and the other two
  // when somebody asks the program to end.
  for (const int number : {SIGALRM, SIGTERM, SIGINT}) signal(number, SIG_DFL);
  // SIGHUP, which comes when the terminal closes, ends the process as well. But if it was ignored until now,
  // as in a program that nohup has started, it stays ignored.
  if (signal(SIGHUP, SIG_DFL) == SIG_IGN) signal(SIGHUP, SIG_IGN);
  alarm(spare_seconds);
  sem_post(&evidence_ready);
  stand_still();
}

/// Raises the limit of open descriptors as far as the system allows. The report needs some descriptors, and
/// the program may have failed just because it had used up all that it was allowed.
void allow_more_descriptors() {
  rlimit limit{};
  getrlimit(RLIMIT_NOFILE, &limit);
  limit.rlim_cur = limit.rlim_max;
  setrlimit(RLIMIT_NOFILE, &limit);
}

/// Returns only for the first fault of the process, which is the one to report. Any later fault ends here: it
/// ends the process or stops its thread.
void admit_first_fault(int signal_number) {
  if (!has_faulted.test_and_set()) {
    evidence.signal = signal_number;
    is_first_faulting = true;
    allow_more_descriptors();  // the report needs some, and all may be in use
    return;
  }
  // When the reporter itself faults, nobody is left to report anything. So the process ends.
  if (is_reporter) end_by(signal_number);
  // The first faulting thread can fault again while it collects the evidence, for instance because its stack
  // is damaged. The report then has what was collected until now.
  if (is_first_faulting) hand_over_evidence();
  // When a step of the report has faulted, the reporter need not wait for that step any longer.
  if (end_of_step) end_of_step->set();
  stand_still();
}

/// A walk along the call stack of the faulting thread, from the innermost function outwards.
struct Walk {
  /// The address in the first function to be noted. The walk meets the functions of the signal handler first,
  /// and leaves them out until it comes to this address. 0 leaves out nothing.
  std::uintptr_t begin = 0;
  /// The address at which the first noted function's part of the stack ends. Set by the walk.
  std::uintptr_t first_end = 0;
};

/// Notes one function of the call stack in `evidence`. The unwinder calls add_frame() for each function of
/// the call stack, with the Walk as `data`, until the stack ends or add_frame() returns _URC_END_OF_STACK.
_Unwind_Reason_Code add_frame(_Unwind_Context* context, void* data) {
  Walk& walk = *static_cast<Walk*>(data);
  int is_interrupted = 0;
  const std::uintptr_t address = _Unwind_GetIPInfo(context, &is_interrupted);
  const bool is_in_handler = evidence.frame_count == 0 && walk.begin != 0 && address != walk.begin;
  if (is_in_handler) return _URC_NO_REASON;
  // The unwinder tells where a function's part of the stack ends only when it has come to the next function.
  // is_stack_overflow() needs that place for the first noted function.
  if (evidence.frame_count == 1) walk.first_end = _Unwind_GetCFA(context);
  if (address == 0 || evidence.frame_count == most_frames) return _URC_END_OF_STACK;
  // Except for the interrupted function, the address is where a call returns to. That may already belong to
  // the next line of the source, but the byte before it still belongs to the call.
  evidence.frames[evidence.frame_count++] = is_interrupted ? address : address - 1;
  return _URC_NO_REASON;
}

/// Returns the beginning of the function that holds the code at `address`, or null when there is no function.
/// The unwinder expects a return address and looks at the byte before it. So it is given `address` + 1.
void* function_at(std::uintptr_t address) {
  return _Unwind_FindEnclosingFunction(std::bit_cast<void*>(address + 1));
}

/// Returns the kind of fault for which the system has sent a signal. `registers` are those of the faulting
/// thread.
Fault fault_of(const siginfo_t& info, const gregset_t& registers) {
  // A signal's code of 0 or less means that a process has sent the signal, as abort() does too. The processor
  // has then found no fault.
  if (info.si_code <= 0) return Fault::unknown;
  // This bit of the processor's error code is set when the bad access was to write, not to read.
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

/// Returns true when the faulting function could not access its own part of the stack, because the stack is
/// used up. `walk` has already passed that function.
bool is_stack_overflow(const siginfo_t& info, const gregset_t& registers, const Walk& walk) {
  const bool is_bad_access = info.si_code > 0 && (info.si_signo == SIGSEGV || info.si_signo == SIGBUS);
  if (!is_bad_access) return false;
  // The function's own part of the stack goes from its stack pointer to `first_end`. The function may also
  // use this many bytes below the pointer without moving the pointer.
  constexpr std::uintptr_t red_zone = 128;
  const auto address = reinterpret_cast<std::uintptr_t>(info.si_addr);
  return address >= static_cast<std::uintptr_t>(registers[REG_RSP]) - red_zone && address < walk.first_end;
}

/// Handles the signal of a fault on the thread that has faulted: collects the evidence and hands it over to
/// the reporter's thread.
void on_fault_signal(int number, siginfo_t* info, void* context) {
  admit_first_fault(number);  // returns only for the first fault of the process
  gregset_t& registers = static_cast<ucontext_t*>(context)->uc_mcontext.gregs;
  evidence.fault = fault_of(*info, registers);
  if (!function_at(registers[REG_RIP])) {
    // In this case the program has called an address without a function, a null pointer for instance. The
    // call has put its return address onto the stack, and the byte before that address belongs to the call.
    // So the walk begins at that byte, as if the call had never been made.
    registers[REG_RIP] = *std::bit_cast<const greg_t*>(registers[REG_RSP]) - 1;
    registers[REG_RSP] += sizeof(greg_t);
  }
  Walk walk{.begin = static_cast<std::uintptr_t>(registers[REG_RIP])};
  _Unwind_Backtrace(add_frame, &walk);
  if (is_stack_overflow(*info, registers, walk)) evidence.fault = Fault::stack_overflow;
  hand_over_evidence();
}

/// Called by std::terminate, mostly for an exception that nobody has caught. Collects the evidence and hands
/// it over to the reporter's thread.
[[noreturn]] void on_terminate() {
  admit_first_fault(SIGABRT);  // returns only for the first fault of the process
  evidence.exception = abi::__cxa_current_exception_type();
  // The exception has to be thrown once more, because only a handler that catches it gets at its text. The
  // text stays valid, because this thread stands still before the exception is destroyed.
  try {
    if (evidence.exception) throw;
  } catch (const std::exception& exception) {
    evidence.exception_text = exception.what();
  } catch (...) {
    // An exception of any other type has no text that could be read here.
  }
  Walk walk;
  _Unwind_Backtrace(add_frame, &walk);
  hand_over_evidence();
}

// The functions from here to report_first_fault() are the work of the reporter's thread.

/// Returns how many of the innermost functions the report leaves out. When the program has ended itself by a
/// call, such as abort() or a throw that nobody catches, these are the functions of the runtime and of this
/// file that the call has led to.
std::size_t count_raising_frames() {
  static const std::array raisers = {
      reinterpret_cast<void*>(&std::abort), reinterpret_cast<void*>(&std::terminate),
      reinterpret_cast<void*>(&abi::__cxa_throw), reinterpret_cast<void*>(&abi::__cxa_rethrow),
      reinterpret_cast<void*>(&abi::__cxa_pure_virtual)};
  // Such a call leads to a few functions only. So just the innermost functions of the call stack are compared
  // with `raisers`. Several may match, because a throw that nobody catches calls std::terminate(). The
  // outermost match counts.
  constexpr std::size_t deepest = 16;
  std::size_t count = 0;
  for (std::size_t i = 0; i < std::min(deepest, evidence.frame_count); ++i)
    if (std::ranges::count(raisers, function_at(evidence.frames[i])) > 0) count = i + 1;
  return count;
}

/// Returns the name of a function or type as the source has it. The compiler encodes such names, and writes
/// std::string out as the template that it stands for.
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

/// Writes the type and text of the exception that nobody has caught into `text`, or nothing when there was
/// none. Without free memory, which may be the reason for the exception, the type is written in the
/// compiler's encoding.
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

/// Runs on the reporter's thread: waits for the first fault of the process, has it reported, and ends the
/// process.
void report_first_fault() {
  is_reporter = true;
  while (sem_wait(&evidence_ready) != 0) {
    // A signal has interrupted the wait.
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

/// Starts the reporter's thread, which waits for the first fault of the process.
void start_reporter() {
  sem_init(&evidence_ready, 0, 0);
  Thread::start_detached("Crash report", Priority::normal, report_first_fault);
  // The unwinder sets itself up when it is first used. So it is used here once, before a faulting thread
  // needs it.
  _Unwind_Backtrace([](_Unwind_Context*, void*) { return _URC_END_OF_STACK; }, nullptr);
}

}  // namespace

void install(void (*reporter)(const Report&)) {
  static std::array<struct sigaction, fault_signals.size()> system_actions;
  static std::terminate_handler system_terminate;
  const bool was_installed = installed_reporter.exchange(reporter) != nullptr;
  // The handlers below change only when the reporting begins or ends.
  if (was_installed == (reporter != nullptr)) return;

  if (!reporter) {
    for (std::size_t i = 0; i < fault_signals.size(); ++i)
      sigaction(fault_signals[i], &system_actions[i], nullptr);
    std::set_terminate(system_terminate);
    return;
  }

  // Main's thread gets a signal stack, so that the overflow of its own stack can be reported too.
  adopt_current_thread(program_invocation_short_name, Priority::normal);
  [[maybe_unused]] static const bool started = (start_reporter(), true);
  struct sigaction action {};
  action.sa_sigaction = on_fault_signal;
  // The handler runs on the signal stack. It is also called for a fault that happens in the handler itself,
  // for which the system would otherwise end the process at once.
  action.sa_flags = SA_SIGINFO | SA_ONSTACK | SA_NODEFER;
  for (std::size_t i = 0; i < fault_signals.size(); ++i)
    sigaction(fault_signals[i], &action, &system_actions[i]);
  system_terminate = std::set_terminate(on_terminate);
}

bool attempt(void (*step)(), int ms) {
  // The alarm ends the process should the reporter itself hang in here.
  alarm(ms / 1000 + spare_seconds);
  try {
    // The step's thread holds the event too, because a step that takes too long sets the event after this
    // function has returned.
    const auto end = std::make_shared<Event>(Event::Reset::manual);
    Thread::start_detached("Crash step", Priority::normal, [end, step] {
      // If the step faults, admit_first_fault() ends the wait below by this event.
      end_of_step = end.get();
      step();
      end_of_step = nullptr;  // the event may be destroyed before this thread has ended
      end->set();
    });
    end->wait(ms);
  } catch (const std::exception&) {
    // The step could not begin. The alarm still leaves time for the step, because the reporter may now carry
    // out the step itself.
    return false;
  }
  alarm(spare_seconds);
  return true;
}

namespace {

// The library libbacktrace calls these functions with what it finds. Their first parameter is what
// symbols_at() has handed over for them.

void ignore_error(void*, const char*, int) {}

/// Adds a function to a vector of Symbol. Returns 0, so that the library goes on with the next function.
int add_function(void* symbols, std::uintptr_t, const char*, int line, const char* function) {
  if (function) static_cast<std::vector<Symbol>*>(symbols)->push_back({readable(function), line});
  return 0;
}

/// Takes a function's name from the symbol table, and writes it to the std::string that `name` points to.
void set_linked_name(void* name, std::uintptr_t, const char* symbol, std::uintptr_t, std::uintptr_t) {
  if (symbol) *static_cast<std::string*>(name) = readable(symbol);
}

}  // namespace

std::vector<Symbol> symbols_at(std::uintptr_t address) {
  static backtrace_state* const state =
      backtrace_create_state(/*filename=*/nullptr, /*threaded=*/true, ignore_error, nullptr);
  std::vector<Symbol> symbols;
  if (!state) return symbols;
  backtrace_pcinfo(state, address, add_function, ignore_error, &symbols);

  // The symbol table knows the function even without debug information. For a function that only its own
  // source file can call, it also has the fuller name, with namespace and parameters.
  std::string name;
  backtrace_syminfo(state, address, set_linked_name, ignore_error, &name);
  if (name.empty()) return symbols;
  // The last symbol is the function itself. Those before it are functions that were built into it.
  if (symbols.empty()) symbols.emplace_back();
  symbols.back().function = name;
  return symbols;
}

}  // namespace plat::crash
