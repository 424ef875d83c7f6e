#pragma once

namespace tw::system {

/// A version of Windows, such as 6.1 for Windows 7.
struct WindowsVersion {
  unsigned major = 0;
  unsigned minor = 0;

  [[nodiscard]] bool is_windows10() const { return major == 10 && minor == 0; }
  [[nodiscard]] bool is_windows7() const { return major == 6 && minor == 1; }
};

/// Returns the version of Windows that the core library is to assume, although the program runs on Linux. The
/// write-filter library chooses its kind of filter by this version. The setting "system_version" names the
/// version. Without the setting it is 10.0, and with a value that cannot be read 0.0. Any thread may call.
[[nodiscard]] WindowsVersion get_windows_version();
/// Both test the version that get_windows_version() returns.
[[nodiscard]] bool is_windows10();
[[nodiscard]] bool is_windows7();

}  // namespace tw::system
