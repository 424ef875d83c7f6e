#pragma once

#include "simulation/devices/boards/plain_node.h"

/// The devices that a PlainNode plays, with the names of their inputs and outputs. In a name, n stands for a
/// number from 1. Signals are one bit where nothing else is said, and unsigned.
namespace sim {

/// The latched I/O board, "IO224".
/// - In: "D.IN:n" and "D.IN:n-LATCH" (8 each), "A.IN:n" (2 of 16 bits), "A.IN:n-LATCH" (2; channels 25, 26).
/// - Out: "D.OUT:n" (4), "A.OUT:n" (2 of 16 bits).
[[nodiscard]] PlainNode::Table iob224();

/// The temperature board, "IO231". A dictionary may write 0x2011 and 0x2012. The high temperature alarm,
/// 0x2012 sub-index 25, is 800 at first.
/// - In: "D.IN:n" and "D.IN:n-LATCH" (8 each), "Digital Out OK", "PID OK", "Run", "Alarm", "Valve +",
///   "valve -"; of 16 bits "A.IN:1", "Errors:" (one bit for each error) and "PID.OUT"; of 16 bits and signed
///   "T.IN:n" (2), "Y", "P", "I", "D".
/// - Out: "D.OUT:n" (4), "PID.RUN:1", "PID:AL.RESET:1"; of 16 bits "T.SETP:" (signed) and "A.OUT:1".
[[nodiscard]] PlainNode::Table iob231();

/// The keypads, "IO238" and "IO243". 0x2011 sub-index 1 reads as the contacts; an on_read() hook of a test's
/// own lets it differ from them.
/// - In: "Button:n.1" and "Button:n.2" (12 each); "Contacts" is all 24.
/// - Out: "Led:n" (12 of 2 bits).
[[nodiscard]] PlainNode::Table iob238();
[[nodiscard]] PlainNode::Table iob243();

/// The four-zone power controller, "GFX4". A dictionary may write 0x2005 to 0x2370, 0x5000 to 0x5023 and
/// 0x6110 to 0x753A. Each name ends in ":n" for its zone, as "Temp.:1".
/// - In: "Temp." and "Active set" (16 bits); "Alarm (1-4,HB)", "Low", "High", "ERR", "SBR", "Heating",
///   "Cooling", "LBA", "AL1" to "AL4", "ALHB", "Off", "Manual", "Remote".
/// - Out: "SetPoint" and "AL.threshold" (16 bits); "Off", "Manual", "Remote".
[[nodiscard]] PlainNode::Table gfx4();

/// The safety controller, "FLEXI". As everything is 0 at first, it is not operational and all chains have
/// failed: a sound one has 1 in each "FlexiLoop n".
/// - In: "D.IN:n" (64), "Global EMCY", "Restart Enabled", "SysStatus", "TeachReq", "PauseReq",
///   "Operational"; of 8 bits "Dev2" to "Dev7", "Module n" (8), "FlexiLoop n" (7) and "Version".
/// - Out: "D.OUT:n" (32), "Teach", "Machine is Wide", "Media feeding".
[[nodiscard]] PlainNode::Table flexi();

/// The I/O module, "IMPACT67 C DIO8". It sends its status as process data 6, which a master hears as its
/// second only after it has given it the identifier 0x280. Its errors are emergencies: see Node::raise().
/// - In: "D.IN:n" (16), "Status" (8 bits; 0 is well, 4 an actuator supply that is too low).
/// - Out: "D.OUT:n" (16).
[[nodiscard]] PlainNode::Table impact67();

/// The position sensor, "MSA501", hardware "V001", serial number 501001. Writing 1 to 0x5115 presets the
/// position to 0x6003 (see PlainNode::preset), and 0x6509 tells the offset. Its errors are emergencies, and
/// 0x5122 sub-index 1 (one byte) for one at the start. A new node id is kept in 0x5F0A, but the node keeps
/// its own.
/// - In, signed: "Position:" (32 bits), "Speed (mm/s):" (16 bits).
[[nodiscard]] PlainNode::Table msa501();

}  // namespace sim
