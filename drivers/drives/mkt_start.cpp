// The start of an MKT drive: its process data, its settings, and what the driver has to know of it.

#include <fmt/format.h>

#include "drivers/drives/mkt.h"
#include "drivers/drives/mkt_layout.h"
#include "platform/clock.h"

using cia402::Mapped;
using namespace mkt;

namespace {

using enum ACC_DEV::PdoCommunication::Kind;

/// What the drive sends and receives in each process-data object. The driver finds the values at the places
/// that `make` in mkt.cpp and mkt_layout.h name.
constexpr ACC_DEV::PdoMapping mapping[] = {
    // Position, status word, shown mode.
    {nodeTransmits, 1, {Mapped(0x6064, 0, 32), Mapped(0x6041, 0, 16), Mapped(0x6061, 0, 8)}},
    // Position, speed.
    {nodeTransmits, 2, {Mapped(0x6064, 0, 32), Mapped(0x606C, 0, 32)}},
    // Digital inputs, error code.
    {nodeTransmits, 3, {Mapped(0x60FD, 0, 32), Mapped(0x603F, 0, 16)}},
    // Target position, speed of a move.
    {nodeReceives, 1, {Mapped(0x607A, 0, 32), Mapped(0x6081, 0, 32)}},
    // Acceleration, deceleration.
    {nodeReceives, 2, {Mapped(0x6083, 0, 32), Mapped(0x6084, 0, 32)}},
    // Speed of a jog, control word, ordered mode.
    {nodeReceives, 3, {Mapped(0x60FF, 0, 32), Mapped(0x6040, 0, 16), Mapped(0x6060, 0, 8)}},
};

}  // namespace

int MKT::InitDevice() {
  if (canAddress_ != 0) {
    // This start only changes the drive's address. For the next start the machine's configuration has to name
    // the new address, and no longer the setting "CAN Address". The mark, a number that the drive keeps for
    // this program, then says that the address has yet to be saved.
    Write(object::mark, markNewAddress);
    Write(object::canAddress, canAddress_);
    // The axis's `encoderRefresh`, the least time between two messages with its position, now counts as
    // written. Otherwise the cycle would write this time, but this start is to change nothing else in the
    // drive.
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
  // A homing leaves the mark `markHomed` in the drive. SaveToEeprom deletes the mark, so after a save above
  // the axis has to be homed again. A save below leaves `refDone` as it is, so a homed axis still counts
  // as homed until the next start.
  axis_.refDone = ReadNumber(object::mark) == markHomed;
  ResetFaultAtStart();
  axis_.errorWord = 0;

  if (dictionary_.IsOutdated()) {
    Log(logAlways, "MKT send motor dict (%s)", dictionary_.file.c_str());
    if (const int result = dictionary_.Download(); result != initReady) return result;
    SaveToEeprom();
  }

  // If the drive does not tell its position window, its largest error is taken instead.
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
  constexpr int commandSave = 2;  // the order that gets the drive ready for a save
  constexpr int savingMs = 1000;
  Log(logFaults, "Saving parms to EEPROM");
  // The mark must not be saved. Otherwise it would come back after the drive has lost its mains, and the
  // drive would count as homed although its position is lost.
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
  // `onChange` is the type of transmission for objects that are sent when they change. An object whose
  // identifier is 0 is off.
  constexpr int onChange = 255, off = 0;
  // A row has the object's kind and number, its identifier without the node's number, and its type of
  // transmission. For what the drive sends, the row also has the least time between two messages (in 0.1 ms),
  // and the longest time without one (0: no limit). For the second object, which has position and speed, the
  // least time is the axis's `encoderRefresh`. The driver does not use the fourth objects.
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
  constexpr int quickStopRamp = 5000;  // rpm per second
  const auto bytes = [](std::int32_t value) { return static_cast<std::uint32_t>(value); };
  const Scaling scaling = GetScaling();
  // Each row has index, sub-index, length and value.
  const ACC_DEV::SdoWrite defaults[] = {
      {0x6085, 0, 4, bytes(ToDrive(quickStopRamp))},
      // Acceleration and deceleration, until the first motion sends its own.
      {0x6083, 0, 4, 1},
      {0x6084, 0, 4, 1},
      // While the motor makes `scaling.revolutions` revolutions, its position changes by `scaling.units`.
      {0x6092, 1, 4, bytes(scaling.units)},
      {0x6092, 2, 4, bytes(scaling.revolutions)},
      // The drive shows a target as reached when the motor has been within `wantedWindow_` units of the
      // target for `windowTime_` ms.
      {0x6067, 0, 4, bytes(wantedWindow_)},
      {0x6068, 0, 2, bytes(windowTime_)},
      {0x3FFF, 1, 4, 1},  // an object of the drive's maker, which the CiA 402 profile does not define
      {0x6007, 0, 2, 3},  // the drive makes a quick stop when it loses its master
      {0x605E, 0, 2, 2},  // the drive makes a quick stop when it has a fault
  };
  device->SendSdoList(defaults);
}
