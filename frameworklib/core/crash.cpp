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

// How long the report waits for each of its steps, in milliseconds. A step that takes longer is left
// standing.
constexpr int longestCallbackMs = 1'000;
constexpr int longestReportMs = 30'000;
constexpr int longestFlushMs = 10'000;
constexpr int longestScreenStartMs = 10'000;

std::atomic<void (*)()> CRASH_PreReportCallback;
std::atomic<void (*)(std::span<const char* const>)> showScreen;

/// The lines that the crash screen shows. CRASH_LineCount grows only when a line is complete, because the
/// thread that writes the lines may be left standing at any point.
std::array<std::array<char, sizeof TWFlogLine::text>, 99> CRASH_Lines;
std::atomic<std::size_t> CRASH_LineCount = 0;

/// Adds a line to the crash screen. Further lines are dropped when it is full.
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
    // An endless recursion has more frames than the log keeps in memory, so the log is written to its file in
    // between.
    constexpr std::size_t framesAtOnce = TWFlogger::ringSize / 4;
    for (std::size_t i = 0; i < frames.size(); ++i) {
      if (i % framesAtOnce == 0) TWFlogger::Instance().Flush();
      ReportFrame(frames[i]);
    }
  }

 private:
  /// Writes the function at an address, and also those that the compiler has built into it.
  static void ReportFrame(std::uintptr_t address) {
    std::vector<plat::crash::Symbol> symbols;
    try {
      symbols = plat::crash::symbols_at(address);
    } catch (const std::bad_alloc&) {
      // Without memory the function can't be named. The log then gets only its address.
    }
    for (const plat::crash::Symbol& symbol : symbols) ReportFunction(symbol);
    const auto offset = static_cast<unsigned>(address);  // the low 32 bits of the address
    if (symbols.empty()) AddToScreen(TWFlogger::Printf(0, "    <Unknown function at offset #0x%X>", offset));
  }

  /// Writes the name and line number of a function. A long name is cut, so that the line number behind it
  /// stays.
  static void ReportFunction(const plat::crash::Symbol& symbol) {
    constexpr std::size_t indent = 4;
    const std::string line = symbol.line == 0 ? "" : ":" + std::to_string(symbol.line);
    const std::string_view name =
        plat::cut(symbol.function, TWFlogger::longestMessage - indent - line.size());
    AddToScreen(TWFlogger::Printf(0, "    %.*s%s", static_cast<int>(name.size()), name.data(), line.c_str()));
  }
};

/// The fault that is being reported. The steps of the report take no parameters, so they find it here.
const plat::crash::Report* theReport = nullptr;

void WriteReport() {
  const auto fault = static_cast<std::size_t>(theReport->fault);
  AddToScreen(TWFlogger::Printf(0, "FATAL ERROR: %s", faultTexts[fault]));
  if (*theReport->exception != '\0') AddToScreen(TWFlogger::Printf(0, "%s", theReport->exception));
  StackWalker::WalkStack(theReport->frames);
}

void FlushLog() {
  TWFlogger::Instance().Flush();
}

/// Replaces the process by the crash screen. Returns only when no crash screen is shown.
void ShowScreen() {
  std::array<const char*, CRASH_Lines.size()> lines;
  const std::size_t count = CRASH_LineCount;
  for (std::size_t i = 0; i < count; ++i) lines[i] = CRASH_Lines[i].data();
  if (const auto show = showScreen.load()) show(std::span(lines).first(count));
}

/// Carries out a step of the report on a thread of its own. So the report goes on even if the step faults or
/// hangs on something that the first fault has left behind. Returns false when the thread could not be
/// started.
template <void (*step)()>
[[nodiscard]] bool Attempt(int longestMs) {
  const auto reportingStep = [] {
    TWFlogger::Instance().EnterCrashMode();
    step();
  };
  return plat::crash::attempt(reportingStep, longestMs);
}

/// Carries out a step of the report on a thread of its own, or on this thread when no thread can be started.
template <void (*step)()>
void Take(int longestMs) {
  if (Attempt<step>(longestMs)) return;
  try {
    TWFlogger::Instance().EnterCrashMode();
    step();
  } catch (const std::exception&) {
    // There is not enough memory for this step. What is already written of the report stays.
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
  // The callback may hang, and then the process would end without a report. So it is left out when it can't
  // have a thread of its own.
  std::ignore = Attempt<CallBack>(longestCallbackMs);
  Take<WriteReport>(longestReportMs);
  Take<FlushLog>(longestFlushMs);
  Take<ShowScreen>(longestScreenStartMs);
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
