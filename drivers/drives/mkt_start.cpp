// The start of an MKT drive.

#include <fmt/format.h>

#include "drivers/drives/mkt.h"
#include "drivers/drives/mkt_layout.h"
#include "platform/clock.h"

using cia402::Mapped;
using namespace mkt;

namespace {

using enum ACC_DEV::PdoCommunication::Kind;

constexpr ACC_DEV::PdoMapping mapping[] = {
    {nodeTransmits, 1, {Mapped(0x6064, 0, 32), Mapped(0x6041, 0, 16), Mapped(0x6061, 0, 8)}},
    {nodeTransmits, 2, {Mapped(0x6064, 0, 32), Mapped(0x606C, 0, 32)}},
    {nodeTransmits, 3, {Mapped(0x60FD, 0, 32), Mapped(0x603F, 0, 16)}},
    {nodeReceives, 1, {Mapped(0x607A, 0, 32), Mapped(0x6081, 0, 32)}},
    {nodeReceives, 2, {Mapped(0x6083, 0, 32), Mapped(0x6084, 0, 32)}},
    {nodeReceives, 3, {Mapped(0x60FF, 0, 32), Mapped(0x6040, 0, 16), Mapped(0x6060, 0, 8)}},
};

}  // namespace

int MKT::InitDevice() {
  if (canAddress_ != 0) {
    // The start that finds the drive at its new address saves that.
    Write(object::mark, markNewAddress);
    Write(object::canAddress, canAddress_);
    TakeEncoderRefresh();
    return initReady;
  }
  if (ReadNumber(object::mark) == markNewAddress) SaveToEeprom();

  const std::int64_t hardware = ReadNumber(object::hardwareVersion).value_or(0);
  const auto software = static_cast<std::uint16_t>(ReadNumber(object::softwareVersion).value_or(0));
  version.set(fmt::format("Axor-MKT Hw:{:04X} Sw:{:04X}", hardware, software));

  SwitchTerminationOff();
  if (!MapProcessData()) return initFailed;
  SetUpObjects();
  axis_.refDone = ReadNumber(object::mark) == markHomed;
  ResetFaultAtStart();
  axis_.errorWord = 0;

  if (dictionary_.IsOutdated()) {
    Log(logAlways, "MKT send motor dict (%s)", dictionary_.file.c_str());
    if (const int result = dictionary_.Download(); result != initReady) return result;
    SaveToEeprom();
  }

  positionWindow_ = ReadNumber(object::largestError).value_or(positionWindow_);
  Log(logSteps, "Max error=%d", static_cast<int>(positionWindow_));
  positionWindow_ = ReadNumber(object::positionWindow).value_or(positionWindow_);
  Log(logSteps, "Position window=%d", static_cast<int>(positionWindow_));
  if (homingMethod_ != 0) {
    Log(logSteps, "Forcing homing method to=%d", homingMethod_);
    Write(cia402::object::homingMethod, homingMethod_);
  }
  return initReady;
}

void MKT::SaveToEeprom() {
  constexpr int commandSave = 2, savingMs = 1000;
  Log(logFaults, "Saving parms to EEPROM");
  // A mark that was saved would outlast the drive's reference.
  Write(object::mark, noMark);
  Write(object::command, commandSave);
  Write(cia402::object::storeParameters, cia402::saveSignature);
  plat::sleep_ms(savingMs);
}

void MKT::SwitchTerminationOff() {
  const bool isOn = ReadNumber(object::termination).value_or(0) != 0;
  Log(logAlways, "CAN BUS Termination %s", isOn ? "enabled" : "disabled");
  if (!isOn) return;
  Log(logFaults, "Disabling termination");
  Write(object::termination, 0);
  SaveToEeprom();
}

bool MKT::MapProcessData() {
  constexpr int onChange = 255, off = 0;
  const ACC_DEV::PdoCommunication communication[] = {
      {nodeTransmits, 1, 0x180, onChange, statusInhibitTime_ * timerUnitsPerMs, 0},
      {nodeTransmits, 2, 0x280, onChange, TakeEncoderRefresh(), 0},
      {nodeTransmits, 3, 0x380, onChange, 0, 0},
      {nodeTransmits, 4, off},
      {nodeReceives, 1, 0x200, onChange},
      {nodeReceives, 2, 0x300, onChange},
      {nodeReceives, 3, 0x400, onChange},
      {nodeReceives, 4, off},
  };
  return device->ConfigurePDOs(communication, mapping);
}

void MKT::SetUpObjects() {
  constexpr int quickStopRamp = 5000;  // rpm a second
  const auto bytes = [](std::int32_t value) { return static_cast<std::uint32_t>(value); };
  const Scaling scaling = GetScaling();
  const ACC_DEV::SdoWrite defaults[] = {
      {0x6085, 0, 4, bytes(ToDrive(quickStopRamp))},
      {0x6083, 0, 4, 1},  // each motion sends its own ramps
      {0x6084, 0, 4, 1},
      {0x6092, 1, 4, bytes(scaling.units)},
      {0x6092, 2, 4, bytes(scaling.revolutions)},
      {0x6067, 0, 4, bytes(wantedWindow_)},
      {0x6068, 0, 2, bytes(windowTime_)},
      {0x3FFF, 1, 4, 1},
      {0x6007, 0, 2, 3},  // a quick stop when it loses its master
      {0x605E, 0, 2, 2},  // and when it has a fault
  };
  device->SendSdoList(defaults);
}
