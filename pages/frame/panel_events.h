#pragma once

#include "model/records/events.h"

// These functions make the panel's entries in the event log. They also ask the operator why the machine has
// stood still, if the settings want a reason. GUI thread.

/// Records that the operator resumes printing. First asks him why the machine has paused, if the pause was
/// long and the settings want a reason. Returns false when he gives none, and then records nothing.
[[nodiscard]] bool RecordResume();
/// Records that the operator opens or leaves a page. `event` tells which page that is. If the settings ask
/// for the advanced log, also asks him for the reason of the present pause.
void RecordPageEvent(EventCode event);
/// Asks the operator why the machine was switched off. Does so only once in a run, when he gets to the main
/// page for the first time.
void RecordPowerOffReason();
/// Records that the machine is switched off. Further calls do nothing.
void RecordPowerOff();
