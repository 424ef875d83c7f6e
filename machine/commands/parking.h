#pragma once

/// Takes the wiper out of the way, brings the carriage to the capping position at its jog speed, and caps the
/// heads. Heads that are raised keep their height on the way. False at the first step that fails, or that a
/// cover halts. Any thread but the cycle.
bool CTRL_ParkCarriage();
