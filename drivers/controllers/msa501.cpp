#include "drivers/controllers/msa501.h"

#include <fmt/format.h>

#include <utility>

#include "drivers/drives/drive_profile.h"
#include "frameworklib/automation/bus/bus.h"

namespace {

constexpr ACC_FIELD position = ACC_FIELD::Dword(0).Signed(), speed = ACC_FIELD::Word(2).Signed();

constexpr io::Row ioRows[] = {
    io::Title("Input"), io::Received(1), io::Signed(32, "Position:"),       io::Skip(32), io::Title(""),
    io::Received(1),    io::Skip(32),    io::Unsigned(16, "Speed (mm/s):"), io::Skip(16),
};

constexpr unsigned errorFlags = errorHexSubCodes | errorContinueButton;
constexpr TWFerrorRow errorRows[] = {
    {0x8120, "$u|CAN Bus passive mode", errorFlags},    {0x8140, "$u|Recovered from Bus Off", errorFlags},
    {0xFF10, "$u|Magnetic tape error", errorFlags},     {0xFF12, "$u|Velocity error", errorFlags},
    {0xFF13, "$u|Plausibility error", errorFlags},      {0xFF14, "$u|Alignment activated?", errorFlags},
    {0xFF15, "$u|Faulty values detected", errorFlags},  {0xFF16, "$u|EEPROM Checksum error", errorFlags},
    {0xFF17, "$u|EEPROM read/write error", errorFlags},
};

// Objects of the sensor. The inhibit time and the transmit period are in units of 100 µs.
constexpr DeviceObject deviceName{0x1008, 0, 17}, hardwareVersion{0x1009, 0, 4},
    softwareVersion{0x100A, 0, 4};
constexpr DeviceObject emergencyInhibitTime{0x1015, 0, 2}, transmitPeriod{0x1800, 5, 2}, nodeId{0x5F0A, 1, 1};
constexpr DeviceObject errorAtStart{0x5122, 1, 1}, presetValue{0x6003, 0, 4}, takePreset{0x5115, 0, 1};
constexpr DeviceObject offset = DeviceObject{0x6509, 0, 4}.Signed();
constexpr DeviceObject serialNumber = DeviceObject{0x650B, 0, 4}.Signed();

}  // namespace

std::shared_ptr<MSA501> MSA501::Create(std::string_view name, int id, std::string_view address) {
  return std::make_shared<MSA501>(name, id, address);
}

MSA501::MSA501(std::string_view name, int id, std::string_view address)
    : FieldDriver(name, id, address, ACC_DEV::nodeGuarding) {
  axes[0].encoderRefresh = 500;  // ms between two positions that the sensor sends
  // Only the newest position and speed count. Without `latestValue` the values would wait in a queue, and the
  // cycle would see one after the other.
  device->AddRxPDO(&values_, 0, ACC_RXPDO::latestValue);
  DescribeIo(ioRows);
  RegisterErrors("$u|<Device error>", errorRows);
}

// The start

int MSA501::InitDevice() {
  if (!ReadText(deviceName).value_or("").starts_with("MSA501")) {
    // Another device has this address, or the name cannot be read. The start of the machine fails then, and
    // all buses are disconnected, as after any failed start.
    TheBus.Disconnect();
    return initDeviceMismatch;
  }
  const std::string hardware = ReadText(hardwareVersion).value_or("");
  const std::string software = ReadText(softwareVersion).value_or("");
  // The first character of the hardware version is left out, so "V001" becomes "001".
  version.set(fmt::format("MSA501-{} {}", hardware.empty() ? "" : hardware.substr(1), software));

  SendRefresh();
  const bool hasNewId = SendNodeId();
  constexpr int inhibitTime = 1000;  // 100 ms: the shortest time between two emergency messages
  Write(emergencyInhibitTime, inhibitTime);
  if (hasNewId) {
    // The sensor is now told to save its settings, and with them the new number, which SendNodeId has
    // written. The sensor answers under the new number once the buses have connected again. The driver still
    // looks for the old number. So the address in the code that makes the driver has to be changed as well.
    Write(cia402::object::storeParameters, cia402::saveSignature);
    TheBus.Disconnect();
    return initRestartBus;
  }
  ReadState();
  return initReady;
}

void MSA501::SendRefresh() {
  sentRefresh_ = axes[0].encoderRefresh;
  constexpr std::int64_t unitsPerMs = 10;  // the sensor counts its period in units of 100 µs
  Write(transmitPeriod, unitsPerMs * sentRefresh_);
}

bool MSA501::SendNodeId() {
  // The number is written only once. Otherwise a sensor that goes on answering under its old number would
  // make the buses connect again for ever.
  const int id = std::exchange(newNodeId_, 0);
  return id != 0 && id != device->node && Write(nodeId, id);
}

void MSA501::ReadState() {
  const std::optional<std::int64_t> error = ReadNumber(errorAtStart);
  // An error at the start is not raised here. The driver raises an error when the sensor sends an emergency
  // (WatchEmergency). A state that cannot be read counts as an error too.
  beganWithError_ = error != 0;
  axes[0].ready = !beganWithError_;
  // The offset is read only for the log.
  const auto offsetValue = static_cast<int>(ReadNumber(offset).value_or(0));
  serial_ = static_cast<std::int32_t>(ReadNumber(serialNumber).value_or(0));
  Log(logAlways, "Serial: %d, Error: %d, Offset: %d", serial_.load(), static_cast<int>(error.value_or(0)),
      offsetValue);
}

// Settings and questions

bool MSA501::SetConfig(std::string_view name, TWFvalues values) {
  static constexpr ConfigKey keys[] = {
      {"Node_ID", Member<&MSA501::newNodeId_>},
      // DualZaxis makes this setting for the resistor at the end of a CAN line. The driver knows no object of
      // the sensor for this resistor. So it only accepts the setting, which the log would otherwise call
      // unknown.
      {"Bus_Terminator", [](MSA501&, bool) {}},
      {"Value", Member<&MSA501::Preset>},
  };
  return ConfigureOrIgnore(keys, name, values);
}

void MSA501::Preset(std::int32_t value) {
  // When the value cannot be written, the sensor is not told to take it. Otherwise the sensor would take the
  // value of an earlier preset.
  if (Write(presetValue, value)) Write(takePreset, 1);
}

bool MSA501::GetInfo(std::string_view name, TWFvalues arguments, TWFanswer& answer) {
  static constexpr InfoKey keys[] = {
      {"Serial", Member<&MSA501::serial_>},
      {infoErrorMessage, [](MSA501& self) { return TWFdrv_TableText(errorRows, self.error_); }},
      {infoWarningMessage, [](MSA501&) { return ""; }},  // the driver knows no warnings
  };
  return Answer(keys, name, arguments, answer).value_or(false);
}

// The cycle

void MSA501::ReadProcessData() {
  WatchEmergency();
  if (axes[0].encoderRefresh != sentRefresh_) {
    SendRefresh();
    Log(logProgress, "encoder refresh changed to %d ms", sentRefresh_);
  }
  if (device->rxChanged == 0) return;  // the sensor has sent nothing new
  axes[0].speed = static_cast<std::int32_t>(values_.Get(speed));
  axes[0].position = static_cast<std::int32_t>(values_.Get(position));
}

void MSA501::WatchEmergency() {
  constexpr int recoveryMs = 1000;
  // Here an "emergency" is a message in which the sensor reports a fault of its own. The machine's emergency
  // stop has nothing to do with it. The code is 0 while the sensor reports no fault.
  const int code = device->emergency.get().code;
  if (code == 0) {
    // An axis that is not ready becomes ready once there has been no emergency for a second.
    if (axes[0].ready != 0 || !readyTimer_.Tick(recoveryMs)) return;
    error_ = 0;
    axes[0].ready = 1;
    return;
  }
  // An emergency lasts for many cycles, but is raised only once: when the axis was ready until now, or when
  // the sensor has started with an error that is not raised yet.
  const bool wasReady = axes[0].ready.exchange(0) != 0;
  readyTimer_.Reset();
  if (!std::exchange(beganWithError_, false) && !wasReady) return;
  error_ = code;
  const std::string_view text = TWFdrv_TableText(errorRows, code);
  Log(logAlways, "error 0x%04X %.*s", code, static_cast<int>(text.size()), text.empty() ? "" : text.data());
  SetError(errorDriver, code);
}
