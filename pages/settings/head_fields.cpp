/*
 * Finds a head's field from its column and row, and turns an edited field's index back into both
 * to send that head's offset.
 */
#include "pages/settings/head_fields.h"

#include "heads/heads.h"

ControlId HeadField(const ControlRun& run, int column, int row) {
  return run[catalogue::Offset(row, column, catalogue::headColumns)];
}

void SendVoltageOffset(CommandCall call) {
  // An index equal to headColumns gives column 0, row 1.
  const int column = call.which % catalogue::headColumns, row = call.which / catalogue::headColumns;
  HEAD_SetHeadVoltage(column, row,
                      static_cast<float>(Parm("Color%dRow%dVoltageOffset", column, row).GetDouble()));
}
