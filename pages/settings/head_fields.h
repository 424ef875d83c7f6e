#pragma once

#include "pages/kit/command_table.h"
#include "pages/kit/page_builder.h"

// The pages that show a field for each print head share these functions. The heads stand in columns and rows,
// which both count from 0.

/// Returns the field of the head in this column and row. `run` has a field for each of the 64 places that a
/// head can have, row by row.
[[nodiscard]] ControlId HeadField(const ControlRun& run, int column, int row);
/// The distance from one column of fields to the next, in cells of the panel's grid.
inline constexpr double headColumnPitch = 0.75;

/// Answers an edit of a head's voltage offset: sends the new offset to the head. In the page's command table
/// this handler of the fields ID_HEADVOFFSET_C1_H1 has to be marked `takesTime`, because the head controller
/// may be slow to answer.
void SendVoltageOffset(CommandCall call);
