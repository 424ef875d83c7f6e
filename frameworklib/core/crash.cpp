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

constexpr int longestCallbackMs = 1'000;
constexpr int longestReportMs = 30'000;
constexpr int longestFlushMs = 10'000;
constexpr int longestScreenStartMs = 10'000;

std::atomic<void (*)()> CRASH_PreReportCallback;
std::atomic<void (*)(std::span<const char* const>)> showScreen;

/// What the crash screen shows. The step that fills it may have been given up halfway.
std::array<std::array<char, sizeof TWFlogLine::text>, 99> CRASH_Lines;
std::atomic<std::size_t> CRASH_LineCount = 0;

void AddToScreen(const char* text) {
  if (CRASH_LineCount == CRASH_Lines.size()) return;
  auto& line = CRASH_Lines[CRASH_LineCount];
  line[std::string_view(text).copy(line.data(), line.size() - 1)] = '\0';
  ++CRASH_LineCount;
}

/// In the order of plat::crash::Fault.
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
  static void WalkStack(std::span<const std::uintptr_t> frames) {
    // An endless recursion has more frames than the log keeps in memory.
    constexpr std::size_t framesAtOnce = TWFlogger::ringSize / 4;
    for (std::size_t i = 0; i < frames.size(); ++i) {
      if (i % framesAtOnce == 0) TWFlogger::Instance().Flush();
      ReportFrame(frames[i]);
    }
  }

 private:
  static void ReportFrame(std::uintptr_t address) {
    std::vector<plat::crash::Symbol> symbols;
    try {
      symbols = plat::crash::symbols_at(address);
    } catch (const std::bad_alloc&) {
      // The address alone can be looked up later.
    }
    for (const plat::crash::Symbol& symbol : symbols) ReportFunction(symbol);
    const auto offset = static_cast<unsigned>(address);
    if (symbols.empty()) AddToScreen(TWFlogger::Printf(0, "    <Unknown function at offset #0x%X>", offset));
  }

  /// Cuts a long name, not the line number behind it.
  static void ReportFunction(const plat::crash::Symbol& symbol) {
    constexpr std::size_t indent = 4;
    const std::string line = symbol.line == 0 ? "" : ":" + std::to_string(symbol.line);
    const std::string_view name =
        plat::cut(symbol.function, TWFlogger::longestMessage - indent - line.size());
    AddToScreen(TWFlogger::Printf(0, "    %.*s%s", static_cast<int>(name.size()), name.data(), line.c_str()));
  }
};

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

void ShowScreen() {
  std::array<const char*, CRASH_Lines.size()> lines;
  const std::size_t count = CRASH_LineCount;
  for (std::size_t i = 0; i < count; ++i) lines[i] = CRASH_Lines[i].data();
  if (const auto show = showScreen.load()) show(std::span(lines).first(count));
}

/// A step may fault or hang on what the first fault has left behind; the next one is taken all the same.
template <void (*step)()>
[[nodiscard]] bool Attempt(int longestMs) {
  const auto reportingStep = [] {
    TWFlogger::Instance().EnterCrashMode();
    step();
  };
  return plat::crash::attempt(reportingStep, longestMs);
}

/// Takes the step on a thread of its own, or on this one when no thread can be had.
template <void (*step)()>
void Take(int longestMs) {
  if (Attempt<step>(longestMs)) return;
  try {
    TWFlogger::Instance().EnterCrashMode();
    step();
  } catch (const std::exception&) {
    // No memory: what there is of the report is kept.
  }
}

void CallBack() {
  if (const auto callback = CRASH_PreReportCallback.load()) callback();
}

void CRASH_Filter(const plat::crash::Report& report) {
  theReport = &report;
  std::ignore = Attempt<CallBack>(longestCallbackMs);
  Take<WriteReport>(longestReportMs);
  Take<FlushLog>(longestFlushMs);
  Take<ShowScreen>(longestScreenStartMs);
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
