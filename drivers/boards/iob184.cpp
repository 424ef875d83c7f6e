#include "drivers/boards/iob184.h"

namespace {

constexpr int pumpCount = 8, firstPumpChannel = 2;

constexpr io::Row ioRows[] = {
    io::Title("Input"),
    io::Received(1),
    io::Run(8, io::Bit("LowLevel {}")),
    io::Skip(8),
    io::Bit("D.IN:17"),
    io::Bit("D.IN:18"),
    io::Bit("Degasser Trap"),
    io::Bit("D.IN:20"),
    io::Received(2),
    io::Unsigned(16, "A.IN:1"),
    io::Unsigned(16, "CKD Feeback"),
    io::Received(3),
    io::Unsigned(16, "SMC Feedback"),
    io::Unsigned(16, "Pos.Tank"),
    io::Unsigned(16, "Neg.Tank"),
    io::Unsigned(16, "HPS feedback"),
    io::Title("Output"),
    io::Sent(1),
    io::Unsigned(16, "SMC SetPoint"),
    io::Skip(8),
    io::Bit("D.OUT:1"),
    io::Bit("Vp"),
    io::Bit("Vd"),
    io::Bit("Vn"),
    io::Bit("PosTankValve"),
    io::Bit("NegTankValve"),
    io::Bit("Air Pump"),
    io::Bit("D.OUT:8"),
    io::Sent(2),
    io::Run(pumpCount, io::Unsigned(8, "PWM Out{}")),
};

constexpr DeviceObject hardwareVersion{0x1009, 0, 2};
constexpr DeviceObject pwmOnTime{0x2011, 36, 1}, pwmTimeout{0x2011, 37, 1};
/// The thresholds of the analog inputs 1 to 5.
constexpr DeviceObject thresholds[] = {
    {0x2011, 16, 2}, {0x2011, 17, 2}, {0x2011, 33, 2}, {0x2011, 34, 2}, {0x2011, 35, 2},
};

constexpr int firstVersionWithEeprom = 107, slotCount = 10, nothingRead = -1;
constexpr DeviceObject eepromStatus{0x207F, 0, 1};
/// What can be written into the last object of a bank.
enum BankCommand { reloadBank = 1, burnBank = 2 };

constexpr int BankIndex(int bank) {
  return bank == 0 ? 0x2075 : 0x2076;
}
/// Returns the object that holds a slot of the EEPROM.
constexpr DeviceObject Slot(int bank, int slot) {
  return DeviceObject{BankIndex(bank), slot, 4}.Signed();
}
/// Returns the object that takes the commands for a bank (BankCommand).
constexpr DeviceObject CommandOf(int bank) {
  return {BankIndex(bank), slotCount + 1, 1};
}

constexpr IobBoard::Model model{.letters = "IOB184", .deviceName = "IO184", .code = 7};

}  // namespace

std::shared_ptr<IOB184> IOB184::Create(std::string_view name, int id, std::string_view address) {
  return std::make_shared<IOB184>(name, id, address);
}

IOB184::IOB184(std::string_view name, int id, std::string_view address) : IobBoard(model, name, id, address) {
  // The 0 stands for the usual CAN identifier. With `latestValue` the cycle sees only the newest value of an
  // object, and not each one that has arrived.
  for (ACC_IMAGE* const image : {&inputs_, &analogInputs_, &pressures_}) {
    device->AddRxPDO(image, 0, ACC_RXPDO::latestValue);
  }
  device->AddTxPDO(&outputs_);
  device->AddTxPDO(&pumps_);
  // The analog inputs lie in two images, and `pressures_` begins with input 3. The digital outputs begin at
  // bit 24 of the image that they share with analog output 1.
  OfferChannels(digitalIn, inputs_);
  OfferChannels(analogIn, analogInputs_, {.count = 2});
  OfferChannels(analogIn, pressures_, {.first = 3});
  OfferChannels(digitalOut, outputs_, {.count = 8, .bit = 24});
  OfferChannels(analogOut, outputs_, {.count = 1});
  DescribeIo(ioRows);
}

void IOB184::BindAnalogOut(int module, int channel, TWFanalog variable) {
  // An analog channel of OfferChannels is a word of 16 bits, but the board takes the speeds of the pumps as
  // bytes. So these speeds are bound here.
  const bool isPump = channel >= firstPumpChannel && channel < firstPumpChannel + pumpCount;
  if (!isPump) return IobBoard::BindAnalogOut(module, channel, variable);
  AddOutputWord(pumps_, ACC_FIELD::Byte(channel - firstPumpChannel), variable);
}

bool IOB184::SetConfig(std::string_view name, TWFvalues values) {
  static constexpr ConfigKey keys[] = {
      // The board is not told of these two settings. Without their rows the log would call them unknown.
      {"A Refresh", [](IOB184&) {}},
      {"AI Filter", [](IOB184&) {}},
      {"AI Threshold", Member<&IOB184::SetThreshold>},
      {"PWM On Time", Member<&IOB184::pwmOnTime_>},
      {"PWM Timeout", Member<&IOB184::pwmTimeout_>},
      {"CalibrationData", Member<&IOB184::WriteCalibration>},
      {"WriteData", Member<&IOB184::WriteSlot>},
      {"WriteEPROM", Member<&IOB184::BurnBank>},
      {"ForceReadEPROM", Member<&IOB184::ReloadBank>},
  };
  return ConfigureOrIgnore(keys, name, values);
}

bool IOB184::GetInfo(std::string_view name, TWFvalues arguments, TWFanswer& answer) {
  static constexpr InfoKey keys[] = {
      // The driver knows no errors and no warnings of this board, so both texts are empty.
      {infoErrorMessage, [](IOB184&) { return ""; }},
      {infoWarningMessage, [](IOB184&) { return ""; }},
      {"ReadData",
       [](IOB184& self, int bank, int slot) { return self.ReadSlot(bank, slot).value_or(nothingRead); }},
      {"ReadFStatus", Member<&IOB184::ReadEepromStatus>},
      {"CalibrationData", Member<&IOB184::AnswerCalibration>},
      {"HighPrecisionSensor", Member<&IOB184::hasPreciseSensor_>},
  };
  if (const auto result = Answer(keys, name, arguments, answer)) return *result;
  // The program asks this driver no other questions. They would get the answer 1.
  return answer.Set({1});
}

void IOB184::SetThreshold(int input, std::int32_t value) {
  if (HasPlaceFor("analog input", input, std::ssize(thresholds_))) thresholds_[input - 1] = value;
}

// The start

std::optional<std::string> IOB184::Identify() {
  const std::optional<std::string> board = IobBoard::Identify();
  if (!board) return std::nullopt;
  const std::string hardware = ReadText(hardwareVersion).value_or("");
  hasPreciseSensor_ = hardware == "02";  // boards with other hardware have the standard sensor
  return *board + "-" + hardware;
}

int IOB184::SetUp() {
  // A change of the digital inputs is sent at once, and a change of the analog inputs at most once in 50 ms.
  // The times are in units of 100 µs.
  SendInputsOnChange({0, 500, 500});
  Write(pwmOnTime, pwmOnTime_);
  Write(pwmTimeout, pwmTimeout_);
  // With a threshold of 0 the board keeps the one that it has.
  for (std::size_t i = 0; i < thresholds_.size(); ++i) {
    if (thresholds_[i] != 0) Write(thresholds[i], thresholds_[i]);
  }
  return initReady;
}

// The EEPROM

bool IOB184::HasEeprom() const {
  return FirmwareVersion() >= firstVersionWithEeprom;
}

// The bank holds each value and then its inverse, so that a reader can tell a calibration from an erased or
// damaged bank. When a write fails, the log calls bank 0 "bank:1", each value "slot:1" and each inverse
// "slot:2".
bool IOB184::WriteCalibration(std::int32_t raw, std::int32_t mbar) {
  if (!HasEeprom()) return false;
  const std::int32_t values[] = {raw, ~raw, mbar, ~mbar};
  for (int i = 0; i < std::ssize(values); ++i) {
    if (Write(Slot(0, i + 1), values[i])) continue;
    Log(logFaults, "IOB184 sendSDO par error. bank:1,slot:%d", i % 2 + 1);
    return false;
  }
  if (Write(CommandOf(0), burnBank)) return true;
  Log(logFaults, "IOB184 WriteEPROM par error. bank:1");
  return false;
}

bool IOB184::AnswerCalibration(TWFanswer& answer) {
  // Reads a value from this slot, and its inverse from the next slot. Returns nothing when the two do not fit
  // together.
  const auto readChecked = [&](int slot) {
    const auto value = ReadSlot(0, slot), inverse = ReadSlot(0, slot + 1);
    return value && inverse == ~*value ? value : std::nullopt;
  };
  const auto raw = readChecked(1), mbar = readChecked(3);
  if (raw && mbar) return answer.Set({1, *raw, *mbar});
  answer.Set({0});
  return false;
}

bool IOB184::WriteSlot(int bank, int slot, std::int32_t value) {
  if (!HasPlaceFor("slot", slot, slotCount)) return false;
  if (Write(Slot(bank, slot), value)) return true;
  Log(logFaults, "IOB184 sendSDO par error. bank:%d,slot:%d", bank, slot);
  return false;
}

std::optional<std::int64_t> IOB184::ReadSlot(int bank, int slot) {
  if (!HasEeprom()) return std::nullopt;
  const auto value = slot >= 1 && slot <= slotCount ? ReadNumber(Slot(bank, slot)) : std::nullopt;
  if (!value) Log(logFaults, "IOB184 readSDO par error. bank:%d,slot:%d", bank, slot);
  return value;
}

bool IOB184::BurnBank(int bank) {
  if (Write(CommandOf(bank), burnBank)) return true;
  Log(logFaults, "IOB184 WriteEPROM par error. bank:%d", bank);
  return false;
}

bool IOB184::ReloadBank(int bank) {
  if (Write(CommandOf(bank), reloadBank)) return true;
  Log(logFaults, "IOB184 ForceReadEPROM par error. bank:%d", bank);
  return false;
}

std::int64_t IOB184::ReadEepromStatus() {
  if (!HasEeprom()) return nothingRead;
  const auto status = ReadNumber(eepromStatus);
  if (!status) Log(logFaults, "IOB184 ReadFStatus par error. ");
  return status.value_or(nothingRead);
}
