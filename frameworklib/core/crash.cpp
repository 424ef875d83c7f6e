#include "frameworklib/core/crash.h"

#include <array>
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <exception>
#include <new>
#include <span>
#include <string>
#include <string_view>
#include <tuple>
#include <vector>

#include "frameworklib/core/log/logger.h"
#include "platform/processes/crash.h"
#include "platform/processes/program.h"
#include "platform/text.h"

namespace {

// How long the report waits for each of its steps, in milliseconds. When a step takes longer, the report goes
// on with the next one.
constexpr int longestCallbackMs = 1'000;
constexpr int longestReportMs = 30'000;
constexpr int longestFlushMs = 10'000;
constexpr int longestScreenStartMs = 10'000;

// The functions that CRASH_Install and CRASH_SetScreen have been given. Either may be null.
std::atomic<void (*)()> CRASH_PreReportCallback;
std::atomic<void (*)(std::span<const char* const>)> showScreen;

/// The lines that the crash screen shows. CRASH_LineCount grows only when a line is complete, because the
/// thread that writes the lines may hang at any point, and the screen is shown all the same.
std::array<std::array<char, sizeof TWFlogLine::text>, 99> CRASH_Lines;
std::atomic<std::size_t> CRASH_LineCount = 0;

/// Adds a line to those that the crash screen shows. `text` is a line of the log, as TWFlogger::Printf
/// returns it. When the screen is full, the line is dropped.
void AddToScreen(const char* text) {
  if (CRASH_LineCount == CRASH_Lines.size()) return;
  auto& line = CRASH_Lines[CRASH_LineCount];
  line[std::string_view(text).copy(line.data(), line.size() - 1)] = '\0';
  ++CRASH_LineCount;
}

/// How the log names each plat::crash::Fault, in the order of that enumeration.
constexpr std::array faultTexts = {
    "EXCEPTION_UNKNOWN",
    "EXCEPTION_ILLEGAL_INSTRUCTION",
    "EXCEPTION_FLT_DIVIDE_BY_ZERO",
    "EXCEPTION_INT_DIVIDE_BY_ZERO",
    "EXCEPTION_STACK_OVERFLOW",
    "EXCEPTION_ACCESS_VIOLATION (READ)",
    "EXCEPTION_ACCESS_VIOLATION (WRITE)",
};

/// Writes a call stack into the log and onto the screen.
class StackWalker {
 public:
  /// Writes the functions of a call stack, the innermost first. `frames` are their addresses.
  static void WalkStack(std::span<const std::uintptr_t> frames) {
    // An endless recursion has more frames than the log keeps lines in memory. So the log is written to its
    // file again and again while the frames are reported. A frame can take several lines, because each
    // function that was inlined there gets its own.
    constexpr std::size_t framesAtOnce = TWFlogger::ringSize / 4;
    for (std::size_t i = 0; i < frames.size(); ++i) {
      if (i % framesAtOnce == 0) TWFlogger::Instance().Flush();
      ReportFrame(frames[i]);
    }
  }

 private:
  /// Writes the names of the function at an address and of all functions that the compiler has inlined there.
  static void ReportFrame(std::uintptr_t address) {
    std::vector<plat::crash::Symbol> symbols;
    try {
      symbols = plat::crash::symbols_at(address);
    } catch (const std::bad_alloc&) {
      // Without memory the function can't be named. The log then gets only its address.
    }
    for (const plat::crash::Symbol& symbol : symbols) ReportFunction(symbol);
    const auto offset = static_cast<unsigned>(address);  // the low 32 bits of the address
    // Printf returns the line that it has written into the log. So the crash screen gets the same line.
    if (symbols.empty()) AddToScreen(TWFlogger::Printf(0, "    <Unknown function at offset #0x%X>", offset));
  }

  /// Writes the name of a function, and its line number unless that is unknown (0). A long name is cut, so
  /// that the line number behind it stays.
  static void ReportFunction(const plat::crash::Symbol& symbol) {
    constexpr std::size_t indent = 4;
    const std::string line = symbol.line == 0 ? "" : ":" + std::to_string(symbol.line);
    const std::string_view name =
        plat::cut(symbol.function, TWFlogger::longestMessage - indent - line.size());
    // Printf returns the line that it has written into the log. So the crash screen gets the same line.
    AddToScreen(TWFlogger::Printf(0, "    %.*s%s", static_cast<int>(name.size()), name.data(), line.c_str()));
  }
};

/// The fault that is being reported. The steps of the report take no parameters, so they find it here.
const plat::crash::Report* theReport = nullptr;

/// Writes the kind of the fault, its exception and its call stack into the log, and adds them to the lines of
/// the crash screen.
void WriteReport() {
  const auto fault = static_cast<std::size_t>(theReport->fault);
  AddToScreen(TWFlogger::Printf(0, "FATAL ERROR: %s", faultTexts[fault]));
  if (*theReport->exception != '\0') AddToScreen(TWFlogger::Printf(0, "%s", theReport->exception));
  StackWalker::WalkStack(theReport->frames);
}

void FlushLog() {
  TWFlogger::Instance().Flush();
}

/// Replaces the process by the crash screen. Returns only when no crash screen could be shown.
void ShowScreen() {
  std::array<const char*, CRASH_Lines.size()> lines;
  const std::size_t count = CRASH_LineCount;
  for (std::size_t i = 0; i < count; ++i) lines[i] = CRASH_Lines[i].data();
  if (const auto show = showScreen.load()) show(std::span(lines).first(count));
}

/// Carries out a step of the report on a thread of its own. So the report goes on even if the step faults or
/// hangs on something that the first fault has left behind. Waits until the step is over, but for `longestMs`
/// at most. Returns false when the thread could not be started.
template <void (*step)()>
[[nodiscard]] bool Attempt(int longestMs) {
  // The thread that has faulted may hold a lock of the log. After EnterCrashMode nobody waits for such a lock
  // without limit.
  const auto reportingStep = [] {
    TWFlogger::Instance().EnterCrashMode();
    step();
  };
  return plat::crash::attempt(reportingStep, longestMs);
}

/// Carries out a step that the report can't do without. The step gets a thread of its own, so that the report
/// goes on after `longestMs` even if the step hangs. When no thread can be started, the step runs on this
/// thread.
template <void (*step)()>
void CarryOutStep(int longestMs) {
  if (Attempt<step>(longestMs)) return;
  try {
    // The thread that has faulted may hold a lock of the log. EnterCrashMode keeps this thread from waiting
    // for such a lock without limit.
    TWFlogger::Instance().EnterCrashMode();
    step();
  } catch (const std::exception&) {
    // The step has failed, for example because there is not enough memory. What is already written of the
    // report stays.
  }
}

/// Calls the callback of CRASH_Install, which brings the machine into a safe state.
void CallBack() {
  if (const auto callback = CRASH_PreReportCallback.load()) callback();
}

/// Reports the first fatal fault of the program, step by step. Called on the reporter's thread
/// (plat::crash::install).
void CRASH_Filter(const plat::crash::Report& report) {
  theReport = &report;
  // The callback of CRASH_Install comes first, because it brings the machine into a safe state. It may hang,
  // and on this thread it would then keep the report from being written. So it is left out when no thread can
  // be started for it.
  std::ignore = Attempt<CallBack>(longestCallbackMs);
  CarryOutStep<WriteReport>(longestReportMs);
  CarryOutStep<FlushLog>(longestFlushMs);
  CarryOutStep<ShowScreen>(longestScreenStartMs);
  // This line is reached only when no crash screen could be shown.
  plat::exit_now(plat::exit_code_for_restart);
}

}  // namespace

void CRASH_Install(bool install, void (*callback)()) {
  CRASH_PreReportCallback = callback;
  plat::crash::install(install ? CRASH_Filter : nullptr);
}

void CRASH_SetScreen(void (*show)(std::span<const char* const> lines)) {
  showScreen = show;
}
