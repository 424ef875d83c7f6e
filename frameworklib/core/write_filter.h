#pragma once

#include <cstddef>
#include <string_view>

/// The write filter protects the system's disk on the panel computer: what is written there is lost at the
/// computer's next start, unless the file is committed. So each data file is committed right after it was
/// written. On a computer without such a protection a commit does nothing and succeeds.

/// Starts the write filter's library. To be called once, at start-up. Returns false when that has failed, or
/// when an earlier call has already tried it.
[[nodiscard]] bool WriteFilter_Init();
/// Does the same as WriteFilter_Init, but makes no log channel "System". On a panel computer without a write
/// filter it returns false, while WriteFilter_Init returns true there. Nothing in the program calls this
/// function.
[[nodiscard]] bool WriteFilter_InitForEdition();
/// Ends the library, after it has waited for commits that are under way. To be called once, at the end of the
/// run. Returns 0, or a negative code on failure.
int WriteFilter_Deinit();

/// Returns true on the machine's own panel computer, which can have a write filter. The host setting
/// `panel_computer` tells so.
[[nodiscard]] bool WriteFilter_EditionSupported();
/// Returns the same as WriteFilter_EditionSupported: true on the panel computer, whether its write filter
/// works or not.
[[nodiscard]] bool WriteFilter_EmbeddedEdition();

/// Makes the present content of a file outlast the computer's next start. Returns false when that has failed.
/// Any thread may call.
///
/// `recordSize` is for a file that plat::append_record and plat::write_record change: it is the size of one
/// record, in bytes. The disk then gets only the records that are new or have changed. Where that is not
/// possible, it gets the whole file.
bool WriteFilter_CommitFile(std::string_view path, std::size_t recordSize = 0);
bool WriteFilter_CommitFileW(std::wstring_view path);
/// Commits all files in a folder and its subfolders. Stops at the first failure and returns false. A folder
/// that does not exist needs no commit, and the result is true.
bool WriteFilter_CommitFolder(std::string_view folder);

// WriteFilter_Enable and WriteFilter_Disable switch the disk's protection on or off from the computer's next
// start. They return false when the system offers no way to do so.
[[nodiscard]] bool WriteFilter_Enable();
[[nodiscard]] bool WriteFilter_Disable();
/// Returns true when the disk is protected now.
[[nodiscard]] bool WriteFilter_IsEnabled();

/// Replaces a data file as a whole and commits it. Whatever happens meanwhile, the file holds either its old
/// or its new content. Returns false on failure.
[[nodiscard]] bool WriteFilter_ReplaceFile(std::string_view path, std::string_view content);
