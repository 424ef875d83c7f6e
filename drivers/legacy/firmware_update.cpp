#include "drivers/legacy/firmware_update.h"

#include <algorithm>
#include <filesystem>
#include <utility>
#include <vector>

#include "frameworklib/automation/automation.h"
#include "platform/files/files.h"
#include "platform/processes/process.h"
#include "platform/processes/program.h"
#include "tools/flash/result.h"
#include "tools/flash/s_record.h"

namespace {

constexpr int toolKilled = -1;  ///< stands for the exit code of a tool that has not ended by itself

/// Returns what is wrong with the S-records in `text`, or null when nothing is wrong. Each record is a line.
/// The line has the letter 'S', a digit for the record's type, a byte that tells how many more bytes follow,
/// these bytes, and two characters as its end. A byte is written as two hexadecimal digits.
[[nodiscard]] const char* FaultOf(std::string_view text) {
  constexpr const char* invalid = "Invalid format";
  constexpr std::size_t lineEnd = 2;  // characters
  for (;;) {
    if (text.size() < 2 || text[0] != 'S') return invalid;
    // A record of type 7, 8 or 9 ends the file. What follows it is not read.
    const bool isLast = static_cast<unsigned char>(text[1]) >= '7';
    text.remove_prefix(2);

    const int count = SRecord::TakeByte(text).value_or(0);
    if (count == 0) return invalid;
    int sum = count;
    for (int i = 0; i < count; ++i) {
      const auto byte = SRecord::TakeByte(text);
      if (!byte) return invalid;
      sum += *byte;
    }
    // The last byte is the checksum, which is the complement of the sum of all other bytes. So the low byte
    // of the whole sum is 0xFF in a sound record.
    if ((sum & 0xFF) != 0xFF) return "Wrong checksum";

    if (isLast) return nullptr;
    text.remove_prefix(std::min(lineEnd, text.size()));
  }
}

/// Tells the operator that the update has succeeded, or logs why it has failed. `code` is the exit code of
/// the flash tool, or `toolKilled`.
void ShowOutcome(const FieldDriver& driver, int code) {
  if (code == 0) {
    TWFauto_SetProgressText("Update done: reconnecting...");
  } else if (code > 0 && std::cmp_less(code, flashResultTexts.size())) {
    driver.Log(logFaults, "TarnFlash %s", flashResultTexts[code]);
  } else {
    driver.Log(logFaults, "TarnFlash ended with %d", code);
  }
}

}  // namespace

std::string LEGACY_FlashTool() {
  return std::filesystem::path(plat::program_path()).replace_filename("TarnFlash");
}

bool LEGACY_CheckSrecFile(const FieldDriver& driver, const std::string& path) {
  const auto content = plat::read_file(path);
  const char* const fault = content ? FaultOf(*content) : "Can't open file";
  if (fault != nullptr) driver.Log(logFaults, "SREC(%s) %s", path.c_str(), fault);
  return fault == nullptr;
}

int LEGACY_FlashUnit(const FieldDriver& driver, std::string_view progressText, int node,
                     const std::string& path, bool reset, const std::string& tool) {
  constexpr int unitStartMs = 15'000;
  // The flash tool connects to the CAN interface itself. So it has to keep the same pause after the last
  // disconnect as the program's own buses.
  TheBus.WaitReconnectDelay();

  std::vector<std::string> arguments{tool};
  if (reset) arguments.emplace_back("-reset");
  arguments.push_back("-node=" + std::to_string(node));
  arguments.push_back(plat::host_path(path));

  // The tool writes one character for each percent that is done.
  int percent = 0;
  plat::RunOptions options;
  options.output = [&](char) {
    TWFauto_SetProgressText(std::string(progressText) + " " + std::to_string(++percent) + "%");
  };
  const plat::RunResult result = plat::run(arguments, options);

  using enum plat::RunResult::Outcome;
  if (result.outcome == not_found || result.outcome == not_permitted) {
    driver.Log(logFaults, "%s could not be started", tool.c_str());
    return static_cast<int>(FlashResult::pipeSetupFailed);
  }
  const int code = result.outcome == exited ? static_cast<int>(result.exit_code) : toolKilled;
  ShowOutcome(driver, code);
  // The unit gets this time to start, or less when the program is about to end.
  TheBus.stopRequest.wait(unitStartMs);
  return code;
}

int LEGACY_UpdateUnit(const FieldDriver& driver, std::string_view progressText, int node,
                      const std::string& path, const std::string& tool) {
  constexpr int runs = 3;
  if (!LEGACY_CheckSrecFile(driver, path)) return initFirmwareInvalid;
  for (int run = 0; run < runs; ++run) {
    // The first run sends the unit into its boot loader. After a failed transfer the unit is taken to be
    // there still.
    const bool needsReset = run == 0;
    const int code = LEGACY_FlashUnit(driver, progressText, node, path, needsReset, tool);
    if (code == 0) return initRestartBus;
    // All exit codes from `receiveTimeout` on stand for a failed transfer.
    const bool hasTransferFailed = code >= static_cast<int>(FlashResult::receiveTimeout);
    if (!hasTransferFailed) break;
  }
  return initUpgradeFailed;
}
