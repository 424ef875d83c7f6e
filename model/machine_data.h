#pragma once

#include <string_view>

/// Reads all data files of the machine: identity, counters, inks, printed jobs, heads, event reasons, climate
/// and media profiles. This replaces what the program holds of these files in memory. To be called at boot
/// and after a restore, when the parameters are loaded. The first call also counts one more start of the
/// machine. Any thread but the automation cycle.
void LoadMachineData();

/// Returns true when a data file with this name and content is damaged, or belongs to another program. An
/// empty list of printed jobs counts as damaged too, so that a restore does not empty the present list. Any
/// thread.
[[nodiscard]] bool IsDamagedDataFile(std::string_view name, std::string_view content);
