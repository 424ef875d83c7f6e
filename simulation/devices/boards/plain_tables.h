#pragma once

#include "simulation/devices/boards/plain_node.h"

/// The tables of the devices that a PlainNode can play. Each comment lists the names of the device's inputs
/// and outputs. In a name, n stands for a number from 1, and the number in brackets tells how many such
/// signals there are. A signal has one bit and no sign unless the comment says otherwise.
namespace sim {

/// The IOB224, an I/O board whose inputs have latches. It calls itself "IO224". The latch of a digital input
/// is a copy of the input that a real board can keep on when the signal has gone. The latch of an analog
/// input tells that the input has reached a threshold.
/// - In: "D.IN:n" (8), "D.IN:n-LATCH" (8), "A.IN:n" (2 of 16 bits), "A.IN:n-LATCH" (2; they are the bits 24
///   and 25 of the first process data, and so the channels 25 and 26 of set_input()).
/// - Out: "D.OUT:n" (4), "A.OUT:n" (2 of 16 bits).
[[nodiscard]] PlainNode::Table iob224();

/// The IOB231, a board that controls a temperature. It calls itself "IO231". A dictionary may write the
/// objects 0x2011 and 0x2012. The board counts temperatures in tenths of a degree. The limit of the high
/// temperature alarm, 0x2012 sub-index 25, is 800 at first.
/// - In: "D.IN:n" (8), "D.IN:n-LATCH" (8), "Digital Out OK", "PID OK", "Run", "Alarm", "Valve +", "valve -";
///   of 16 bits "A.IN:1", "Errors:" (one bit for each error) and "PID.OUT"; of 16 bits and signed "T.IN:n"
///   (2), "Y" (the output of the PID controller) and its parts "P", "I", "D".
/// - Out: "D.OUT:n" (4), "PID.RUN:1", "PID:AL.RESET:1"; of 16 bits "T.SETP:" (signed) and "A.OUT:1".
[[nodiscard]] PlainNode::Table iob231();

/// The keypads IOB238 and IOB243, which call themselves "IO238" and "IO243". Each has 12 buttons with two
/// contacts, and 12 lamps. When the master reads object 0x2011 sub-index 1, it gets the present contacts. A
/// test that wants other contacts there sets an on_read() hook of its own.
/// - In: "Button:n.1" (12), "Button:n.2" (12); "Contacts" has all 24 contacts as one number.
/// - Out: "Led:n" (12 of 2 bits).
[[nodiscard]] PlainNode::Table iob238();
[[nodiscard]] PlainNode::Table iob243();

/// The "GFX4", a power controller for the heaters of four zones. A dictionary may write the objects 0x2005 to
/// 0x2370, 0x5000 to 0x5023 and 0x6110 to 0x753A. Each name below is followed by a colon and the number of
/// the zone, as in "Temp.:1".
/// - In: of 16 bits "Temp." and "Active set" (the present set point); "Alarm (1-4,HB)", "Low", "High", "ERR",
///   "SBR", "Heating", "Cooling", "LBA", "AL1" to "AL4", "ALHB", "Off", "Manual", "Remote".
/// - Out: "SetPoint" and "AL.threshold" (16 bits); "Off", "Manual", "Remote".
[[nodiscard]] PlainNode::Table gfx4();

/// The safety controller "FLEXI". "FlexiLoop n" is the state of one of its safety chains. Bit 0 is on while
/// the chain is sound. All inputs are 0 at first, so the controller is not operational and all its chains
/// have failed. "Dev2" to "Dev7" are the states of external devices on its safety bus. By "TeachReq" the
/// controller asks for the command "Teach", with which it learns which devices are on this bus.
/// - In: "D.IN:n" (64), "Global EMCY", "Restart Enabled", "SysStatus", "TeachReq", "PauseReq",
///   "Operational"; of 8 bits "Dev2" to "Dev7", "Module n" (8), "FlexiLoop n" (7) and "Version".
/// - Out: "D.OUT:n" (32), "Teach", "Machine is Wide", "Media feeding".
[[nodiscard]] PlainNode::Table flexi();

/// The I/O module "IMPACT67 C DIO8". It sends its status as process data 6, whose usual CAN identifier is
/// 0x1C0. The program expects the status under the identifier 0x280, so it first has to change the identifier
/// in the module. The module tells its errors as emergencies: see Node::raise().
/// - In: "D.IN:n" (16), "Status" (8 bits; 0 is well, 4 an actuator supply that is too low).
/// - Out: "D.OUT:n" (16).
[[nodiscard]] PlainNode::Table impact67();

/// The position sensor "MSA501", with the hardware version "V001" and the serial number 501001. When the
/// master writes 1 to object 0x5115, the position becomes the value of object 0x6003 (see PlainNode::preset),
/// and object 0x6509 tells by how much the presets have shifted the position. The sensor tells its errors as
/// emergencies. By object 0x5122 sub-index 1 (one byte) it tells an error that it already has when it starts,
/// and 0 means that there is none. Object 0x5F0A keeps a new node id, but the simulated sensor goes on with
/// its old one.
/// - In, signed: "Position:" (32 bits), "Speed (mm/s):" (16 bits).
[[nodiscard]] PlainNode::Table msa501();

}  // namespace sim
