#pragma once

#include <optional>

enum CleaningKind : int { cleaningSoft = 0, cleaningNormal = 1, cleaningStrong = 2 };

/// Purges and wipes the heads of the inks that "Color%dManualCleaning" selects, on the caller's thread, which
/// is not the cycle. Returns the index of its record in the event log; none when it failed or another
/// cleaning runs.
std::optional<int> WIPING_CleanHeads(int kind);
