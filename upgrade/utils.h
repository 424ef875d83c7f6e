#pragma once

#include <string>
#include <string_view>

#include "corelib/io/paths.h"

/// Texts and paths of the upgraders; versions.h and installer.h have more. Any thread may call.
namespace tw::upgradelib::utils {

[[nodiscard]] std::wstring to_wide(std::string_view text);
[[nodiscard]] std::string to_narrow(std::wstring_view text);
[[nodiscard]] io::Path to_path(std::string_view text);
/// With backslashes, as are all folders that are answered here.
[[nodiscard]] std::string path_to_string(const io::Path& path);
/// Always with one backslash between them.
[[nodiscard]] std::string path_in(const std::string& folder, std::string_view name);

/// True for a regular file.
[[nodiscard]] bool is_file(const io::Path& path);

[[nodiscard]] std::string current_folder();
[[nodiscard]] std::string configuration_file_path();
[[nodiscard]] std::string get_executable_folder();
/// Throws std::runtime_error for a user without one.
[[nodiscard]] std::wstring get_user_profile_folder();

/// For test programs: their sources, beside the first folder "bin" on the way to the running program. Empty
/// when there is no such folder.
[[nodiscard]] std::string get_test_folder();
[[nodiscard]] io::Path test_source_folder_name();
[[nodiscard]] io::Path test_folder_name();

}  // namespace tw::upgradelib::utils
