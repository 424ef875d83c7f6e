#pragma once

/// Finds out how far the wiper has to turn until it is down again, which is one whole turn, and stores that
/// as "Motion.Wiper.DownPos". Only for a wiper that has a board of its own. Returns false when there is no
/// such wiper, or when a step has failed. Takes minutes. Any thread but the automation cycle.
[[nodiscard]] bool CTRL_FindWiperDownPosition();
