#include "drivers/controllers/flexi.h"

#include <fmt/format.h>

#include <algorithm>

#include "platform/clock.h"
#include "platform/text.h"

namespace {

constexpr DeviceObject deviceName{0x1008, 0, 20}, softwareVersion{0x100A, 0, 16};

constexpr int firstDevice = 2, lastDevice = 7, moduleCount = 8, chainCount = 7;
/// The version of the controller's program. This byte comes with the status bytes of the seven safety chains,
/// and lies behind them.
constexpr ACC_FIELD programVersion = ACC_FIELD::Byte(7);
/// The command that makes the controller learn which units are on the safety bus.
constexpr ACC_FIELD teach = ACC_FIELD::Bit(0);
constexpr unsigned chainOnline = 1;  // the bit of a chain's status byte that is set while the chain works

/// A bit of the safety bus's process data, and its name for BindAxisInput or BindAxisOutput.
struct NamedBit {
  std::string_view name;
  int bit;
};
constexpr NamedBit lineBits[] = {
    {"Global EMCY", 48},      {"Restart Enabled", 49},
    {"FlexiLine Status", 56}, {"FlexiLine Teach Required", 57},
    {"Pause request", 58},    {"Operational", 63},
};
constexpr NamedBit commandBits[] = {{"Machine is Wide", 1}, {"Media feeding", 2}};

/// Returns the bit of that name, or nothing when the table lacks the name. Letter case does not count.
[[nodiscard]] std::optional<int> FindBit(std::span<const NamedBit> bits, std::string_view name) {
  const auto found = std::ranges::find_if(
      bits, [&](const NamedBit& row) { return plat::equal_ignoring_case(row.name, name); });
  return found != bits.end() ? std::optional(found->bit) : std::nullopt;
}

/// The texts of a status byte's bits, from bit 0 on.
using BitTexts = std::array<std::string_view, 8>;
constexpr BitTexts deviceBitNames = {"EMCY",    "Switch1", "Switch2", "Switch3",
                                     "Switch4", "Ready",   "Fault",   "Connected"};
constexpr BitTexts moduleFaults = {
    "  > Missing power supply", "  > Input error",        "  > Output error",       "  > Q1 output shortcut",
    "  > Q2 output shortcut",   "  > Q3 output shortcut", "  > Q4 output shortcut", "  > Output overcurrent",
};
// The text of bit 0 is never listed, because only a chain whose bit 0 is clear counts as faulty.
constexpr BitTexts chainFaults = {
    "Online",
    "  > Cable broken or not terminated",
    "  > Node 1 not found",
    "  > Node 2 not found",
    "  > Node 3 not found",
    "  > Node 4 not found",
    "  > Node 5 not found",
    "  > Node 6 not found",
};

/// Appends the title, and after it the text of each bit that is set in `status`.
void AddFailure(std::vector<std::string>& lines, std::string title, std::int64_t status,
                const BitTexts& texts) {
  lines.push_back(std::move(title));
  for (int bit = 0; const std::string_view text : texts) {
    if ((status >> bit++ & 1) != 0) lines.emplace_back(text);
  }
}

// The named process data, in sections as the monitors show them.
constexpr io::Row inputRows[] = {
    io::Title("Inputs"), io::Received(1), io::Run(32, io::Bit("D.IN:{}")),     io::Title("Inputs"),
    io::Received(1),     io::Skip(32),    io::Run(32, io::Bit("D.IN:{}"), 33),
};
constexpr io::Row lineRows[] = {
    io::Title("Flexi Line"),
    io::Received(2),
    io::Skip(48),
    io::Bit("Global EMCY"),
    io::Bit("Restart Enabled"),
    io::Skip(6),
    io::Bit("SysStatus"),
    io::Bit("TeachReq"),
    io::Bit("PauseReq"),
    io::Skip(4),
    io::Bit("Operational"),
    io::Sent(4),
    io::Bit("Teach"),
    io::Bit("Machine is WIde"),
    io::Bit("Media feeding"),
};
constexpr io::Row outputRows[] = {io::Title("Outputs"), io::Sent(1), io::Run(32, io::Bit("D.OUT:{}"))};

}  // namespace

std::shared_ptr<FLEXI> FLEXI::Create(std::string_view name, int id, std::string_view address) {
  return std::make_shared<FLEXI>(name, id, address);
}

FLEXI::FLEXI(std::string_view name, int id, std::string_view address)
    : FieldDriver(name, id, address, ACC_DEV::nodeGuarding) {
  for (ACC_IMAGE* const image : {&inputs_, &line_, &modules_, &chains_}) device->AddRxPDO(image);
  device->AddTxPDO(&outputs_);
  // The controller takes the commands to the safety bus from the fourth object that it receives. The second
  // and third carry nothing, and are only declared because an object's number is its place in this order.
  device->AddTxPDO();
  device->AddTxPDO();
  device->AddTxPDO(&lineCommands_);
  OfferChannels(digitalIn, inputs_);
  OfferChannels(digitalOut, outputs_);
  DescribeIo(inputRows);
  DescribeIo(lineRows);
  // The monitors show the external devices in two sections, with three devices in each.
  DescribeDevices(firstDevice, 4);
  DescribeDevices(5, lastDevice);
  DescribeIo(outputRows);
}

void FLEXI::DescribeDevices(int first, int last) {
  // The second object that the controller sends holds one status byte for each device. The bytes of the
  // devices before `first` are skipped.
  DescribeIo(std::array{io::Title("Devices"), io::Received(2), io::Skip(8 * (first - firstDevice))});
  // Each name is for a field that is 1 bit long.
  for (int number = first; number <= last; ++number) {
    for (const std::string_view bit : deviceBitNames) AddIoTable({{1, fmt::format("Dev{} {}", number, bit)}});
  }
}

int FLEXI::InitDevice() {
  constexpr std::size_t longestName = 19;  // the version text takes no more characters of the name
  const std::string name = ReadText(deviceName).value_or("");
  const std::string software = ReadText(softwareVersion).value_or("");
  version.set(fmt::format("{} {}", plat::cut(name, longestName), software));
  return initReady;
}

// Bindings

void FLEXI::BindAxisInput(int /*axis*/, std::string_view name, TWFflag& variable) {
  if (const auto bit = FindBit(lineBits, name)) return AddInputBit(variable, line_, *bit);
  if (!BindStatusByte(name, variable)) IgnoreBinding(name);
}

bool FLEXI::BindStatusByte(std::string_view name, TWFflag& variable) {
  // Looks for `name` among the numbered names of one kind, such as "Dev2" to "Dev7". Their status bytes lie
  // one behind the other, from the beginning of `image` on.
  const auto bindAmong = [&](std::string_view kind, int first, int last, const ACC_IMAGE& image) {
    for (int number = first; number <= last; ++number) {
      if (!plat::equal_ignoring_case(name, fmt::format("{}{}", kind, number))) continue;
      boundBytes_.push_back({&variable, &image, ACC_FIELD::Byte(number - first)});
      return true;
    }
    return false;
  };
  return bindAmong("Dev", firstDevice, lastDevice, line_) || bindAmong("Module ", 1, moduleCount, modules_) ||
         bindAmong("FlexiLoop ", 1, chainCount, chains_);
}

void FLEXI::BindAxisOutput(int /*axis*/, std::string_view name, TWFflag& variable) {
  const auto bit = FindBit(commandBits, name);
  if (!bit) return IgnoreBinding(name);
  AddOutputBit(lineCommands_, *bit, variable);
}

void FLEXI::ReadProcessData() {
  for (const auto& [variable, image, field] : boundBytes_) {
    *variable = static_cast<std::uint8_t>(image->Get(field));
  }
}

// Settings and questions

bool FLEXI::SetConfig(std::string_view name, TWFvalues values) {
  static constexpr ConfigKey keys[] = {
      {"Teach", Member<&FLEXI::Teach>},
      {"Input message", Member<&FLEXI::SetInputMessage>},
  };
  return ConfigureOrIgnore(keys, name, values);
}

void FLEXI::Teach() {
  constexpr int pulseMs = 500;  // in this time the cycle sends the command to the controller
  lineCommands_.Set(teach, true);
  plat::sleep_ms(pulseMs);
  lineCommands_.Set(teach, false);
}

void FLEXI::SetInputMessage(int input, std::string_view text) {
  if (!HasPlaceFor("the message of input", input, inputCount)) return;
  inputMessages_.with([&](auto& messages) { messages[input - 1] = text; });
}

bool FLEXI::GetInfo(std::string_view name, TWFvalues arguments, TWFanswer& answer) {
  // The version of the controller's program arrives in the same object as the status of the safety chains.
  static constexpr InfoKey keys[] = {
      {"Version", [](FLEXI& self) { return self.chains_.Get(programVersion); }},
      {"Status", Member<&FLEXI::TellStatus>},
  };
  // The result is true even for a question that the table lacks. Callers see from the empty answer that there
  // is none, so the answer must not keep the values of an earlier question.
  answer.Clear();
  return Answer(keys, name, arguments, answer).value_or(true);
}

bool FLEXI::TellStatus(TWFanswer& answer) const {
  // Before the first cycle nothing is known, so the answer is 0 without any text. All status bytes are 0
  // until then, and would give the texts of failed chains.
  if (!hasCycled_) return answer.Set({false});
  std::vector<std::string> failures;
  // A module works while its status byte is 0. A safety chain works while the bit `chainOnline` of its status
  // byte is set. The driver does not know which of the seven chains the machine has. So the controller has to
  // set this bit for a chain that the machine lacks, too. Otherwise that chain counts as failed.
  for (int i = 0; i < moduleCount; ++i) {
    const std::int64_t status = modules_.Get(ACC_FIELD::Byte(i));
    if (status != 0) AddFailure(failures, fmt::format("Module {} failure", i + 1), status, moduleFaults);
  }
  for (int i = 0; i < chainCount; ++i) {
    const std::int64_t status = chains_.Get(ACC_FIELD::Byte(i));
    if ((status & chainOnline) != 0) continue;
    AddFailure(failures, fmt::format("FlexiLoop {} chain failure", i + 1), status, chainFaults);
  }

  // An input that is off is no failure, so its message does not change the first value.
  answer.Set({failures.empty()});
  for (const std::string& line : failures) answer.Add(line);
  const auto messages = inputMessages_.get();
  for (int i = 0; i < inputCount; ++i) {
    if (!messages[i].empty() && !inputs_.IsSet(ACC_FIELD::Bit(i))) answer.Add(messages[i]);
  }
  return true;
}
