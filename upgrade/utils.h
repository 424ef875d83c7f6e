#pragma once

#include <string>
#include <string_view>

#include "corelib/io/paths.h"

/// Functions for texts and paths, which the upgraders use. The headers versions.h and installer.h have more
/// functions of this namespace. Any thread may call.
namespace tw::upgradelib::utils {

/// These functions convert between narrow text, wide text and paths. They return narrow text in UTF-8. An
/// argument of narrow text that is not valid UTF-8 is taken for Windows-1252.
[[nodiscard]] std::wstring to_wide(std::string_view text);
[[nodiscard]] std::string to_narrow(std::wstring_view text);
[[nodiscard]] io::Path to_path(std::string_view text);
/// Returns the path as text, with backslashes in place of slashes. The functions below that return a folder
/// as text write it in the same way.
[[nodiscard]] std::string path_to_string(const io::Path& path);
/// Returns the path of the file `name` in the folder. A backslash is put between them, unless `folder` ends
/// with one.
[[nodiscard]] std::string path_in(const std::string& folder, std::string_view name);

/// True for a regular file.
[[nodiscard]] bool is_file(const io::Path& path);

/// Returns the working folder of the process.
[[nodiscard]] std::string current_folder();
/// Returns the path of "upgrade_configuration.json" in the working folder of the process.
[[nodiscard]] std::string configuration_file_path();
/// Returns the folder of the running program's file.
[[nodiscard]] std::string get_executable_folder();
/// Returns the user's home folder. Throws std::runtime_error for a user without one.
[[nodiscard]] std::wstring get_user_profile_folder();

/// Returns the folder "src\upgradelib_test", in which a test program finds its own sources. It lies beside
/// the first folder "bin" on the way from the root to the running program. Returns an empty text when there
/// is no folder "bin" on that way. This function is meant for test programs with such folders. The upgraders
/// don't call it.
[[nodiscard]] std::string get_test_folder();
/// These functions return the last two parts of the path from get_test_folder(), "src" and "upgradelib_test".
[[nodiscard]] io::Path test_source_folder_name();
[[nodiscard]] io::Path test_folder_name();

}  // namespace tw::upgradelib::utils
