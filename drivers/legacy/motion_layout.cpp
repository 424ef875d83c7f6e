/*
 * Names the unit's process data for the monitors and converts accelerations for its parameter
 * blocks. The table is read by position: a row for an object sets where counting starts, and each
 * skip, bit or number after it moves the place on by its own width. The order of the rows
 * therefore has to agree with the bit, word and double word numbers in the header. For example,
 * the third sent object starts at bit 128, so 24 skipped bits put "Discharge bars" at 152, which
 * is `dischargeBars`. A row added or left out shifts all later names of its object.
 */
#include "drivers/legacy/motion_layout.h"

#include <algorithm>

namespace motion_unit {

namespace {

/// The unit's process data under the names that the monitors show. Some names do not say what the bit means:
/// "Front door open" is set while the door is closed, and "External stop" while an external unit runs. The
/// first object of each direction has two sections. The second section begins the object anew, and skips the
/// bits before its own.
// clang-format off
constexpr io::Row ioRows[] = {
    io::Title("Status"), io::Received(1),
    io::Skip(2), io::Bit("Drives fault"), io::Bit("External stop"), io::Bit("Safety devs off"),
    io::Bit("Fabric present"), io::Bit("Fold detected"), io::Bit("Rear door open"), io::Bit("Z Ref.Done"),
    io::Bit("X Ref.Done"), io::Bit("Front door open"), io::Bit("Rear pause"), io::Bit("P.Roll status"),
    io::Bit("Emergency"), io::Bit("Enc.fetch ready"), io::Bit("Belt rev.but."), io::Bit("Belt fwd.but."),
    io::Bit("P.Roll button"), io::Bit("Z Homing"), io::Bit("Z Jogging"), io::Bit("Z Moving"),
    io::Bit("Capping down"), io::Bit("Capping up"), io::Bit("Y Jogging"), io::Bit("X Jogging"),
    io::Bit("No parms"), io::Skip(1), io::Bit("Exec/X Homing"), io::Bit("Y Moving"), io::Bit("X Moving"),
    io::Bit("Error flag"),

    io::Title("Status"), io::Received(1),
    io::Skip(39), io::Bit("Capping up"), io::Bit("X home sensor"), io::Bit("Z home sensor"),
    io::Bit("Z min limit sw"), io::Bit("Z max limit sw"), io::Bit("Speed -"), io::Bit("Unwinder sens."),
    io::Bit("Speed +"), io::Bit("Pressure roll up"), io::Bit("X min limit sw"), io::Bit("X max limit sw"),
    io::Bit("Extract.sensor"), io::Bit("Thermal switch"), io::Bit("Extract.stop"), io::Bit("Fold (Abort)"),
    io::Bit("Fold (pause)"), io::Bit("Wiper end"), io::Bit("Wiper home"), io::Bit("Warning flag"),
    io::Skip(1), io::Bit("Wiper down"), io::Skip(3), io::Bit("S Jogging"),
    io::Received(2), io::Signed(32, "Encoder X"), io::Signed(32, "Encoder Y"),
    io::Received(3), io::Signed(32, "Encoder S"), io::Signed(32, "Encoder Z"),
    io::Received(4), io::Unsigned(16, "Last error"), io::Skip(16),
    io::Unsigned(16, "Fold (abort)"), io::Unsigned(16, "Fold (pause)"),

    io::Title("Cmds"), io::Sent(1),
    io::Bit("Z Home"), io::Bit("Z Jog Rev"), io::Bit("Z Jog Fwd"), io::Bit("Z Enable"),
    io::Bit("Capping Enable"), io::Bit("Capping Pos"), io::Bit("X High Speed"), io::Bit("Widener"),
    io::Skip(1), io::Bit("Dryer"), io::Bit("Belt heater"), io::Bit("Extraction"), io::Bit("Washer"),
    io::Bit("Pressure roll"), io::Bit("X Jog Rev"), io::Bit("X Jog Fwd"), io::Bit("Reset error"),
    io::Bit("Y Jog Speed -"), io::Bit("Y Jog Speed +"), io::Bit("Y Keep Position"), io::Bit("Y Enable"),
    io::Bit("X Enable"), io::Bit("Wiper Jog"), io::Bit("Encoder req."), io::Bit("Y Rel. move"),
    io::Bit("Y Abs. move"), io::Bit("X Rel. move"), io::Bit("X Abs. move"), io::Bit("Y Home"),
    io::Bit("X Home"), io::Bit("Y Jog Rev"), io::Bit("Y Jog Fwd"),

    io::Title("Cmds"), io::Sent(1),
    io::Skip(32), io::Bit("P.Roll Heater"), io::Skip(3), io::Bit("Wiper Water"), io::Bit("Wiper down"),
    io::Bit("Wiper end"), io::Bit("Wiper home"), io::Skip(3), io::Bit("P.Roll fwd-rev"),
    io::Bit("Washer water 1"), io::Bit("S Home"), io::Skip(1), io::Bit("Reset drivers"),
    io::Bit("Stop brush"), io::Bit("Printing ON"), io::Bit("Stop fold sens."), io::Bit("Heads power"),
    io::Bit("Paper vacuum"), io::Skip(1), io::Bit("P.Roll move"), io::Bit("Beeper"), io::Bit("Red lamp"),
    io::Bit("Yellow lamp"), io::Bit("Washer water 2"), io::Bit("Antifoam"), io::Bit("Capping unlock"),
    io::Bit("Wiper cycle"), io::Skip(1), io::Bit("Z Abs. move"),
    io::Sent(3),
    io::Skip(24), io::Bit("Discharge bars"), io::Bit("Keep X position"), io::Bit("X fault check"),
    io::Bit("Static bars"),
    io::Sent(2), io::Signed(32, "X target"), io::Signed(32, "Y target"),
};
// clang-format on

}  // namespace

// UpdateBlock1 passes the belt's acceleration and deceleration through here before it stores them
// in block 1. The result always lies between 0 and 65535.
int Ramp(std::int32_t acceleration) {
  // The upper limit is the largest number that the two bytes of a ramp field can hold.
  constexpr int gentlest = 0xFFFF, scale = 100'000;
  // The test comes before the division, so 0 never becomes a divisor. The division drops the
  // remainder: 300 gives 333. An acceleration of 1 would give 100,000 and is cut to 65535, while 2
  // gives 50,000. Above 100,000 the result is 0.
  return acceleration > 0 ? std::min(scale / acceleration, gentlest) : gentlest;
}

// The span refers to the constant table and copies nothing. It stays valid as long as the program
// runs, so a caller may keep it.
std::span<const io::Row> IoRows() {
  return ioRows;
}

}  // namespace motion_unit
