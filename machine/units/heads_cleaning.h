#pragma once

enum CleaningKind : int { cleaningSoft = 0, cleaningNormal = 1, cleaningStrong = 2 };

/// Purges and wipes the heads of the selected inks, on the caller's thread. Returns the index of its record
/// in the event log; 0 when it failed or another cleaning runs.
int WIPING_CleanHeads(int kind);
