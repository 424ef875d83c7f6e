#pragma once

#include "model/records/events.h"

// What the panel enters into the event log. It also asks the operator why the machine has stood, if the
// settings want to know that. GUI thread.

/// Records that the operator resumes printing. First asks him why the machine has paused, if the pause was
/// long and the settings want a reason. Returns false when he gives none, and then records nothing.
[[nodiscard]] bool RecordResume();
/// Records that the operator opens or leaves a page. `event` tells which page that is. With the advanced log
/// also asks him for the reason of the pause.
void RecordPageEvent(EventCode event);
/// Asks the operator why the machine was switched off. Does so only once in a run, when he gets to the main
/// page for the first time.
void RecordPowerOffReason();
/// Records that the machine is switched off. Further calls do nothing.
void RecordPowerOff();
