#pragma once

#include <array>
#include <cstdint>
#include <string>

/// Versions, and the ways to read them from files. Any thread may call.
namespace tw::upgradelib::utils {

/// a.b.c.d. Compares number by number.
using Version = std::array<std::uint16_t, 4>;
inline constexpr Version no_version = {};

/// Numbers that the text lacks at its end are 0. `no_version` when it begins with none, or has one above
/// 65535.
[[nodiscard]] Version to_version(const std::string& text);

/// A version packed into 32 bits. Its fields overlap (1.16.0.0 gives the same as 1.0.0.0), so it is no means
/// to tell which version is the newer.
[[nodiscard]] std::uint32_t make_version(std::uint16_t a, std::uint16_t b, std::uint16_t c, std::uint16_t d);
/// The packed to_version(); 0 for null.
[[nodiscard]] std::uint32_t parse_version(const char* text);

/// As io::find_tagged_value. Empty when there is no such file or tag; throws UpgradeLibException for null and
/// for a file that cannot be read.
[[nodiscard]] std::string find_value_after_tag(const char* path, const char* tag);

/// Of an installer package. Empty when it has no such property; throws std::runtime_error when it is no sound
/// package, or the value has more than 255 characters.
[[nodiscard]] std::string get_msi_property(const std::string& path, const std::string& property);

/// "a.b.c.d" of a program's version resource. False, with `version` as it was, when there is none.
[[nodiscard]] bool get_file_version(const std::wstring& path, std::wstring& version);
/// The same as narrow text; empty when there is none.
[[nodiscard]] std::string file_version_or_empty(const std::string& path);
/// The same, but empty only for a resource without a version: throws std::runtime_error without a resource.
[[nodiscard]] std::wstring get_msi_file_version(const std::wstring& path);
/// The resource's text "ProductVersion" in U.S. English. Throws std::runtime_error when there is none.
[[nodiscard]] std::wstring get_product_version(const std::wstring& path);

}  // namespace tw::upgradelib::utils
