#pragma once

// New firmware for a legacy unit, which the flash tool writes into it in another process. For the thread that
// connects the buses, while they are disconnected.

#include <string>
#include <string_view>

#include "drivers/field_driver.h"

/// The flash tool in the program's own folder.
[[nodiscard]] std::string LEGACY_FlashTool();

/// Whether all S-records up to the end record are whole, have the right checksum and lie two bytes apart.
[[nodiscard]] bool LEGACY_CheckSrecFile(const FieldDriver& driver, const std::string& path);

/// Runs the tool once, shows its progress after `progressText`, and leaves the unit 15 s to start. `reset`:
/// the unit is not yet in its boot loader. Returns the exit code, a FlashResult; -1 for a tool that was
/// killed.
[[nodiscard]] int LEGACY_FlashUnit(const FieldDriver& driver, std::string_view progressText, int node,
                                   const std::string& path, bool reset,
                                   const std::string& tool = LEGACY_FlashTool());

/// Checks the file, and runs the tool up to three times while it is the transfer that fails. Answers as
/// InitDevice does.
[[nodiscard]] int LEGACY_UpdateUnit(const FieldDriver& driver, std::string_view progressText, int node,
                                    const std::string& path, const std::string& tool = LEGACY_FlashTool());
