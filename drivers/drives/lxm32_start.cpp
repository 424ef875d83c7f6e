// The start of a Lexium 32: its process data, its dictionaries, and what the driver has to know of it.

#include <fmt/format.h>

#include <algorithm>
#include <bit>

#include "drivers/drives/lxm32.h"
#include "drivers/drives/lxm32_layout.h"
#include "frameworklib/automation/automation.h"
#include "platform/clock.h"
#include "platform/settings.h"

using cia402::Mapped;
using namespace lxm32;

namespace {

using enum ACC_DEV::PdoCommunication::Kind;

/// What the drive sends and receives in each process-data object. The driver finds the values at the places
/// that `lxm32::make` and lxm32_layout.h name.
constexpr ACC_DEV::PdoMapping baseMapping[] = {
    // Status word, status of the position registers 1 and 2, position.
    {nodeTransmits, 1, {Mapped(0x6041, 0, 16), Mapped(0x300B, 1, 16), Mapped(0x6064, 0, 32)}},
    // Operating mode.
    {nodeTransmits, 2, {Mapped(0x6061, 0, 8)}},
    // Position, speed.
    {nodeTransmits, 3, {Mapped(0x6064, 0, 32), Mapped(0x606C, 0, 32)}},
    // Digital inputs.
    {nodeTransmits, 4, {Mapped(0x3008, 15, 16)}},
    // The commands that start and stop position registers, digital outputs.
    {nodeReceives, 1, {Mapped(0x300B, 12, 16), Mapped(0x300B, 13, 16), Mapped(0x3008, 17, 16)}},
    // Target and speed of a move.
    {nodeReceives, 2, {Mapped(0x607A, 0, 32), Mapped(0x6081, 0, 32)}},
    // Acceleration, deceleration.
    {nodeReceives, 3, {Mapped(0x6083, 0, 32), Mapped(0x6084, 0, 32)}},
    // Control word, torque, speed of a jog.
    {nodeReceives, 4, {Mapped(0x6040, 0, 16), Mapped(0x6071, 0, 16), Mapped(0x60FF, 0, 32)}},
};
/// With the option "EnableAnticipation" the third received object has the position registers 1 and 2 in place
/// of the ramps. By these registers the drive tells when a move is nearly at its target.
constexpr ACC_DEV::PdoMapping anticipationMapping[] = {
    {nodeReceives, 3, {Mapped(0x300B, 8, 32), Mapped(0x300B, 10, 32)}},
};

/// Returns the objects that are different in the model M, because they also carry the values of its I/O
/// module.
[[nodiscard]] constexpr std::array<ACC_DEV::PdoMapping, 2> ModuleMapping(bool hasAnalogOutputs) {
  // The analog outputs take the places of the commands that start and stop position registers. The driver
  // does not start these registers then.
  const std::uint32_t first = hasAnalogOutputs ? Mapped(0x304F, 36, 16) : Mapped(0x300B, 12, 16);
  const std::uint32_t second = hasAnalogOutputs ? Mapped(0x304F, 46, 16) : Mapped(0x300B, 13, 16);
  return {{
      // After these two words: the digital outputs of the drive, and those of the module.
      {nodeReceives, 1, {first, second, Mapped(0x3008, 17, 16), Mapped(0x304F, 55, 16)}},
      // The digital inputs of the drive, those of the module, and the module's two analog inputs.
      {nodeTransmits,
       4,
       {Mapped(0x3008, 15, 16), Mapped(0x304F, 53, 16), Mapped(0x304F, 1, 16), Mapped(0x304F, 5, 16)}},
  }};
}

/// Objects that each start writes into the drive: index, sub-index, length and value. They are the same for
/// every drive. Those of 0x300B set up the position registers; the drive's manual explains the others.
constexpr ACC_DEV::SdoWrite defaultObjects[] = {
    {0x3006, 61, 2, 1}, {0x3006, 3, 2, 0},  {0x3041, 11, 2, 3}, {0x3041, 12, 2, 1}, {0x3041, 13, 2, 1},
    {0x3041, 14, 2, 7}, {0x300B, 2, 2, 1},  {0x300B, 3, 2, 1},  {0x300B, 12, 2, 2}, {0x300B, 13, 2, 2},
    {0x300B, 4, 2, 0},  {0x300B, 5, 2, 1},  {0x300B, 14, 2, 2}, {0x300B, 15, 2, 2}, {0x300B, 18, 4, 0},
    {0x300B, 19, 4, 0}, {0x300B, 20, 4, 0}, {0x300B, 21, 4, 0},
};

/// A type of motor with the number by which the drive calls it.
struct Motor {
  std::int64_t number;
  const char* name;
};
constexpr Motor motors[] = {
    {15723101, "BMI0703P16A"},
    {15732101, "BMI1002P16A"},
    {15632101, "BMI1002P32A"},
};

}  // namespace

int LXM32::InitDevice() {
  ReadVersion();
  if (!MapProcessData()) return initFailed;
  device->SendSdoList(defaultObjects);
  // The fault is reset when the control word's bit for that goes on, so the bit has to be off before.
  Write(cia402::object::controlWord, cia402::control::off);
  ResetFaultAtStart();
  faultCode_ = 0;
  if (anticipates_) {
    // The drive reports when the motor passes the position in one of these two registers. A move that has to
    // tell when the motor is nearly at its target puts a position there. Both registers are always part of
    // the process data, so they get some first values here. Nothing depends on these, because the driver
    // heeds a register only during a move that has set it.
    constexpr int farAway = 1'000'000;
    Send(register1, -farAway);
    Send(register2, farAway);
  }
  IdentifyMotor();
  if (const int result = UpdateDictionaries(); result != initReady) return result;
  SetScaling();
  SetMotorLimits();
  FindSwitches();
  return initReady;
}

void LXM32::ReadVersion() {
  constexpr const char* modelNames[] = {"Undefined", "LXM32i", "LXM32M", "LXM32A"};
  const std::int64_t program = ReadNumber(object::program).value_or(0);
  const std::int64_t release = ReadNumber(object::version).value_or(0);
  const std::int64_t revision = ReadNumber(object::revision).value_or(0);
  version.set(fmt::format("{} PR{}.{:02} V{:02}.{:02}.{:02}", modelNames[static_cast<int>(model_)],
                          program / 100, program % 100, release / 100, release % 100, revision));
}

bool LXM32::MapProcessData() {
  constexpr int onChange = 255;  // the type of transmission for objects that are sent when they change
  // A row has the object's kind and number, its identifier without the node's number, and its type of
  // transmission. For what the drive sends, the row also has the shortest time between two messages, in units
  // of 0.1 ms, and the time after which the drive sends the object in any case (0: never). TakeEncoderRefresh
  // returns the shortest time that the axis's `encoderRefresh` sets for position and speed.
  const ACC_DEV::PdoCommunication communication[] = {
      {nodeTransmits, 1, 0x180, onChange, 0, 0},
      {nodeTransmits, 2, 0x280, onChange, 0, 0},
      {nodeTransmits, 3, 0x380, onChange, TakeEncoderRefresh(), 0},
      {nodeTransmits, 4, 0x480, onChange, inputInhibitTime_ * timerUnitsPerMs, 0},
      {nodeReceives, 1, 0x200, onChange},
      {nodeReceives, 2, 0x300, onChange},
      {nodeReceives, 3, 0x400, onChange},
      {nodeReceives, 4, 0x500, onChange},
  };
  // The base mapping fits all models. With the option "EnableAnticipation" and in the model M, single objects
  // then get other values to carry. The drive already has `communication` by then, so it makes no difference
  // that one of these calls passes it once more and the other does not.
  return device->ConfigurePDOs(communication, baseMapping) &&
         (!anticipates_ || device->ConfigurePDOs(communication, anticipationMapping)) &&
         (model_ != Model::m || device->ConfigurePDOs({}, ModuleMapping(hasAnalogOutputs_)));
}

void LXM32::IdentifyMotor() {
  const auto motor = std::ranges::find(motors, ReadNumber(object::motorType).value_or(0), &Motor::number);
  motorType_ = motor != std::end(motors) ? motor->name : "";
  const auto own = dictionaryOfMotor_.find(motorType_.load());
  if (own != dictionaryOfMotor_.end()) dictionary_.file = own->second;
}

// Dictionaries

int LXM32::UpdateDictionaries() {
  constexpr int restartRequired = 0x110E;  // the drive's warning that it needs a restart
  if (!dictionary_.IsOutdated()) return initReady;
  // After a restart for a new dictionary the drive should hold the dictionary's name. If it still holds
  // another name, it does not keep what is written. It would then be restarted for ever, so the start fails.
  if (wasWarmStarted_) return initConfigurationDataInvalid;

  const bool hasMotorDictionary = !motorDictionary_.empty();
  if (hasMotorDictionary) {
    if (const int result = DownloadMotorDictionary(); result != initReady) return result;
  }
  if (const int result = dictionary_.Download(); result != initReady) return result;
  Log(logFaults, "Saving parms to EEPROM");
  if (!CarryOut(object::save, 1)) return initConfigurationDataInvalid;
  // After a new dictionary for the motor the drive is always restarted. Otherwise it is restarted only when
  // it warns that it needs that.
  const bool needsRestart = ReadNumber(object::lastWarning) == restartRequired || hasMotorDictionary;
  return needsRestart ? WarmStart() : initReady;
}

int LXM32::DownloadMotorDictionary() {
  constexpr int begin = 4, end = 3;  // for the order `motorTransfer`
  constexpr int commit = 64;         // for the order `motorCommit`
  // If the access code is not sent, a drive that needs it refuses the next order. So the result need not be
  // looked at here.
  SendAccessCode();
  if (!CarryOut(object::motorTransfer, begin)) return initConfigurationDataInvalid;
  Log(logAlways, "LXM32 send motor dict (%s)", motorDictionary_.c_str());
  if (const int result = DownloadDictionary(motorDictionary_); result != initReady) return result;
  const bool isTaken = CarryOut(object::motorTransfer, end) && CarryOut(object::motorCommit, commit);
  return isTaken ? initReady : initConfigurationDataInvalid;
}

int LXM32::WarmStart() {
  constexpr int restartKey = 0xA55A;  // the drive restarts when this number is written
  TWFauto_SetProgressText(Name() + " dictionary updated. Restarting...");
  Log(logFaults, "Restart required");
  Log(logFaults, "Set access level");
  const bool hasAccess = SendAccessCode();
  Log(logFaults, "Execute warmstart");
  // With the access code a failed write is no problem: the drive obeys, and may restart before it answers.
  // Without the access code a failed write means that the drive has refused.
  const bool isRefused = !Write(object::warmStart, restartKey) && !hasAccess;
  if (isRefused) return initConfigurationDataInvalid;
  wasWarmStarted_ = true;
  TheBus.Disconnect();
  return initRestartBus;
}

bool LXM32::SendAccessCode() {
  constexpr const char* setting = "servo_access_code";
  const std::string letters = plat::setting(setting);
  if (std::ssize(letters) != object::accessCode.length) {
    Log(logAlways, "No access code is sent: the host setting %s %s", setting,
        letters.empty() ? "is not set" : "must have four letters");
    return false;
  }
  const std::span bytes(reinterpret_cast<const std::uint8_t*>(letters.data()), letters.size());
  return device->WriteSdo(object::accessCode.index, object::accessCode.subIndex, bytes);
}

bool LXM32::CarryOut(DeviceObject order, int value) {
  constexpr int pollMs = 100, longestMs = 30'000;
  if (!Write(order, value)) return false;
  for (const std::int64_t end = plat::ticks_ms() + longestMs; plat::ticks_ms() < end;) {
    plat::sleep_ms(pollMs);
    // The drive may be too busy to answer. So a read that fails is no error, and is repeated.
    std::array<std::uint8_t, sizeof(std::uint32_t)> state{};
    const int length = device->ReadSDO(order.index, order.subIndex, std::span(state).first(order.length),
                                       ACC_DEV::Failure::unreported);
    // An order that has been carried out reads as 0.
    if (length > 0 && std::bit_cast<std::uint32_t>(state) == 0) return true;
  }
  return false;
}

// Parameters

void LXM32::SetScaling() {
  if (scalingUnits_ != 0 && scalingRevolutions_ != 0) {
    Write(object::scalingUnits, scalingUnits_);
    Write(object::scalingRevolutions, scalingRevolutions_);
  } else {
    scalingUnits_ = static_cast<std::int32_t>(ReadNumber(object::scalingUnits).value_or(0));
    scalingRevolutions_ = static_cast<std::int32_t>(ReadNumber(object::scalingRevolutions).value_or(0));
  }
  // The drive uses a new scaling only after this order. A scaling that was only read may be new as well,
  // because a dictionary can have set it just before.
  Write(object::applyScaling, 1);
  // The position counter runs from -(EncoderRange() + 1) to EncoderRange().
  axis_.positionRange = 2 * (EncoderRange() + 1);
}

void LXM32::SetMotorLimits() {
  standstillWindow_ = ReadNumber(object::standstillWindow).value_or(standstillWindow_);
  Log(logSteps, "MON_p_win_usr=%d (standstill window)", static_cast<int>(standstillWindow_));
  highestCurrent_ = ReadNumber(object::highestCurrent).value_or(highestCurrent_);
  // The limit is written at each start, even if the axis's `currentLimit` has not changed, because the drive
  // may hold another one. If the axis has no limit, `highestCurrent_` is written.
  currentLimit_ = static_cast<std::uint16_t>(axis_.currentLimit);
  WriteCurrentLimit();
  if (isJerkSet_) {
    Write(object::jerk, jerk_);
  } else {
    jerk_ = static_cast<std::int32_t>(ReadNumber(object::jerk).value_or(jerk_));
  }
  Log(logSteps, "M_I_max=%d, CTRL_I_max=%d", static_cast<int>(highestCurrent_),
      currentLimit_ / limitUnitsPerCurrentUnit);
}

void LXM32::FindSwitches() {
  // The drive's numbers for functions of a digital input. The dictionary sets which function each input has.
  constexpr int inputCount = 4, homeSwitch = 21, positiveLimit = 22, negativeLimit = 23;
  for (int input = 0; input < inputCount; ++input) {
    const auto function = ReadNumber(object::firstInputFunction.Next(input));
    if (function == homeSwitch) switches_.home = 1u << input;
    if (function == positiveLimit) switches_.positiveLimit = 1u << input;
    if (function == negativeLimit) switches_.negativeLimit = 1u << input;
  }
}
