#include "drivers/boards/iob224.h"

namespace {

/// `maskBits` is the number of bits in `errorMask` and `errorValues`, two objects that say what each digital
/// output does when the board detects an error. So the settings for these objects accept the outputs 1 to 16,
/// although the board has only four.
constexpr int inputCount = 8, analogCount = 2, maskBits = 16;
constexpr int timeUnitMs = 10;  ///< the unit in which the board counts its times

constexpr io::Row ioRows[] = {
    io::Title("Inputs"),
    io::Received(1),
    io::Run(inputCount, io::Bit("D.IN:{}")),
    io::Run(inputCount, io::Bit("D.IN:{}-LATCH")),
    io::Skip(8),
    io::Run(analogCount, io::Bit("A.IN:{}-LATCH")),
    io::Received(2),
    io::Run(analogCount, io::Unsigned(16, "A.IN:{}")),
    io::Title("Outputs"),
    io::Sent(1),
    io::Run(4, io::Bit("D.OUT:{}")),
    io::Sent(2),
    io::Run(analogCount, io::Unsigned(16, "A.OUT:{}")),
};

// The board's settings are sub-indices of one object.
constexpr DeviceObject Object(int subIndex, int length) {
  return {0x2011, subIndex, length};
}
constexpr DeviceObject errorMask = Object(18, 2), errorValues = Object(19, 2);
// Each of these functions returns the object for the input or output with this number, counted from 1.
constexpr auto threshold = [](int input) { return Object(15 + input, 2); };
constexpr auto analogErrorFlag = [](int output) { return Object(18 + 2 * output, 1); };
constexpr auto analogErrorValue = [](int output) { return Object(19 + 2 * output, 2); };
constexpr auto latchEnabled = [](int input) { return Object(39 + input, 1); };
constexpr auto latchTime = [](int input) { return Object(47 + input, 1); };
constexpr auto actionCode = [](int input) { return Object(55 + input, 1); };
constexpr auto actionThreshold = [](int input) { return Object(57 + input, 2); };
constexpr auto actionTime = [](int input) { return Object(59 + input, 1); };
constexpr auto actionFlag = [](int input) { return Object(61 + input, 1); };

// clang-format off
/// All settings in the order in which they are written. Each row has the object and its initial value. Some
/// rows also have the name of a setting, by which SetConfig sets just this object.
constexpr ObjectSettings::Row settingRows[] = {
    {Object(8, 1), 10, "D Refresh"},
    {Object(9, 1), 10, "A Refresh"},
    {Object(10, 1), 5, "DI Filter"},
    {Object(11, 1), 8, "AI Filter"},
    {threshold(1), 0}, {threshold(2), 0},
    {errorMask, 0xFFFF}, {errorValues, 0},
    {analogErrorFlag(1), 1}, {analogErrorValue(1), 0},
    {analogErrorFlag(2), 1}, {analogErrorValue(2), 0},
    {latchEnabled(1), 0}, {latchTime(1), 0},
    {latchEnabled(2), 0}, {latchTime(2), 0},
    {latchEnabled(3), 0}, {latchTime(3), 0},
    {latchEnabled(4), 0}, {latchTime(4), 0},
    {latchEnabled(5), 0}, {latchTime(5), 0},
    {latchEnabled(6), 0}, {latchTime(6), 0},
    {latchEnabled(7), 0}, {latchTime(7), 0},
    {latchEnabled(8), 0}, {latchTime(8), 0},
    {actionCode(1), 0}, {actionThreshold(1), 0}, {actionTime(1), 0}, {actionFlag(1), 0},
    {actionCode(2), 0}, {actionThreshold(2), 0}, {actionTime(2), 0}, {actionFlag(2), 0},
};
// clang-format on

constexpr IobBoard::Model model{.letters = "IOB224", .deviceName = "IO224", .code = 9};

}  // namespace

std::shared_ptr<IOB224> IOB224::Create(std::string_view name, int id, std::string_view address) {
  return std::make_shared<IOB224>(name, id, address);
}

IOB224::IOB224(std::string_view name, int id, std::string_view address)
    : IobBoard(model, name, id, address), settings_(*this, settingRows) {
  // The values of the digital inputs wait in a queue, and the cycle takes one after the other, so that a
  // short signal is not lost. With `latestValue` the cycle sees only the newest value of the analog inputs.
  // The 0 stands for the usual CAN identifier.
  device->AddRxPDO(&inputs_);
  device->AddRxPDO(&analogInputs_, 0, ACC_RXPDO::latestValue);
  device->AddTxPDO(&outputs_);
  device->AddTxPDO(&analogOutputs_);
  OfferChannels(digitalIn, inputs_);
  OfferChannels(analogIn, analogInputs_);
  OfferChannels(digitalOut, outputs_);
  OfferChannels(analogOut, analogOutputs_);
  DescribeIo(ioRows);
  // The driver has no names for this board's objects. So the monitor's dump of them is an empty file, with
  // the extension "ccr".
  AddSdoTable({}, "ccr");
}

int IOB224::SetUp() {
  SendInputsOnChange({inputInhibitTime_, analogInhibitTime_});
  settings_.WriteAll();
  isSetUp_ = true;
  return initReady;
}

bool IOB224::SetConfig(std::string_view name, TWFvalues values) {
  static constexpr ConfigKey keys[] = {
      {"AI Threshold", Member<&IOB224::SetThreshold>},
      {"AI Inhibit Time", Member<&IOB224::analogInhibitTime_>},
      {"DI Inhibit Time", Member<&IOB224::inputInhibitTime_>},
      {"DO Keep Last On Error", Member<&IOB224::KeepOutputOnError>},
      {"DO Set Value On Error", Member<&IOB224::SetOutputOnError>},
      {"AO Keep Last On Error", Member<&IOB224::KeepAnalogOutputOnError>},
      {"AO Set Value On Error", Member<&IOB224::SetAnalogOutputOnError>},
      {"DI Set Latch Time", Member<&IOB224::SetLatchTime>},
      {"AI Set Threshold Action", Member<&IOB224::SetThresholdAction>},
  };
  if (const auto result = Configure(keys, name, values)) return *result;
  // Settings that only set one object, such as "D Refresh", have their names in `settingRows`.
  const auto result = settings_.Configure(name, values);
  return result ? *result : IgnoreKey(name, values);
}

void IOB224::SetThreshold(int input, int value) {
  if (HasPlaceFor("analog input", input, analogCount)) settings_.Set(threshold(input), value);
}

void IOB224::KeepOutputOnError(int output) {
  if (HasPlaceFor("output", output, maskBits)) settings_.SetBit(errorMask, output - 1, false);
}

void IOB224::SetOutputOnError(int output, bool value) {
  if (!HasPlaceFor("output", output, maskBits)) return;
  settings_.SetBit(errorMask, output - 1, true);
  settings_.SetBit(errorValues, output - 1, value);
}

void IOB224::KeepAnalogOutputOnError(int output) {
  if (HasPlaceFor("analog output", output, analogCount)) settings_.Set(analogErrorFlag(output), false);
}

void IOB224::SetAnalogOutputOnError(int output, int value) {
  if (!HasPlaceFor("analog output", output, analogCount)) return;
  settings_.Set(analogErrorFlag(output), true);
  settings_.Set(analogErrorValue(output), value);
}

void IOB224::SetLatchTime(int input, int ms) {
  if (!HasPlaceFor("input", input, inputCount)) return;
  settings_.Set(latchEnabled(input), ms > 0);
  settings_.Set(latchTime(input), ms / timeUnitMs);
  // Before the board is set up, the settings are only stored. SetUp then writes them.
  if (!isSetUp_) return;
  settings_.Write(latchEnabled(input));
  settings_.Write(latchTime(input));
}

void IOB224::SetThresholdAction(int input, int action, int threshold, int ms, int flag) {
  if (!HasPlaceFor("analog input", input, analogCount) || !isSetUp_) return;
  // Stores a value, and writes it into the board if it has changed.
  const auto update = [&](DeviceObject object, int value) {
    if (settings_.Set(object, value)) settings_.Write(object);
  };
  update(actionCode(input), action);
  update(actionThreshold(input), threshold);
  // The board takes only the low byte of the time. So the 3000 ms that the program gives for the fold sensors
  // are 300 units, and arrive as 44. The driver does not correct that, because another number could change
  // what the board does at a fold.
  update(actionTime(input), ms / timeUnitMs);
  update(actionFlag(input), flag);
}
