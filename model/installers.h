#pragma once

#include <string>

// These functions hand an update package over to those who install it. Any thread but the automation cycle.

inline constexpr const char* updatesFolder = "C:/Updates/";

/// Copies an update package into `updatesFolder`, where it waits to be installed. The installer is not this
/// program but whoever has started it, so the caller then has to end the program with the exit code 1.
/// Returns false when the package can't be copied, or when the copy would be gone after the computer's next
/// start. Both are also logged. If the copying itself fails, a package that was already there stays.
[[nodiscard]] bool HandOverPackage(const std::string& path);

/// Removes the copy that HandOverPackage has made of this package at an earlier end of the program. Returns
/// false when there is no such copy. When the result is true, nobody has installed the package.
[[nodiscard]] bool TakeBackPackage(const std::string& path);

/// How SendPackageToNavigo has ended.
enum class NavigoTransfer { done, fileUnreadable, unitUnreachable, brokenOff };
/// Sends an update package to the Navigo unit, a device of its own through which print data can come. Waits
/// for the unit's answer, but gives up when the unit takes or answers nothing for a minute.
[[nodiscard]] NavigoTransfer SendPackageToNavigo(const std::string& path);
