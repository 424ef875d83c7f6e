#pragma once

/// On the panel computer: brings the dryer's program to the version of its newest package in "C:/Updates".
/// True when only the package's own installer can do that, and whoever started this program will find it: the
/// run has to end. Boot thread, before the dryer's program is started.
[[nodiscard]] bool UpdateDryerProgram();
