#pragma once

/// Turns a wiper that has a board of its own once round, and stores that way as "Motion.Wiper.DownPos". False
/// when there is no such wiper or a step has failed; it stands then. Takes minutes; any thread but the cycle.
[[nodiscard]] bool CTRL_FindWiperDownPosition();
