#pragma once

#include "pages/kit/command_table.h"
#include "pages/kit/page_builder.h"

// For the pages that have a field for each place of a head. Columns and rows count from 0.

/// The field of that place in `run`, which has 64.
[[nodiscard]] ControlId HeadField(const ControlRun& run, int column, int row);
/// From one column to the next, in cells.
inline constexpr double headColumnPitch = 0.75;

/// For a row `takesTime` of ID_HEADVOFFSET_C1_H1: sends the edited offset to its head.
void SendVoltageOffset(CommandCall call);
