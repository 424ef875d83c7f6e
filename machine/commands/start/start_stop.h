#pragma once

// The steps of the machine's start and stop. They run on the caller's thread. CTRL_Startup calls them, and
// lets only one run at a time.

/// Configures the machine anew, and starts its cycle and its threads. Returns false when a bus or a device
/// has failed.
bool StartMachine();
/// Switches off what the operator may have left on, and lowers the washer.
void SwitchUnitsOff();
/// Ends the cycle and the threads. The drivers stay in their slots until the next start.
void StopMachine();
