#pragma once

// The rolls that the program runs by their dancers. Their words are the RollUnits of the machine.

/// The unwinder estimates its diameter anew. Any thread.
void PLOTTER_ResetUnwinderTorque();
