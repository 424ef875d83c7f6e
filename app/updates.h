#pragma once

/// On the panel computer: brings the dryer's program to the version of its newest package in "C:/Updates".
/// True when that takes the package's own installer, which is ready then for whoever started this program:
/// the run has to end. Boot thread, before the dryer's program is started.
[[nodiscard]] bool UpdateDryerProgram();
