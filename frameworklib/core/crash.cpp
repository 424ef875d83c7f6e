#include "frameworklib/core/crash.h"

#include <array>
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <span>
#include <utility>

#include "frameworklib/core/log/logger.h"
#include "platform/processes/crash.h"
#include "platform/processes/program.h"
#include "platform/text.h"

namespace {

constexpr int exitCode = 3;
constexpr int longestCallbackMs = 5'000;
constexpr int longestReportMs = 30'000;
constexpr int longestFlushMs = 10'000;
constexpr int longestScreenStartMs = 10'000;

std::atomic<void (*)()> CRASH_PreReportCallback;
std::atomic<void (*)(const std::vector<std::string>&)> showScreen;

/// What the crash screen shows. The step that fills it may have been given up halfway.
std::array<std::string, 99> CRASH_Lines;
std::atomic<std::size_t> CRASH_LineCount = 0;

void AddToScreen(const char* text) {
  if (CRASH_LineCount == CRASH_Lines.size()) return;
  CRASH_Lines[CRASH_LineCount] = text;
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
    const std::vector<plat::crash::Symbol> symbols = plat::crash::symbols_at(address);
    for (const plat::crash::Symbol& symbol : symbols) ReportFunction(symbol);
    const auto offset = static_cast<unsigned>(address);
    if (symbols.empty()) AddToScreen(TWFlogger::Printf(0, "    <Unknown function at offset #0x%X>", offset));
  }

  /// Cuts a long name, not the line number behind it.
  static void ReportFunction(const plat::crash::Symbol& symbol) {
    constexpr std::size_t indent = 4;
    const std::string line = symbol.line == 0 ? "" : ":" + std::to_string(symbol.line);
    const std::string name(plat::cut(symbol.function, TWFlogger::longestMessage - indent - line.size()));
    AddToScreen(TWFlogger::Printf(0, "    %s%s", name.c_str(), line.c_str()));
  }
};

void WriteReport(const plat::crash::Report& report) {
  AddToScreen(TWFlogger::Printf(0, "FATAL ERROR: %s", faultTexts[static_cast<std::size_t>(report.fault)]));
  if (!report.exception.empty()) AddToScreen(TWFlogger::Printf(0, "%s", report.exception.c_str()));
  StackWalker::WalkStack(report.frames);
}

/// A step may fault or hang on what the first fault has left behind; the next one is taken all the same.
void TakeStep(std::function<void()> step, int longestMs) {
  const auto reportingStep = [step = std::move(step)] {
    TWFlogger::Instance().EnterCrashMode();
    step();
  };
  plat::crash::attempt(reportingStep, longestMs);
}

void CRASH_Filter(const plat::crash::Report& report) {
  if (const auto callback = CRASH_PreReportCallback.load()) TakeStep(callback, longestCallbackMs);
  TakeStep([&report] { WriteReport(report); }, longestReportMs);
  TakeStep([] { TWFlogger::Instance().Flush(); }, longestFlushMs);
  if (const auto show = showScreen.load()) {
    const auto showLines = [show] { show({CRASH_Lines.begin(), CRASH_Lines.begin() + CRASH_LineCount}); };
    TakeStep(showLines, longestScreenStartMs);
  }
  plat::exit_now(exitCode);
}

}  // namespace

void CRASH_Install(bool install, void (*callback)()) {
  CRASH_PreReportCallback = callback;
  plat::crash::install(install ? CRASH_Filter : nullptr);
}

void CRASH_SetScreen(void (*show)(const std::vector<std::string>& lines)) {
  showScreen = show;
}
