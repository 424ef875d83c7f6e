#pragma once

// The steps of the machine's start and stop. They run on the caller's thread. CTRL_Startup calls them, and
// lets only one run at a time.

/// Makes the drivers and tasks of the machine anew, and starts the automation cycle and the threads of the
/// command layer. Returns false when a bus or a device has failed.
bool StartMachine();
/// Switches off what the operator may have left on, and lowers the washer.
void SwitchUnitsOff();
/// Ends the media feed, the automation cycle and the threads of the command layer. The drivers stay in their
/// slots until the next start.
void StopMachine();
