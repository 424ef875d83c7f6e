#pragma once

#include <optional>

/// How thorough a cleaning is: how long ink is pressed through the heads, and so how much ink it costs.
enum CleaningKind : int { cleaningSoft = 0, cleaningNormal = 1, cleaningStrong = 2 };

/// Cleans the heads of the inks that the parameters "Color%dManualCleaning" select. Presses ink through the
/// heads, and then wipes them. `kind` is a CleaningKind. A cleaning can take minutes. It runs on the caller's
/// thread, which must not be the automation cycle. Returns the index of the cleaning's record in the event
/// log. Returns nothing when the cleaning has failed, or when another cleaning runs.
std::optional<int> WIPING_CleanHeads(int kind);
