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

/// Has the flash tool write the firmware package `path` into the unit with this node number, and then gives
/// the unit 15 s to start. Shows the operator `progressText` with the progress in percent. `reset` has to be
/// true for a unit that runs its firmware: the tool then first sends the unit into its boot loader. Returns
/// the tool's exit code, which is a FlashResult, or -1 when the tool was killed. Returns
/// FlashResult::pipeSetupFailed at once when the tool can't be started.
[[nodiscard]] int LEGACY_FlashUnit(const FieldDriver& driver, std::string_view progressText, int node,
                                   const std::string& path, bool reset,
                                   const std::string& tool = LEGACY_FlashTool());

/// Checks the firmware package `path`, and has the flash tool write it into the unit. When the transfer to
/// the unit fails, the tool gets up to two more attempts. Returns a TWFinitResult, which after a success is
/// initRestartBus, because the buses were disconnected for the update.
[[nodiscard]] int LEGACY_UpdateUnit(const FieldDriver& driver, std::string_view progressText, int node,
                                    const std::string& path, const std::string& tool = LEGACY_FlashTool());
