#pragma once

#include <cstddef>
#include <string_view>

/// The program's side of the write-protected system volume. Every data file is committed right after it was
/// written; where there is no protection the commit does nothing and succeeds.

/// Once at start-up. False when the filter could not be started.
[[nodiscard]] bool WriteFilter_Init();
/// As WriteFilter_Init, but without the log channel "System", and false also when the panel computer has no
/// filter.
[[nodiscard]] bool WriteFilter_InitForEdition();
/// Once at the end of the run; waits for commits that are under way. Returns 0 or a negative code.
int WriteFilter_Deinit();

/// Whether this computer's system is one that has a write filter (setting `panel_computer`).
[[nodiscard]] bool WriteFilter_EditionSupported();
/// True on the machine's own panel computer, also when its filter has failed: its files stay where they are.
[[nodiscard]] bool WriteFilter_EmbeddedEdition();

/// Any thread. `recordSize`: the size of the records of a file that plat::append_record and
/// plat::write_record change. The disk then gets only the new records.
bool WriteFilter_CommitFile(std::string_view path, std::size_t recordSize = 0);
bool WriteFilter_CommitFileW(std::wstring_view path);
bool WriteFilter_CommitFolder(std::string_view folder);

/// Switch the protection from the next start of the computer on; false where the system offers no way.
[[nodiscard]] bool WriteFilter_Enable();
[[nodiscard]] bool WriteFilter_Disable();
[[nodiscard]] bool WriteFilter_IsEnabled();

/// Replaces a data file whole and commits it: the way in which every data file is written.
[[nodiscard]] bool WriteFilter_ReplaceFile(std::string_view path, std::string_view content);
