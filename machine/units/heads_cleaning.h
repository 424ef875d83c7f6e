#pragma once

enum CleaningKind : int { cleaningSoft = 0, cleaningNormal = 1, cleaningStrong = 2 };

/// Purges and wipes the heads of the inks that "Color%dManualCleaning" selects, on the caller's thread, which
/// is not the cycle. Returns the index of its record in the event log; 0 when it failed or another cleaning
/// runs.
int WIPING_CleanHeads(int kind);
