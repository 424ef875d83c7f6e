#pragma once

/// Brings the dryer's own program to the version of its newest package in "C:/Updates". Does so only on the
/// panel computer. Some packages need their own installer. Such a package is handed to whoever started this
/// program, to be installed when this program has ended. Then the function returns true, and this program has
/// to end. To be called on the boot thread, before the dryer's program is started.
[[nodiscard]] bool UpdateDryerProgram();
