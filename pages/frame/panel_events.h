#pragma once

#include "model/records/events.h"

// What the panel enters into the event log, and the reasons for a standstill that it asks the operator for.
// GUI thread.

/// The operator resumes printing. False when a reason for the pause was asked for and not given.
[[nodiscard]] bool RecordResume();
/// The operator opens or leaves one of the pages that have an EventCode.
void RecordPageEvent(EventCode event);
/// The operator has reached the main page. The first time, asks why the machine was switched off.
void RecordPowerOffReason();
/// Once in a run.
void RecordPowerOff();
