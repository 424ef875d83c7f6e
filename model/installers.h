#pragma once

#include <string>

// Where installers go to be run. Any thread but the automation cycle.

inline constexpr const char* updatesFolder = "C:/Updates/";

/// Puts the file where whoever started this program looks for an installer when it has ended. On a failure,
/// which is logged, the one that lay there stays.
[[nodiscard]] bool HandOverPackage(const std::string& path);

enum class NavigoTransfer { done, fileUnreadable, unitUnreachable, brokenOff };
/// Gives the file to the Navigo unit, and waits for its answer. Gives up when the unit takes or answers
/// nothing for a minute.
[[nodiscard]] NavigoTransfer SendPackageToNavigo(const std::string& path);
