#include "simulation/devices/boards/plain_tables.h"

#include <string>

namespace sim {

namespace {

constexpr Node::Access read_only = Node::Access::read_only;
constexpr bool is_signed = true;

/// Returns the table of a keypad. The two kinds of keypads differ only in their name.
[[nodiscard]] PlainNode::Table keypad(std::string name) {
  PlainNode::Table table{
      .name = std::move(name),
      .objects =
          {
              // A row has an index, the first and the last sub-index, and the size of each object in bytes.
              // Its first value and the master's access may follow.
              {0x2011, 1, 1, 4, 0, read_only},  // the present contacts of the buttons
              {0x2011, 40, 41, 1},              // written by the program at each start, without effect here
          },
      .sent = {1},
      .received = {1},
      // A signal has a name, a field {process data, first bit, size in bits}, and a count. A size or count
      // that is left out is 1. "Contacts" has the bits of all buttons as one number. Each of these bits also
      // gets a name of its own below.
      .inputs = {{"Contacts", {1, 0, 24}}},
      .outputs = {{"Led:{}", {1, 0, 2}, 12}},  // an LED has four states: 0 is off, and 3 is on
  };
  // The two contacts of a button are neighbouring bits.
  for (int button = 1; button <= 12; ++button) {
    table.inputs.push_back({"Button:" + std::to_string(button) + ".{}", {1, 2 * (button - 1)}, 2});
  }
  table.add_hooks = [](PlainNode& node) {
    node.on_read(0x2011, 1, [&node](const Bytes&) {
      return to_bytes(static_cast<std::uint32_t>(node.input("Contacts")));
    });
  };
  return table;
}

/// Gives the position sensor its two commands. The first, 0x1010, saves the parameters. It does nothing here,
/// but it takes only the text "save". The second, 0x5115, makes the preset value in 0x6003 the present
/// position. Object 0x6509 then tells by how much all presets together have shifted the position.
void add_sensor_hooks(PlainNode& node) {
  node.on_write(0x1010, 1,
                [](Bytes& value) { return value == to_bytes("save") ? Abort::none : Abort::wrong_value; });
  node.on_write(0x5115, 0, [&node](Bytes& value) {
    if (value.front() != 1) return Abort::wrong_value;
    node.set(0x6509, 0, static_cast<std::int32_t>(node.preset("Position:", node.get<std::int32_t>(0x6003))));
    return Abort::none;
  });
}

}  // namespace

PlainNode::Table iob224() {
  return {
      .name = "IO224",
      .objects =
          {
              // A row has an index, the first and the last sub-index, and the size of each object in bytes.
              {0x2011, 8, 11, 1},   // refresh times and filters
              {0x2011, 16, 17, 2},  // thresholds
              {0x2011, 18, 19, 2},  // which digital outputs an error sets, and to which values
              {0x2011, 20, 20, 1},  // whether an error sets analog output 1
              {0x2011, 21, 21, 2},  // the value that an error gives to analog output 1
              {0x2011, 22, 22, 1},  // whether an error sets analog output 2
              {0x2011, 23, 23, 2},  // the value that an error gives to analog output 2
              {0x2011, 40, 55, 1},  // latches of the digital inputs, and their times
              {0x2011, 56, 57, 1},  // what the board does when an analog input reaches a threshold
              {0x2011, 58, 59, 2},  // the thresholds for these actions
              {0x2011, 60, 63, 1},  // the times and flags for these actions
          },
      .sent = {1, 2},
      .received = {1, 2},
      // A signal has a name, a field {process data, first bit, size in bits}, and a count. A size or count
      // that is left out is 1.
      .inputs =
          {
              {"D.IN:{}", {1, 0}, 8},
              {"D.IN:{}-LATCH", {1, 8}, 8},
              {"A.IN:{}-LATCH", {1, 24}, 2},
              {"A.IN:{}", {2, 0, 16}, 2},
          },
      .outputs = {{"D.OUT:{}", {1, 0}, 4}, {"A.OUT:{}", {2, 0, 16}, 2}},
  };
}

PlainNode::Table iob231() {
  return {
      .name = "IO231",
      .objects =
          {
              // A row has an index, the first and the last sub-index, the size of each object in bytes, and
              // its first value, which is 0 when it is left out.
              {0x2011, 8, 11, 1},        // refresh times and filters
              {0x2011, 16, 16, 2},       // threshold
              {0x2011, 18, 19, 2},       // which outputs an error sets, and to which values
              {0x2011, 40, 55, 1},       // latches of the digital inputs, and their times
              {0x2011, 62, 62, 1},       // diagnosis of the outputs
              {0x2012, 1, 3, 2},         // Kp, Ki, Kd
              {0x2012, 19, 19, 2},       // dead band of the valves
              {0x2012, 25, 25, 2, 800},  // limit of the high temperature alarm, in tenths of a degree
              {0x2012, 28, 28, 1},       // kind of the analog output
              {0x2012, 37, 37, 1},       // 0 while the master configures the board
          },
      // A range has its first and last index, and the last sub-index that a dictionary may write.
      .dictionary = {{0x2011, 0x2011, 64}, {0x2012, 0x2012, 37}},
      .sent = {1, 2, 3, 4},
      .received = {1, 2},
      // A signal has a name, a field {process data, first bit, size in bits, whether it is signed}, and a
      // count. A size or count that is left out is 1.
      .inputs =
          {
              {"D.IN:{}", {1, 0}, 8},
              {"D.IN:{}-LATCH", {1, 8}, 8},
              {"Digital Out OK", {1, 16}},
              {"PID OK", {1, 17}},
              {"T.IN:{}", {2, 0, 16, is_signed}, 2},
              {"A.IN:1", {2, 32, 16}},
              {"Errors:", {3, 0, 16}},
              {"PID.OUT", {3, 16, 16}},
              {"Run", {3, 32}},
              {"Alarm", {3, 33}},
              {"Valve +", {3, 34}},
              {"valve -", {3, 35}},
              {"Y", {4, 0, 16, is_signed}},
              {"P", {4, 16, 16, is_signed}},
              {"I", {4, 32, 16, is_signed}},
              {"D", {4, 48, 16, is_signed}},
          },
      .outputs =
          {
              {"D.OUT:{}", {1, 0}, 4},
              {"T.SETP:", {2, 0, 16, is_signed}},
              {"A.OUT:1", {2, 16, 16}},
              {"PID.RUN:1", {2, 32}},
              {"PID:AL.RESET:1", {2, 33}},
          },
  };
}

PlainNode::Table iob238() {
  return keypad("IO238");
}

PlainNode::Table iob243() {
  return keypad("IO243");
}

PlainNode::Table gfx4() {
  // The names of the bits in a zone's status word, the lowest bit first.
  constexpr const char* status_bits[] = {"Alarm (1-4,HB)", "Low", "High",   "ERR",   "SBR", "Heating",
                                         "Cooling",        "LBA", "AL1",    "AL2",   "AL3", "AL4",
                                         "ALHB",           "Off", "Manual", "Remote"};
  PlainNode::Table table{
      .name = "GFX4",
      .objects =
          {
              // A row has an index, the first and the last sub-index, and the size of each object in bytes.
              // The first two rows hold the name of the device's dictionary, two characters in each object.
              // The objects of the third row also lie in a range of `dictionary`. The other objects there
              // take values of any length, but these take only values of 2 bytes.
              {0x2371, 1, 4, 2},
              {0x2372, 1, 4, 2},
              {0x751a, 1, 4, 2},  // second alarm levels
          },
      .dictionary = {{0x2005, 0x2370}, {0x5000, 0x5023}, {0x6110, 0x753a}},
      .sent = {1, 2, 3, 4},
      .received = {1, 2, 3, 4},
  };
  // The process data with a zone's number are those of this zone. A signal has a name and a field
  // {process data, first bit, size in bits}. A size that is left out is 1. The bits between the signals are
  // not used.
  for (const int zone : table.sent) {
    const std::string of_zone = ':' + std::to_string(zone);
    table.inputs.push_back({"Temp." + of_zone, {zone, 0, 16}});
    int bit = 16;
    for (const char* name : status_bits) table.inputs.push_back({name + of_zone, {zone, bit++}});
    table.inputs.push_back({"Active set" + of_zone, {zone, 48, 16}});  // the present set point

    table.outputs.push_back({"SetPoint" + of_zone, {zone, 0, 16}});
    table.outputs.push_back({"Off" + of_zone, {zone, 35}});
    table.outputs.push_back({"Manual" + of_zone, {zone, 36}});
    table.outputs.push_back({"Remote" + of_zone, {zone, 38}});
    table.outputs.push_back({"AL.threshold" + of_zone, {zone, 48, 16}});
  }
  return table;
}

PlainNode::Table flexi() {
  return {
      .name = "FLEXI",
      .sent = {1, 2, 3, 4},
      .received = {1, 2, 3, 4},
      // A signal has a name, a field {process data, first bit, size in bits}, and a count. A size or count
      // that is left out is 1.
      .inputs =
          {
              {"D.IN:{}", {1, 0}, 64},
              {"Dev2", {2, 0, 8}},
              {"Dev3", {2, 8, 8}},
              {"Dev4", {2, 16, 8}},
              {"Dev5", {2, 24, 8}},
              {"Dev6", {2, 32, 8}},
              {"Dev7", {2, 40, 8}},
              {"Global EMCY", {2, 48}},
              {"Restart Enabled", {2, 49}},
              {"SysStatus", {2, 56}},
              {"TeachReq", {2, 57}},
              {"PauseReq", {2, 58}},
              {"Operational", {2, 63}},
              {"Module {}", {3, 0, 8}, 8},
              {"FlexiLoop {}", {4, 0, 8}, 7},
              {"Version", {4, 56, 8}},
          },
      .outputs =
          {
              {"D.OUT:{}", {1, 0}, 32},
              {"Teach", {4, 0}},
              {"Machine is Wide", {4, 1}},
              {"Media feeding", {4, 2}},
          },
  };
}

PlainNode::Table impact67() {
  return {
      .name = "IMPACT67 C DIO8",
      .sent = {1, 6},
      .received = {1},
      // A signal has a name, a field {process data, first bit, size in bits}, and a count. A size or count
      // that is left out is 1.
      .inputs = {{"D.IN:{}", {1, 0}, 16}, {"Status", {6, 0, 8}}},
      .outputs = {{"D.OUT:{}", {1, 0}, 16}},
  };
}

PlainNode::Table msa501() {
  return {
      .name = "MSA501",
      .hardware = "V001",
      .objects =
          {
              // A row has an index, the first and the last sub-index, and the size of each object in bytes.
              // Its first value and the master's access may follow.
              {0x1010, 1, 1, 4},                      // command that saves the parameters
              {0x1015, 0, 0, 2},                      // least time between two emergency messages
              {0x5115, 0, 0, 1},                      // command that takes the preset value
              {0x5122, 1, 1, 1, 0, read_only},        // error that the sensor has when it starts
              {0x5f0a, 1, 1, 1},                      // new node id
              {0x6003, 0, 0, 4},                      // preset value
              {0x6509, 0, 0, 4, 0, read_only},        // by how much presets have shifted the position
              {0x650b, 0, 0, 4, 501'001, read_only},  // serial number
          },
      .sent = {1},
      // A signal has a name and a field {process data, first bit, size in bits, whether it is signed}.
      .inputs = {{"Position:", {1, 0, 32, is_signed}}, {"Speed (mm/s):", {1, 32, 16, is_signed}}},
      .add_hooks = add_sensor_hooks,
  };
}

}  // namespace sim
