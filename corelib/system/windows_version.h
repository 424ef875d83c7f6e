#pragma once

namespace tw::system {

struct WindowsVersion {
  unsigned major = 0;
  unsigned minor = 0;

  [[nodiscard]] bool is_windows10() const { return major == 10 && minor == 0; }
  [[nodiscard]] bool is_windows7() const { return major == 6 && minor == 1; }
};

/// The version of the system that this computer stands for: the setting "system_version", else 10.0. One that
/// can't be read is 0.0. Any thread may ask.
[[nodiscard]] WindowsVersion get_windows_version();
[[nodiscard]] bool is_windows10();
[[nodiscard]] bool is_windows7();

}  // namespace tw::system
