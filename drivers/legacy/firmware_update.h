#pragma once

// The firmware update of a legacy unit. The flash tool, a program of its own, writes the new firmware into
// the unit. These functions are for the thread that connects the buses. The buses have to be disconnected
// meanwhile, because the flash tool needs the CAN interface for itself.

#include <string>
#include <string_view>

#include "drivers/field_driver.h"

/// Returns the path of the flash tool, which lies in the program's own folder.
[[nodiscard]] std::string LEGACY_FlashTool();

/// Returns true when the file is a sound firmware package. Such a file consists of S-records, which are lines
/// of hexadecimal digits with a checksum. All of them up to the end record have to be whole and right, with
/// two bytes as the end of each line. Logs what is wrong.
[[nodiscard]] bool LEGACY_CheckSrecFile(const FieldDriver& driver, const std::string& path);

/// Runs the flash tool once, and then gives the unit 15 s to start. Shows the operator `progressText` with
/// the progress in percent. With `reset` the tool first restarts the unit, which is not in its boot loader
/// yet. Returns the tool's exit code, which is a FlashResult, or -1 when the tool was killed. Returns
/// FlashResult::pipeSetupFailed at once when the tool can't be started.
[[nodiscard]] int LEGACY_FlashUnit(const FieldDriver& driver, std::string_view progressText, int node,
                                   const std::string& path, bool reset,
                                   const std::string& tool = LEGACY_FlashTool());

/// Checks the file, and has the flash tool write it into the unit. Tries up to three times as long as only
/// the transfer fails. Returns a TWFinitResult.
[[nodiscard]] int LEGACY_UpdateUnit(const FieldDriver& driver, std::string_view progressText, int node,
                                    const std::string& path, const std::string& tool = LEGACY_FlashTool());
