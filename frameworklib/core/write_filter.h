#pragma once

#include <string_view>

/// The program's side of the write-protected system volume. Every data file is committed right after it was
/// written; where there is no protection the commit does nothing and succeeds.

/// Once at start-up. False when the filter could not be started, or is missing on the panel computer.
[[nodiscard]] bool WriteFilter_Init();
/// Once at the end of the run, when no other thread commits any more; returns 0 or a negative code.
int WriteFilter_Deinit();

/// True on the machine's own panel computer (setting `panel_computer`).
[[nodiscard]] bool WriteFilter_EmbeddedEdition();

/// Any thread.
bool WriteFilter_CommitFile(std::string_view path);
bool WriteFilter_CommitFolder(std::string_view folder);

/// Switch the protection from the next start of the computer on.
[[nodiscard]] bool WriteFilter_Enable();
[[nodiscard]] bool WriteFilter_Disable();
[[nodiscard]] bool WriteFilter_IsEnabled();

/// Replaces a data file whole and commits it: the way in which every data file is written.
[[nodiscard]] bool WriteFilter_ReplaceFile(std::string_view path, std::string_view content);
