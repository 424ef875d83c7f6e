#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "platform/files/files.h"

// Small functions of the operating system that the whole program uses. Any thread may call them.

/// Returns the path `a` with `b` behind it. A '/' comes between them, unless one of the two is empty or
/// already has a separator there.
[[nodiscard]] std::string SYS_JoinPath(std::string_view a, std::string_view b);
[[nodiscard]] std::wstring SYS_JoinPathW(std::wstring_view a, std::wstring_view b);
/// Returns the position of the last backslash in the path, even when a slash comes later. In a path without a
/// backslash it returns the position of the last slash, and in a path without either it returns npos. Nothing
/// in the program calls this function.
[[nodiscard]] std::size_t SYS_LastSeparator(std::string_view path);

/// Returns the text as wide characters. A text that is not valid UTF-8 is read as Windows-1252.
[[nodiscard]] std::wstring SYS_ToWide(std::string_view text);
// SYS_Utf8ToWide and SYS_WideToUtf8 throw std::domain_error for a text that is not valid Unicode.
[[nodiscard]] std::wstring SYS_Utf8ToWide(std::string_view text);
[[nodiscard]] std::string SYS_WideToUtf8(std::wstring_view text);

using SYS_FileEntry = plat::FileEntry;
/// Returns true when the file `a` has to stand before `b` in a list.
using SYS_Compare = bool (*)(const SYS_FileEntry&, const SYS_FileEntry&);
/// Returns the files that match one of the patterns. `patterns` separates them by '|', as in
/// "Media/*|D:/Waveforms/*.wf". Without an `order` the files of the first pattern come first, then those of
/// the next one.
[[nodiscard]] std::vector<SYS_FileEntry> SYS_ListFiles(std::string_view patterns,
                                                       SYS_Compare order = nullptr);
bool SYS_CompareByTimeAsc(const SYS_FileEntry& a, const SYS_FileEntry& b);
bool SYS_CompareByTimeDesc(const SYS_FileEntry& a, const SYS_FileEntry& b);
bool SYS_CompareByNameAsc(const SYS_FileEntry& a, const SYS_FileEntry& b);
bool SYS_CompareByNameDesc(const SYS_FileEntry& a, const SYS_FileEntry& b);
bool SYS_CompareBySizeAsc(const SYS_FileEntry& a, const SYS_FileEntry& b);
bool SYS_CompareBySizeDesc(const SYS_FileEntry& a, const SYS_FileEntry& b);

// A dotted number is an address or a version. It has four parts of 0 to 255, and the first part is in the
// highest byte.

/// Returns the dotted number with which the text begins. Parts that are missing count as 0. Returns 0 when
/// the text begins with no number, or when a part is above 255.
[[nodiscard]] std::uint32_t SYS_ParseIpAddress(std::string_view text);
/// Returns the dotted number of these four parts. Only the lowest byte of each counts.
[[nodiscard]] std::uint32_t SYS_MakeIpAddress(int a, int b, int c, int d);
/// Splits a dotted number into its four parts. `a` gets the first part, which is the highest byte.
void SYS_SplitU32(std::uint32_t value, std::uint8_t& a, std::uint8_t& b, std::uint8_t& c, std::uint8_t& d);
/// Returns a dotted number as text. With `dropTrailingZeros` 7.84.0.0 becomes "7.84".
[[nodiscard]] std::string SYS_FormatDottedNumber(std::uint32_t value, bool dropTrailingZeros);
/// Searches a file for the text `key`, and returns the dotted number right behind its first occurrence. The
/// search ignores upper and lower case. Returns 0 when there is no such number. Some dryers have a program of
/// their own on this computer, whose installed version is found out in this way.
[[nodiscard]] std::uint32_t SYS_FindAddressInFile(std::string_view file, std::string_view key);
/// Writes the version of a program's file into `out`, as "a.b.c.d". Returns false when the file tells no
/// version.
[[nodiscard]] bool SYS_GetFileVersion(std::string_view file, std::string& out);

/// Returns a text that is formatted as by printf.
[[nodiscard]] std::string SYS_FormatString(const char* format, ...) __attribute__((format(printf, 1, 2)));

/// Returns the last four bytes of the hardware address of a network adapter. By this number the computer can
/// be told from others. Returns 0 when there is no adapter of that name. A name that ends with '*' stands for
/// the first adapter whose name begins so. `found` receives the full name of the adapter, and may be null.
[[nodiscard]] std::uint32_t SYS_GetAdapterId(std::string_view name, std::string* found);
/// Gives a network adapter a fixed address, or has it ask the network for one when `ip` is "dhcp". `gateway`
/// may be empty. Returns false when there is no such adapter, when an address is not valid, or when the
/// system refuses. On any computer but the machine's panel computer this function changes nothing and returns
/// false.
bool SYS_SetIpAddress(std::string_view adapter, std::string_view ip, std::string_view mask,
                      std::string_view gateway);

/// The result of SYS_RunProcess for a program that could not be started.
inline constexpr int SYS_ProcessNotStarted = -1234567890;
/// Starts a program by its command line. With `wait` it waits for the program's end and returns the exit
/// code, or -1 when a signal has ended the program, as in a crash. Without `wait` it returns 0 at once.
/// Returns SYS_ProcessNotStarted when the program could not be started.
int SYS_RunProcess(std::string_view commandLine, bool wait);

// Flags for SYS_ExitWindows.
inline constexpr int SYS_ExitShutdown = 1;
inline constexpr int SYS_ExitRestart = 2;
/// Switches the computer off or starts it anew, as `flags` say. Returns false when that fails, when the
/// flags ask for neither, or when this is not the machine's panel computer.
bool SYS_ExitWindows(int flags);
// SYS_Reboot starts the computer anew, and SYS_Shutdown switches it off. Both return false when that fails,
// or when this is not the machine's panel computer.
bool SYS_Reboot();
bool SYS_Shutdown();
/// Writes to the drive of this path all data that the system still holds for the drive in memory. After that
/// a USB stick, for example, can be pulled out.
void SYS_FlushVolume(std::string_view path);
/// Creates a folder if it does not exist. The folder above it has to exist. Returns true when the folder is
/// there afterwards.
[[nodiscard]] bool SYS_EnsureFolder(std::string_view folder);
/// Returns the path with the working folder in front if it is relative. Any other path is returned as it is.
[[nodiscard]] std::string SYS_MakeAbsolutePath(std::string_view path);
/// Ends the process at once, without any clean-up.
[[noreturn]] void SYS_Exit(int code);
