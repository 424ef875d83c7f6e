#pragma once

#include <array>
#include <cstdint>
#include <string>

/// Versions, and the ways to read them from files. Any thread may call.
namespace tw::upgradelib::utils {

/// The version a.b.c.d. Versions are compared number by number, from the first on.
using Version = std::array<std::uint16_t, 4>;
inline constexpr Version no_version = {};

/// Reads a version from a text such as "1.4.2". Numbers that are missing at the end are 0. Returns
/// `no_version` when the text does not begin with a number, or when one of the numbers is above 65535.
[[nodiscard]] Version to_version(const std::string& text);

/// Returns the version packed into 32 bits. The numbers overlap there, so 1.16.0.0 gives the same as 1.0.0.0.
/// So the upgraders compare values of the type Version, and only tests use packed versions.
[[nodiscard]] std::uint32_t make_version(std::uint16_t a, std::uint16_t b, std::uint16_t c, std::uint16_t d);
/// Reads a version as to_version() does, and packs it as make_version() does. Returns 0 for null.
[[nodiscard]] std::uint32_t parse_version(const char* text);

/// Searches a file for `tag` and returns the text behind its first occurrence. The text ends before a slash,
/// backslash, quotation mark, apostrophe, line end, tab or zero byte. Returns an empty text when the file
/// does not exist or does not contain the tag. Throws UpgradeLibException when the file cannot be read, or
/// when `path` or `tag` is null.
[[nodiscard]] std::string find_value_after_tag(const char* path, const char* tag);

/// Returns a property of an installer package (an .msi file), such as "ProductVersion". Returns an empty text
/// when the package does not have this property. Throws std::runtime_error when the package is missing or
/// damaged, or when the value has more than 255 characters.
[[nodiscard]] std::string get_msi_property(const std::string& path, const std::string& property);

/// Reads the file version "a.b.c.d" from the version resource of a program for Windows. Returns false, and
/// leaves `version` as it was, when the file has no such version. The upgraders call file_version_or_empty()
/// instead.
[[nodiscard]] bool get_file_version(const std::wstring& path, std::wstring& version);
/// Returns the file version "a.b.c.d" of a program for Windows, or an empty text when the file has none.
[[nodiscard]] std::string file_version_or_empty(const std::string& path);
/// Returns the file version "a.b.c.d" of a setup program, which is an .exe file. On Windows the function
/// MsiGetFileVersion reads the same version, hence the name. Throws std::runtime_error when the file is
/// missing or damaged, or has no version resource. The text is empty when the resource holds no file version.
[[nodiscard]] std::wstring get_msi_file_version(const std::wstring& path);
/// Returns the text "ProductVersion" in U.S. English from the version resource of a program. Throws
/// std::runtime_error when there is none.
[[nodiscard]] std::wstring get_product_version(const std::wstring& path);

}  // namespace tw::upgradelib::utils
