#pragma once

#include <string_view>

/// Reads all of the machine's data files, and replaces the lists that were made of them: identity, counters,
/// inks, printed jobs, heads, event reasons, climate, media profiles. At boot, where it counts the power
/// cycle, and after a restore; the parameters are loaded first. Any thread but the automation cycle.
void LoadMachineData();

/// Whether LoadMachineData would set aside a data file of that name and content. A list of jobs without any
/// is damaged too. Any thread.
[[nodiscard]] bool IsDamagedDataFile(std::string_view name, std::string_view content);
