#include "drivers/boards/iob231.h"

#include <fmt/format.h>

#include <algorithm>

namespace {

// Fields of the images: first those of `temperatures_`, then those of `status_`, and last those of
// `control_`. `errorBits` leaves out the highest bit of `errorWord`, for which the program knows no error.
constexpr ACC_FIELD mainTemperature = ACC_FIELD::Word(0).Signed(),
                    auxTemperature = ACC_FIELD::Word(1).Signed();
constexpr ACC_FIELD errorWord = ACC_FIELD::Word(0), errorBits{0, 15};
constexpr ACC_FIELD running = ACC_FIELD::Bit(32), alarmed = ACC_FIELD::Bit(33);
constexpr ACC_FIELD setPoint = ACC_FIELD::Word(0).Signed();
constexpr ACC_FIELD run = ACC_FIELD::Bit(32), resetAlarm = ACC_FIELD::Bit(33);

/// `maskBits` is the number of bits in `errorMask` and `errorValues`, two objects that say what each digital
/// output does when the board detects an error. So the settings for these objects accept the outputs 1 to 16,
/// although the board has only four.
constexpr int inputCount = 8, maskBits = 16;

constexpr io::Row ioRows[] = {
    io::Title("Status"),
    io::Received(1),
    io::Skip(16),
    io::Bit("Digital Out OK"),
    io::Bit("PID OK"),
    io::Received(3),
    io::Unsigned(16, "Errors:"),
    io::Unsigned(16, "PID.OUT"),
    io::Bit("Run"),
    io::Bit("Alarm"),
    io::Bit("Valve +"),
    io::Bit("valve -"),
    io::Received(4),
    io::Signed(16, "Y"),
    io::Signed(16, "P"),
    io::Signed(16, "I"),
    io::Signed(16, "D"),
    io::Title("Inputs"),
    io::Received(1),
    io::Run(inputCount, io::Bit("D.IN:{}")),
    io::Run(inputCount, io::Bit("D.IN:{}-LATCH")),
    io::Received(2),
    io::Run(2, io::Signed(16, "T.IN:{}")),
    io::Unsigned(16, "A.IN:1"),
    io::Title("Outputs"),
    io::Sent(1),
    io::Run(4, io::Bit("D.OUT:{}")),
    io::Sent(2),
    io::Signed(16, "T.SETP:"),
    io::Unsigned(16, "A.OUT:1"),
    io::Bit("PID.RUN:1"),
    io::Bit("PID:AL.RESET:1"),
};

/// The value of the bit that says in the error word that the auxiliary probe is too hot.
constexpr int auxOverTemperature = 64;
/// The errors that the board reports. Each sub-code is the value of the error's bit in the error word. In the
/// texts "$u" stands for the driver's name, and '|' begins a new line of the message.
constexpr TWFerrorRow errorRows[] = {
    {1, "$u|<Feedback input locked>", errorContinueButton},
    {2, "$u|<Control input locked>", errorContinueButton},
    {4, "$u|<Main input>|<Probe shortcut>", errorContinueButton},
    {8, "$u|<Aux input>|<Probe shortcut>", errorContinueButton},
    {16, "$u|<Main input>|<Probe disconnected>", errorContinueButton},
    {32, "$u|<Aux input>|<Probe disconnected>", errorContinueButton},
    {auxOverTemperature, "$u|<Aux input>|<overtemperature>", errorContinueButton},
    {128, "$u|<PT100 Module>|<init failed>", errorContinueButton},
    {256, "$u|<Main input PID locked>", errorContinueButton},
    {512, "$u|<Aux input PID locked>", errorContinueButton},
    {1024, "$u|<Analog out not set>", errorContinueButton},
    {2048, "$u|<Analog out (4-20mA) not connected>", errorContinueButton},
    {4096, "$u|<Analog outovertemperature>", errorContinueButton},
    {8192, "$u|<Motor valves feedback failure>", errorContinueButton},
    {16384, "$u|<Digital out failure>", errorContinueButton},
};

constexpr int ioIndex = 0x2011, pidIndex = 0x2012;
/// Names of the board's objects, for errors and dumps.
constexpr TWFsdoName objectNames[] = {
    {ioIndex, 9, "A Refresh"},
    {ioIndex, 8, "D Refresh"},
    {ioIndex, 11, "AI Filter"},
    {ioIndex, 16, "AI1 Threshold"},
    {ioIndex, 18, "DO Error Mode"},
    {ioIndex, 19, "DO Error Value"},
    {ioIndex, 40, "DI1 Mode"},
    {ioIndex, 41, "DI2 Mode"},
    {ioIndex, 42, "DI3 Mode"},
    {ioIndex, 43, "DI4 Mode"},
    {ioIndex, 44, "DI5 Mode"},
    {ioIndex, 45, "DI6 Mode"},
    {ioIndex, 46, "DI7 Mode"},
    {ioIndex, 47, "DI8 Mode"},
    {ioIndex, 48, "DI1 Latch Time"},
    {ioIndex, 49, "DI2 Latch Time"},
    {ioIndex, 50, "DI3 Latch Time"},
    {ioIndex, 51, "DI4 Latch Time"},
    {ioIndex, 52, "DI5 Latch Time"},
    {ioIndex, 53, "DI6 Latch Time"},
    {ioIndex, 54, "DI7 Latch Time"},
    {ioIndex, 55, "DI8 Latch Time"},
    {ioIndex, 62, "DO Diagnostic"},
    {ioIndex, 64, "Module Mode"},
    {pidIndex, 1, "Kp"},
    {pidIndex, 2, "Ki"},
    {pidIndex, 3, "Kd"},
    {pidIndex, 4, "ModReg"},
    {pidIndex, 5, "Integrative Max Limit"},
    {pidIndex, 6, "Integrative Min Limit"},
    {pidIndex, 8, "Derivative Max Error"},
    {pidIndex, 9, "Proportional Deadband"},
    {pidIndex, 14, "Input Channel Selection"},
    {pidIndex, 15, "Output Channel Selection"},
    {pidIndex, 16, "Valve Actuator Time"},
    {pidIndex, 17, "Valve Minimum Pulse Time"},
    {pidIndex, 18, "Valve Pulsating Command Band"},
    {pidIndex, 19, "Valve Deadband"},
    {pidIndex, 20, "Zero preset"},
    {pidIndex, 21, "Main Input Scale Max"},
    {pidIndex, 22, "Main Input Scale Min"},
    {pidIndex, 23, "Aux Input Scale Max"},
    {pidIndex, 24, "Aux Input Scale Min"},
    {pidIndex, 25, "High Temperature Alarm"},
    {pidIndex, 26, "Main Channel Threshold"},
    {pidIndex, 27, "Aux Channel Threshold"},
    {pidIndex, 28, "Analog Output Configuration"},
    {pidIndex, 29, "Analog Input (J14) Configuration"},
    {pidIndex, 30, "Analog Input Filter"},
    {pidIndex, 31, "Main Channel Input Offset"},
    {pidIndex, 32, "Aux Channel Input Offset"},
    {pidIndex, 33, "Analog Input (J14) Threshold"},
};

/// Values that each start writes into the board before its dictionary and settings.
constexpr ACC_DEV::SdoWrite defaults[] = {
    {pidIndex, 1, 2, 100},  // Kp
    {pidIndex, 2, 2, 60},   // Ki
    {pidIndex, 3, 2, 0},    // Kd
    {pidIndex, 19, 2, 0},   // valve deadband
};

constexpr DeviceObject threshold{ioIndex, 16, 2}, errorMask{ioIndex, 18, 2}, errorValues{ioIndex, 19, 2};
constexpr DeviceObject highTemperatureAlarm = DeviceObject{pidIndex, 25, 2}.Signed();
constexpr DeviceObject isConfigured{pidIndex, 37, 1};
// Each of these functions returns the object for the input with this number, counted from 1.
constexpr auto latchMode = [](int input) { return DeviceObject{ioIndex, 39 + input, 1}; };
constexpr auto latchTime = [](int input) { return DeviceObject{ioIndex, 47 + input, 1}; };

// clang-format off
/// All settings in the order in which they are written. The text in a row is the name of the setting by which
/// SetConfig sets the object.
constexpr ObjectSettings::Row settingRows[] = {
    {{ioIndex, 8, 1}, {}, "D Refresh"},
    {{ioIndex, 9, 1}, {}, "A Refresh"},
    {{ioIndex, 10, 1}, {}, "DI Filter"},
    {{ioIndex, 11, 1}, {}, "AI Filter"},
    {threshold},
    {errorMask}, {errorValues},
    {{pidIndex, 28, 1}, {}, "AO Type"},
    {{pidIndex, 1, 2}, {}, "Kp"},
    {{pidIndex, 2, 2}, {}, "Ki"},
    {{pidIndex, 3, 2}, {}, "Kd"},
    {latchMode(1)}, {latchTime(1)},
    {latchMode(2)}, {latchTime(2)},
    {latchMode(3)}, {latchTime(3)},
    {latchMode(4)}, {latchTime(4)},
    {latchMode(5)}, {latchTime(5)},
    {latchMode(6)}, {latchTime(6)},
    {latchMode(7)}, {latchTime(7)},
    {latchMode(8)}, {latchTime(8)},
    {{ioIndex, 62, 1}, {}, "OUT Diagnostic"},
};
// clang-format on

/// Gateways have no code for this type of board, and take it for a plain CANopen node.
constexpr IobBoard::Model model{.letters = "IOB231", .deviceName = "IO231", .code = std::nullopt};

/// Returns the value of the lowest bit that is set in `word`, or 0 when none is.
constexpr int LowestBit(int word) {
  return word & -word;
}

}  // namespace

std::shared_ptr<IOB231> IOB231::Create(std::string_view name, int id, std::string_view address) {
  return std::make_shared<IOB231>(name, id, address);
}

IOB231::IOB231(std::string_view name, int id, std::string_view address)
    : IobBoard(model, name, id, address), settings_(*this, settingRows) {
  // The values of the digital inputs wait in a queue, and the cycle takes one after the other, so that a
  // short signal is not lost. With `latestValue` the cycle sees only the newest value of the other objects.
  // The 0 stands for the usual CAN identifier.
  device->AddRxPDO(&inputs_);
  for (ACC_IMAGE* const image : {&temperatures_, &status_, &terms_}) {
    device->AddRxPDO(image, 0, ACC_RXPDO::latestValue);
  }
  device->AddTxPDO(&outputs_);
  device->AddTxPDO(&control_);
  OfferChannels(digitalIn, inputs_);
  OfferChannels(analogIn, temperatures_);
  OfferChannels(digitalOut, outputs_);
  DescribeIo(ioRows);
  AddSdoTable(objectNames, "ccr");  // "ccr" is the extension of a dump's file
  RegisterErrors("$u|<Generic error>", errorRows);
}

int IOB231::SetUp() {
  // The shortest times between two messages with the same object, in units of 100 µs: for the digital inputs,
  // the temperatures, the status and the terms of the controller. With 0 a change is sent at once.
  SendInputsOnChange({inputInhibitMs_ * 10, 1000, 0, 1000});
  // The defaults are written first, so the dictionary and the settings can replace them.
  device->SendSdoList(defaults);
  // The board is told when its settings begin to change, and when they are complete. If the dictionary can't
  // be written, they are not complete, and the next start begins with them again.
  Write(isConfigured, false);
  if (const int result = DownloadConfigFile(); result != initReady) return result;
  settings_.WriteAll();
  Write(isConfigured, true);
  alarmTemperature_ = ReadNumber(highTemperatureAlarm).value_or(0);
  return initReady;
}

// Settings and questions

bool IOB231::SetConfig(std::string_view name, TWFvalues values) {
  static constexpr ConfigKey keys[] = {
      {"ConfigFile", Member<&IOB231::configFile_>},
      // The driver keeps a single threshold, whatever input the caller names.
      {"AI Threshold", [](IOB231& self, int /*input*/, int value) { self.settings_.Set(threshold, value); }},
      {"DO Keep Last On Error", Member<&IOB231::KeepOutputOnError>},
      {"DO Set Value On Error", Member<&IOB231::SetOutputOnError>},
      {"DI Set Latch Time", Member<&IOB231::SetLatchTime>},
      {"DI Inhibit Time", Member<&IOB231::inputInhibitMs_>},
      // This setting has no effect, because SetUp always gives the board the same time for the analog inputs.
      // Without the row the log would call the setting unknown.
      {"AI Inhibit Time", [](IOB231&) {}},
      {"SetPoint", [](IOB231& self, int value) { self.control_.Set(setPoint, value); }},
      {"Run", [](IOB231& self, bool on) { self.control_.Set(run, on); }},
  };
  if (const auto result = Configure(keys, name, values)) return *result;
  // Settings that only set one object, such as "Kp", have their names in `settingRows`.
  const auto result = settings_.Configure(name, values);
  return result ? *result : IgnoreKey(name, values);
}

void IOB231::KeepOutputOnError(int output) {
  if (HasPlaceFor("output", output, maskBits)) settings_.SetBit(errorMask, output - 1, false);
}

void IOB231::SetOutputOnError(int output, bool value) {
  if (!HasPlaceFor("output", output, maskBits)) return;
  settings_.SetBit(errorMask, output - 1, true);
  settings_.SetBit(errorValues, output - 1, value);
}

void IOB231::SetLatchTime(int input, int ms) {
  // The board counts this time in seconds, and has one byte for it.
  constexpr int longestSeconds = 255;
  if (!HasPlaceFor("input", input, inputCount)) return;
  settings_.Set(latchMode(input), ms > 0);
  settings_.Set(latchTime(input), std::clamp(ms / 1000, 0, longestSeconds));
}

bool IOB231::GetInfo(std::string_view name, TWFvalues arguments, TWFanswer& answer) {
  static constexpr InfoKey keys[] = {
      {infoErrorMessage, Member<&IOB231::ErrorMessage>},
      {infoWarningMessage, [](IOB231&) { return ""; }},
  };
  return Answer(keys, name, arguments, answer).value_or(false);
}

std::string IOB231::ErrorMessage() const {
  // When there are several errors, the lowest bit tells which one is shown.
  const int code = LowestBit(errors_);
  return code != 0 ? fmt::format("E{:04X} {}", code, TWFdrv_TableText(errorRows, code)) : "";
}

bool IOB231::ResetFault() {
  control_.Set(resetAlarm, true);
  return true;
}

// The cycle

void IOB231::Process() {
  WatchErrors();
  ResetAlarmOnceCool();
  StopWithoutSetPointOrOnAlarm();
  if (Logs(logSteps)) LogController();
}

void IOB231::WatchErrors() {
  // An error is raised once, and again only when the board reports other errors. `errorBits` leaves out the
  // highest bit of the error word, for which the program knows no error.
  const int errors = static_cast<int>(status_.Get(errorBits));
  if (errors_.exchange(errors) == errors || errors == 0) return;
  const int word = static_cast<int>(status_.Get(errorWord));
  Log(logAlways, "Error 0x%04X!", word);
  // The lowest bit is the sub-code that chooses the error's text. The whole word is a second sub-code.
  SetError(errorDriver, LowestBit(errors), word);
}

void IOB231::ResetAlarmOnceCool() {
  // The probe has to be this much below the alarm's temperature, in 0.1 °C.
  constexpr int margin = 50;
  // The order to reset the alarm is taken back when the board shows no error or no alarm any more, or when
  // its PID controller runs again.
  if (errors_ == 0 || status_.IsSet(running) || !status_.IsSet(alarmed))
    return control_.Set(resetAlarm, false);
  const bool isCool = temperatures_.Get(auxTemperature) < alarmTemperature_ - margin;
  if ((errors_ & auxOverTemperature) != 0 && isCool) control_.Set(resetAlarm, true);
}

void IOB231::StopWithoutSetPointOrOnAlarm() {
  // Set point and "Run" are read together, because another thread may be giving first the one and then the
  // other. If they were read one after the other, they could look like a run without a set point.
  const std::uint64_t control = control_.Load();
  if (run.Of(control) != 0 && (setPoint.Of(control) == 0 || status_.IsSet(alarmed))) control_.Set(run, false);
}

void IOB231::LogController() {
  constexpr int periodMs = 60'000;
  // While the controller is switched on, there is a line each minute. While it is off, but has a set point
  // and no alarm, there is a line in every cycle.
  const bool isDue =
      control_.IsSet(run) ? logTimer_.Tick(periodMs) : control_.IsSet(setPoint) && !status_.IsSet(alarmed);
  if (!isDue) return;
  const auto term = [&](int n) { return static_cast<int>(terms_.Get(ACC_FIELD::Word(n).Signed())); };
  Log(logSteps, "Target: %d, CurTemp:%d, Y:%d, P:%d, I:%d, D:%d", static_cast<int>(control_.Get(setPoint)),
      static_cast<int>(temperatures_.Get(mainTemperature)), term(0), term(1), term(2), term(3));
}
