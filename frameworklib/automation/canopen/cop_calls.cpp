#include "frameworklib/automation/canopen/cop_calls.h"

#include <atomic>
#include <string>

#include "frameworklib/core/log/logger.h"
#include "platform/processes/program.h"
#include "platform/text.h"

namespace {

/// True from COPLIB_Init to COPLIB_Cleanup. A thread that finds this set also sees the loaded library and
/// `logChannel`, because the flag is atomic and set last.
std::atomic<bool> initialized = false;
int logChannel = 0;

}  // namespace

int COPLIB_SelectLibrary(std::string_view programPath) {
  if (programPath.empty()) return 0;
  return plat::lower(programPath).find("cop6") != std::string::npos ? 6 : 5;
}

int COPLIB_SelectLibrary() {
  return COPLIB_SelectLibrary(plat::program_path());
}

bool COPLIB_Init(const CopConfig* config, const char** fileName) {
  if (initialized) return false;
  logChannel = TWFlogger::RegisterChannel("COP");
  TWFlogger::Printf(logChannel, "coplib: version '%s' initializing...", twCoplibGetVersion());
  // All failures of twCoplibInit have negative numbers.
  if (const int result = twCoplibInit(config, fileName); result < 0) {
    COPLIB_LogFailure("initialization", result);
    return false;
  }
  initialized = true;
  TWFlogger::Printf(logChannel, "coplib: initialization completed");
  return true;
}

int COPLIB_Cleanup() {
  // No other call may run meanwhile. So the flag can stay set until the library is gone.
  const int result = twCoplibCleanup();
  initialized = false;
  return result;
}

bool COPLIB_IsInitialized() {
  return initialized;
}

void COPLIB_LogCallback(const char*, std::int32_t) {}

void COPLIB_LogFailure(const char* what, int result) {
  TWFlogger::Printf(logChannel, "coplib: %s failed (%d)", what, result);
}
