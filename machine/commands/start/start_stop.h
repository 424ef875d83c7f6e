#pragma once

// The steps of the machine's start and stop, on the caller's thread. CTRL_Startup lets one run at a time.

/// Configures the machine anew and starts its cycle and threads. False when a bus or a device failed.
bool StartMachine();
/// Switches off what the operator may have left on.
void SwitchUnitsOff();
/// Ends the cycle and the threads. The drivers stay in their slots until the next start.
void StopMachine();
