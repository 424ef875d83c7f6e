#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "platform/files/files.h"

/// Small system functions that the whole program uses. Any thread may call them.

/// Joined with '/', unless one of the two is empty or supplies a separator.
[[nodiscard]] std::string SYS_JoinPath(std::string_view a, std::string_view b);
[[nodiscard]] std::wstring SYS_JoinPathW(std::wstring_view a, std::wstring_view b);
/// Where the path's last backslash stands, else its last slash; npos when it has neither.
[[nodiscard]] std::size_t SYS_LastSeparator(std::string_view path);

/// Takes any text: what is not UTF-8 is read as Windows-1252.
[[nodiscard]] std::wstring SYS_ToWide(std::string_view text);
// These throw std::domain_error for what is not Unicode.
[[nodiscard]] std::wstring SYS_Utf8ToWide(std::string_view text);
[[nodiscard]] std::string SYS_WideToUtf8(std::wstring_view text);

using SYS_FileEntry = plat::FileEntry;
using SYS_Compare = bool (*)(const SYS_FileEntry&, const SYS_FileEntry&);
/// The files that match the patterns parted by '|', sorted when an order is given.
[[nodiscard]] std::vector<SYS_FileEntry> SYS_ListFiles(std::string_view patterns,
                                                       SYS_Compare order = nullptr);
bool SYS_CompareByTimeAsc(const SYS_FileEntry& a, const SYS_FileEntry& b);
bool SYS_CompareByTimeDesc(const SYS_FileEntry& a, const SYS_FileEntry& b);
bool SYS_CompareByNameAsc(const SYS_FileEntry& a, const SYS_FileEntry& b);
bool SYS_CompareByNameDesc(const SYS_FileEntry& a, const SYS_FileEntry& b);
bool SYS_CompareBySizeAsc(const SYS_FileEntry& a, const SYS_FileEntry& b);
bool SYS_CompareBySizeDesc(const SYS_FileEntry& a, const SYS_FileEntry& b);

/// Dotted numbers (addresses and versions) hold four parts of 0 to 255, the first in the highest byte. A text
/// that begins with no such number gives 0.
[[nodiscard]] std::uint32_t SYS_ParseIpAddress(std::string_view text);
[[nodiscard]] std::uint32_t SYS_MakeIpAddress(int a, int b, int c, int d);
void SYS_SplitU32(std::uint32_t value, std::uint8_t& a, std::uint8_t& b, std::uint8_t& c, std::uint8_t& d);
[[nodiscard]] std::string SYS_FormatDottedNumber(std::uint32_t value, bool dropTrailingZeros);
/// The dotted number that follows the key (case ignored) in a file; 0 when there is none.
[[nodiscard]] std::uint32_t SYS_FindAddressInFile(std::string_view file, std::string_view key);
/// "a.b.c.d" of a program file's version; false when it has none.
[[nodiscard]] bool SYS_GetFileVersion(std::string_view file, std::string& out);

[[nodiscard]] std::string SYS_FormatString(const char* format, ...) __attribute__((format(printf, 1, 2)));

/// The last four bytes of the adapter's hardware address, 0 when there is no such adapter. A name that ends
/// with '*' fits every adapter whose name begins so. `found` receives the adapter's name, and may be null.
[[nodiscard]] std::uint32_t SYS_GetAdapterId(std::string_view name, std::string* found);
bool SYS_SetIpAddress(std::string_view adapter, std::string_view ip, std::string_view mask,
                      std::string_view gateway);

inline constexpr int SYS_ProcessNotStarted = -1234567890;
/// Starts a command line. Returns its exit code, or -1 when it was ended by force; without `wait` 0.
int SYS_RunProcess(std::string_view commandLine, bool wait);

inline constexpr int SYS_ExitShutdown = 1;
inline constexpr int SYS_ExitRestart = 2;
/// Restart or switch off the computer; false when that is refused, or the flags ask for neither.
bool SYS_ExitWindows(int flags);
bool SYS_Reboot();
bool SYS_Shutdown();
void SYS_FlushVolume(std::string_view path);
/// The folder exists or was created (one level).
[[nodiscard]] bool SYS_EnsureFolder(std::string_view folder);
[[nodiscard]] std::string SYS_MakeAbsolutePath(std::string_view path);
/// Ends the process at once.
[[noreturn]] void SYS_Exit(int code);
