#pragma once

namespace tw::system {

/// A version of Windows, such as 6.1 for Windows 7.
struct WindowsVersion {
  unsigned major = 0;
  unsigned minor = 0;

  [[nodiscard]] bool is_windows10() const { return major == 10 && minor == 0; }
  [[nodiscard]] bool is_windows7() const { return major == 6 && minor == 1; }
};

/// Returns the version of Windows that the core library is to assume. The program runs on Linux, but the
/// write-filter library chooses its kind of filter by this version. The setting "system_version" names the
/// version. Without the setting the version is 10.0. When the setting's value cannot be read, the version is
/// 0.0. Any thread may call.
[[nodiscard]] WindowsVersion get_windows_version();
/// Returns true when the version that get_windows_version() returns is 10.0.
[[nodiscard]] bool is_windows10();
/// Returns true when the version that get_windows_version() returns is 6.1.
[[nodiscard]] bool is_windows7();

}  // namespace tw::system
