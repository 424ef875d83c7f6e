#include "drivers/boards/iob_board.h"

#include <cstdlib>
#include <vector>

#include "frameworklib/automation/bus/bus.h"

namespace {

// Each object has an index, a sub-index and a length in bytes.
constexpr DeviceObject deviceNameObject{0x1008, 0, 17}, softwareVersionObject{0x100A, 0, 4};

}  // namespace

IobBoard::IobBoard(const Model& model, std::string_view name, int id, std::string_view address)
    : FieldDriver(name, id, address, ACC_DEV::nodeGuarding), model_(model) {
  device->firmwareName = model.letters;
  if (model.code) device->boardCode = {*model.code};
}

int IobBoard::InitDevice() {
  const std::optional<std::string> board = Identify();
  if (!board) {
    // Another device has this address, or the name cannot be read. The start of the machine fails then, and
    // all buses are disconnected, as after any failed start.
    TheBus.Disconnect();
    return initDeviceMismatch;
  }
  // The board tells its version as a text of four digits, such as "0110". A version that cannot be read
  // counts as 0, so every firmware package is newer.
  const std::string digits = ReadText(softwareVersionObject).value_or("");
  firmwareVersion_ = std::atoi(digits.c_str());
  version.set(*board + " V" + digits);

  const int update = MayBeUpdated() ? device->UpgradeFirmware(FirmwareVersion(), model_.packages) : initReady;
  // Any result but initReady means that the buses were disconnected for an update. So the board can't be set
  // up now; it starts anew when the buses connect again.
  return update != initReady ? update : SetUp();
}

std::optional<std::string> IobBoard::Identify() {
  if (!model_.deviceName.empty() && !ReadDeviceName().starts_with(model_.deviceName)) return std::nullopt;
  return std::string(model_.letters);
}

std::string IobBoard::ReadDeviceName() {
  return ReadText(deviceNameObject).value_or("");
}

void IobBoard::SendInputsOnChange(std::initializer_list<int> inhibitTimes) {
  // `keep` leaves the object's CAN identifier as it is. `onChange` is the CANopen code for an object that is
  // sent when it changes.
  constexpr int keep = -1, onChange = 255;
  constexpr int never = 0;  // no messages besides those on a change
  std::vector<ACC_DEV::PdoCommunication> rows;
  for (int number = 1; const int inhibitTime : inhibitTimes) {
    rows.push_back({.kind = ACC_DEV::PdoCommunication::nodeTransmits,
                    .number = number++,
                    .cobId = keep,
                    .transmissionType = onChange,
                    .inhibitTime = inhibitTime,
                    .eventTime = never});
  }
  device->ConfigurePDOs(rows);
}

int IobBoard::DownloadConfigFile() {
  return configFile_.empty() ? initReady : DownloadDictionary(configFile_);
}
