// A Lexium 32: its process data, its settings, and what it reports.

#include "drivers/drives/lxm32.h"

#include <fmt/format.h>

#include <cstdio>
#include <cstdlib>
#include <limits>
#include <utility>

#include "drivers/drives/lxm32_layout.h"
#include "platform/number.h"
#include "platform/text.h"

using namespace cia402;

namespace {

using enum TWFmotion;
using enum ServoDrive::Phase;

/// The states of this drive, with the names that monitors and log show. In the first row `own` stands for an
/// axis that makes no motion.
constexpr ServoDrive::State states[] = {
    {own, idle, "IDLE"},
    {home, init, "HOME_INIT"},
    {home, waitPower, "HOME_WAIT_POWER"},
    {home, waitMode, "HOME_WAIT_OPMODE"},
    {home, waitStart, "HOME_WAIT_START"},
    {home, run, "HOME_WAIT_END"},
    {home, end, "HOME_END"},
    {jog, init, "JOG_INIT"},
    {jog, waitPower, "JOG_WAIT_POWER"},
    {jog, waitMode, "JOG_WAIT_OPMODE"},
    {jog, waitStart, "JOG_WAIT_START"},
    {jog, run, "JOG_WAIT_RELEASE"},
    {jog, waitEnd, "JOG_WAIT_END"},
    {jog, end, "JOG_END"},
    {jog, haltAck, "JOG_HALT_ACK"},
    {jog, haltWait, "JOG_HALT_WAIT"},
    {move, init, "MOVE_INIT"},
    {move, waitPower, "MOVE_WAIT_POWER"},
    {move, start, "MOVE_START"},
    {move, waitStart, "MOVE_START_ACK"},
    {move, checkNotTarget, "MOVE_CHECK_NOT_TARGET"},
    {move, run, "MOVE_WAIT"},
    {move, end, "MOVE_END"},
    {move, haltAck, "MOVE_HALT_ACK"},
    {move, haltWait, "MOVE_HALT_WAIT"},
    {move, quickStopAck, "MOVE_QUICKSTOP_ACK"},
    {move, quickStopWait, "MOVE_QUICKSTOP_WAIT"},
    {torque, init, "TORQUE_INIT"},
    {torque, waitPower, "TORQUE_WAIT_POWER"},
    {torque, waitMode, "TORQUE_WAIT_OPMODE"},
    {torque, waitStart, "TORQUE_WAIT_START"},
    {torque, run, "TORQUE_WAIT_RELEASE"},
    {torque, waitEnd, "TORQUE_WAIT_END"},
    {torque, end, "TORQUE_END"},
    {torque, haltAck, "TORQUE_HALT_ACK"},
    {torque, haltWait, "TORQUE_HALT_WAIT"},
};

/// The objects of the drive that hold the name of its dictionary.
constexpr DeviceObject dictionaryName[] = {
    {0x3001, 39, 4}, {0x3001, 40, 4}, {0x3001, 41, 4}, {0x3001, 42, 4}};

// The process data as the monitors show them, bit by bit.
// clang-format off
constexpr io::Row motionIo[] = {
    io::Title("Status"),
    io::Received(1),
    io::Bit("Ready"), io::Bit("On"), io::Bit("Enable"), io::Bit("Fault"),
    io::Bit("Vset"), io::Bit("QuickStop"), io::Bit("Disabled"), io::Bit("Warning"),
    io::Bit("Halt"), io::Bit("Remote"), io::Bit("Target"), io::Bit("Bit11"),
    io::Bit("Steady/NewTarget"), io::Bit("Error"), io::Bit("End"), io::Bit("Ref.Done"),
    io::Unsigned(16, "PosReg"), io::Signed(32, "Encoder latch"),
    io::Received(2), io::Unsigned(8, "OpMode"), io::Skip(56),
    io::Received(3), io::Signed(32, "Encoder"), io::Signed(32, "Actual speed"),
    io::Title("Parms and cmds"),
    io::Sent(4),
    io::Bit("On"), io::Bit("Power"), io::Bit("QuickStop"), io::Bit("Enable"),
    io::Bit("New target"), io::Bit("Immediate"), io::Bit("Relative pos."), io::Bit("Fault reset"),
    io::Bit("Halt"), io::Bit("Chg on Setp"), io::Skip(6),
    io::Signed(16, "Torque"), io::Signed(32, "Jog speed"),
    io::Sent(2), io::Signed(32, "Move position"), io::Unsigned(32, "Move speed"),
};
// What the third sent object carries: the ramps, or with the option "EnableAnticipation" two positions that
// the drive watches for.
constexpr io::Row rampIo[] = {io::Sent(3), io::Signed(32, "Acceleration"), io::Signed(32, "Deceleration")};
constexpr io::Row registerIo[] = {io::Sent(3), io::Run(2, io::Signed(32, "PosReg {}"))};
// The inputs and outputs of a drive without the I/O module, and with it.
constexpr io::Row baseIo[] = {
    io::Title("I/O"),
    io::Received(4), io::Run(4, io::Bit("D.IN:{}")),
    io::Sent(1), io::Skip(32), io::Run(2, io::Bit("D.OUT:{}")),
};
constexpr io::Row moduleIo[] = {
    io::Title("I/O"),
    io::Received(4),
    io::Run(5, io::Bit("D.IN:{}")), io::Skip(11),
    io::Bit("D.IN:10"), io::Bit("D.IN:11"), io::Bit("D.IN:12"), io::Bit("D.IN:13"), io::Skip(12),
    io::Signed(16, "A.IN:11"), io::Signed(16, "A.IN:12"),
    io::Sent(1),
    io::Signed(16, "A.OUT:11"), io::Signed(16, "A.OUT:12"),
    io::Run(3, io::Bit("D.OUT:{}")), io::Skip(13),
    io::Bit("D.OUT:10"), io::Bit("D.OUT:11"), io::Skip(14),
};
// clang-format on

[[nodiscard]] bool HasOption(std::string_view options, std::string_view option) {
  return options.find(option) != std::string_view::npos;
}

}  // namespace

constinit const ServoDrive::Make lxm32::make = {
    .states = states,
    .received = {.status = {1, ACC_FIELD::Word(0)},
                 .mode = {2, ACC_FIELD::Byte(0)},
                 .statusPosition = {1, ACC_FIELD::Dword(1)},
                 .position = {3, ACC_FIELD::Dword(0)},
                 .velocity = {3, ACC_FIELD::Dword(1)}},
    .sent = {.control = {4, ACC_FIELD::Word(0)},
             .targetPosition = {2, ACC_FIELD::Dword(0)},
             .profileVelocity = {2, ACC_FIELD::Dword(1)},
             .acceleration = {3, ACC_FIELD::Dword(0)},
             .deceleration = {3, ACC_FIELD::Dword(1)},
             .targetVelocity = {4, ACC_FIELD::Dword(1)},
             .targetTorque = {4, ACC_FIELD::Word(1)}},
    .refreshTimer = {0x1802, 5, 2},
    .homePosition = {0x3028, 11, 4},
    .dictionary = {.device = "LXM32", .nameObjects = dictionaryName, .nameLength = 15},
    .unitsPerRevolution = 131072,
    .bitNames = usualBitNames,
    .homingModeLabel = "Home",
    .jogEndText = "Jog Execution Ended",
    .showsHomingAttained = true,
    .ordersModeByObject = true,
};

std::shared_ptr<LXM32> LXM32::CreateLXM32i(std::string_view name, int id, std::string_view address,
                                           std::string_view options) {
  return std::make_shared<LXM32>(name, id, address, Model::i, options);
}

std::shared_ptr<LXM32> LXM32::CreateLXM32M(std::string_view name, int id, std::string_view address,
                                           std::string_view options) {
  return std::make_shared<LXM32>(name, id, address, Model::m, options);
}

std::shared_ptr<LXM32> LXM32::CreateLXM32A(std::string_view name, int id, std::string_view address,
                                           std::string_view options) {
  return std::make_shared<LXM32>(name, id, address, Model::a, options);
}

LXM32::LXM32(std::string_view name, int id, std::string_view address, Model model, std::string_view options)
    : ServoDrive(name, id, address, ACC_DEV::nodeGuarding, lxm32::make),
      model_(model),
      anticipates_(HasOption(options, "EnableAnticipation")),
      hasAnalogOutputs_(model == Model::m && HasOption(options, "EnableIOManalogOUT")),
      // These two serve the settings "ForwardPositionRegister" and "ReversePositionRegister", which no
      // machine uses at present. The first is for moves forward, and the second for moves in reverse. During
      // such a move the drive would compare its position with two values. Each register has a command that
      // starts the comparison, and an object for each value.
      forwardRegister_{lxm32::forwardCommand, {lxm32::object::forwardValueA}, {lxm32::object::forwardValueB}},
      reverseRegister_{
          lxm32::reverseCommand, {lxm32::object::reverseValueA}, {lxm32::object::reverseValueB}} {
  // The drive sends four objects of process data. The first two bring status and mode, of which no change may
  // be lost. The other two bring position and inputs, of which only the newest value counts.
  for (int i = 0; i < 4; ++i)
    device->AddRxPDO(&received_[i], /*cobId=*/0, i < 2 ? 0 : ACC_RXPDO::latestValue);
  for (ACC_IMAGE& image : sent_) device->AddTxPDO(&image);

  // Channels 1 to 9 are the drive's own. All others are those of the I/O module, which only the model M has.
  OfferChannels(digitalIn, received_[3], {.count = 9});
  OfferChannels(digitalIn, received_[3], {.first = 10, .count = 16, .bit = 16});
  OfferChannels(analogIn, received_[3], {.first = 11, .count = 2, .bit = 32});
  OfferChannels(analogOut, sent_[0], {.first = 11, .count = 2});
  OfferChannels(digitalOut, sent_[0], {.count = 9, .bit = 32});
  OfferChannels(digitalOut, sent_[0], {.first = 10, .count = 16, .bit = 48});

  using Rows = std::span<const io::Row>;
  // These tables describe the process data for the monitors. With the option "EnableAnticipation" the drive
  // reports when a move is nearly at its target. For that it gets two positions to watch for (`registerIo`),
  // in place of the ramps (`rampIo`). `forwardRegister_` and `reverseRegister_` hold other positions.
  DescribeIo(motionIo);
  DescribeIo(anticipates_ ? Rows(registerIo) : Rows(rampIo));
  DescribeIo(model == Model::m ? Rows(moduleIo) : Rows(baseIo));

  // The names of the drive's parameters, for error messages and dumps. Only the model M has the parameters of
  // all tables. The other models have those of the first. "ccr" is the extension of a dump's file.
  const auto tables = lxm32::ParameterTables();
  for (const auto table : model == Model::m ? tables : tables.first(1)) AddSdoTable(table, "ccr");
  RegisterFaults(lxm32::Faults(), errorHexSubCodes);
}

// Settings

bool LXM32::SetConfig(std::string_view name, TWFvalues values) {
  static constexpr ConfigKey keys[] = {
      {"JerkLimitation",
       [](LXM32& self, std::int32_t jerk) {
         self.jerk_ = jerk;
         self.isJerkSet_ = true;
       }},
      {"MotorConfigFile", Member<&LXM32::motorDictionary_>},
      {"IOM Inhibit Time", Member<&LXM32::inputInhibitTime_>},
      {"ForwardPositionRegister",
       [](LXM32& self, bool on, std::int32_t a, std::int32_t b) { self.forwardRegister_.Set(on, a, b); }},
      {"ReversePositionRegister",
       [](LXM32& self, bool on, std::int32_t a, std::int32_t b) { self.reverseRegister_.Set(on, a, b); }},
      {"MoveToLastPositionIfWithinRange", Member<&LXM32::MoveToLastPositionIfWithinRange>},
      {"MoveToLastRequestedPosition", Member<&LXM32::MoveToLastRequestedPosition>},
      // The ticket says which move is meant, because a later move must not be cut short.
      {"CutMoveShort", [](LXM32& self) { self.cutMove_ = self.CurrentRequest(0, TWFmotion::move).ticket; }},
      {"InvalidateLastRequestedPosition", [](LXM32& self) { self.lastRequestedPosition_.set(std::nullopt); }},
      {"AllowAbsolutePositioningWithoutHome", [](LXM32& self) { self.needsReference_ = false; }},
  };
  if (const auto result = Configure(keys, name, values)) return *result;
  // The table lacks the setting "ConfigFile", because the name of a motor may follow, as in
  // "ConfigFile:BMI1002P16A".
  constexpr std::string_view configFile = "ConfigFile";
  if (plat::equal_ignoring_case(name.substr(0, configFile.size()), configFile)) {
    return SetConfigFile(name, values);
  }
  return ServoDrive::SetConfig(name, values);
}

bool LXM32::SetConfigFile(std::string_view key, TWFvalues values) {
  const auto file = values.About(key, logChannel).Text(0);
  if (!file) return false;
  if (const std::size_t colon = key.find(':'); colon != std::string_view::npos) {
    // If a motor is named twice, the first file stays.
    dictionaryOfMotor_.emplace(key.substr(colon + 1), *file);
  } else {
    dictionary_.file = *file;
  }
  return true;
}

void LXM32::PositionRegister::Set(bool enabled, std::int32_t a, std::int32_t b) {
  valueA = a;
  valueB = b;
  isEnabled = enabled;
}

void LXM32::MoveToLastPositionIfWithinRange(std::int32_t range, std::int32_t speed) {
  // `way` is how far the motor has to turn to get back, with a sign for the direction. The position counter
  // runs over at the ends of its range, so two ways lead to the same position. This is the shorter one.
  const std::int64_t way = axis_.Way(livePosition_, endPosition_);
  Log(logAlways, "MoveToLastPositionIfWithinRange=%lld, range=%d", static_cast<long long>(way), range);
  if (std::abs(way) >= range || IsMoving()) return;

  // `moveExtra` is the distance from the target at which a move already lets its callers go. This move has to
  // arrive first, so it is requested with 0. The request stores this 0 in `moveExtra`, so the axis gets its
  // own value back afterwards.
  const std::int32_t anticipation = axis_.moveExtra;
  TWFauto_Move(plat::forever, shared_from_this(), 0, moveRelative, static_cast<std::int32_t>(way), speed,
               keepValue, keepValue, 0);
  axis_.moveExtra = anticipation;
}

void LXM32::MoveToLastRequestedPosition(std::int32_t range, std::int32_t speed) {
  const std::optional<std::int32_t> target = lastRequestedPosition_.get();
  if (!target) return;
  const std::int32_t position = StatusPosition();
  const std::int64_t way = axis_.Way(position, *target);
  if (std::abs(way) >= range) return;
  // The drive's position counter runs over at the end of its range. If the target lies a short way beyond
  // that end, an absolute move would go all the way back. So the drive gets a relative move then.
  const bool isWithinCounter = position + way == *target;
  // The 0 at the end is the distance from the target at which the caller is let go, so the move has to arrive
  // first. This 0 stays in the axis's `moveExtra` until a later move names another distance.
  TWFauto_Move(plat::forever, shared_from_this(), 0, isWithinCounter ? moveAbsolute : moveRelative,
               isWithinCounter ? *target : static_cast<std::int32_t>(way), speed, keepValue, keepValue, 0);
}

// Questions

bool LXM32::GetInfo(std::string_view name, TWFvalues arguments, TWFanswer& answer) {
  static constexpr InfoKey keys[] = {
      {"EncoderResolution",
       [](LXM32& self, TWFanswer& out) {
         const double units = self.EncoderResolution();
         // The first value is a whole number, and the second is exact.
         return out.Set({plat::clamp_to_integer<std::int32_t>(units), units});
       }},
      {"EncoderRange", Member<&LXM32::EncoderRange>},
      {infoErrorMessage, Member<&LXM32::TellError>},
      {infoWarningMessage, Member<&LXM32::TellWarning>},
      {"JerkLimitation", Member<&LXM32::jerk_>},
      {"MotorType", Member<&LXM32::motorType_>},
  };
  return Answer(keys, name, arguments, answer).value_or(false);
}

double LXM32::EncoderResolution() const {
  const Scaling scaling = GetScaling();
  return static_cast<double>(scaling.units) / scaling.revolutions;
}

std::int64_t LXM32::EncoderRange() const {
  // The drive counts in units of its own, with 32 bits. This converts its highest count to the units of the
  // position.
  const Scaling scaling = GetScaling();
  constexpr std::int64_t highestCount = std::numeric_limits<std::int32_t>::max();
  return scaling.units * highestCount / scaling.revolutions / make_.unitsPerRevolution;
}

bool LXM32::TellError(TWFanswer& answer) const {
  const std::int32_t code = faultCode_;
  answer.Set({code != 0 ? fmt::format("E{:04X} {}", code, TWFdrv_TableText(lxm32::Faults(), code)) : ""});
  return code != 0;
}

bool LXM32::TellWarning(TWFanswer& answer) {
  const bool warns = Shows(status::warning);
  const std::int64_t bits = warns ? ReadNumber(lxm32::object::warnings).value_or(0) : 0;
  answer.Set({lxm32::WarningText(static_cast<std::uint32_t>(bits))});
  return warns;
}

bool LXM32::ResetFault() {
  isFaultResetAsked_ = true;
  return ServoDrive::ResetFault();
}

bool LXM32::IsJogging(int axis) const {
  return TWFdrv::IsJogging(axis) || (axis == 0 && CurrentMotion() == TWFmotion::jog);
}

// The cycle

void LXM32::ReadProcessData() {
  // GetInfo tells the text of the last fault. The fault is forgotten when a reset was asked for, and the
  // drive shows that it needs none any more.
  if (isFaultResetAsked_ && !NeedsReset() && isFaultResetAsked_.exchange(false)) faultCode_ = 0;
  // By an emergency message the drive reports a fault of its own. The log then also gets the signals that the
  // drive has noted at the fault, as a number with a bit for each signal. The cycle waits for the drive's
  // answer here, but only once for each message.
  if (device->emergency.with([](ACC_DEV::Emergency& last) { return std::exchange(last.code, 0); }) != 0) {
    const auto signals = static_cast<unsigned>(ReadNumber(lxm32::object::latchedSignals).value_or(0));
    Log(logFaults, "EMCY _SigLatched: %X", signals);
  }
  // Without new process data there is nothing to read.
  if (device->rxChanged == 0) return;

  ShowSwitches(Received(lxm32::inputs), switches_);
  // An axis whose drive only warns does not count as ready either.
  axis_.ready = (StatusWord() & (status::fault | status::warning)) == 0;
  axis_.refDone = Shows(lxm32::statusReferenced);
  axis_.ended = Shows(lxm32::statusEnded);
  axis_.acknowledged = Shows(status::acknowledged);
  const bool hadFault = axis_.fault != 0;
  axis_.fault = Shows(status::fault);
  if (axis_.fault != 0 && !hadFault) {
    // Whoever answers the error may ask how fast the motor was, so the speed is noted before ReadFault raises
    // the error.
    NoteStopSpeed();
    ReadFault("Fault");
  }
  ReadPosition();
}

void LXM32::ReadPosition() {
  const auto hasArrived = [&](Field field) { return (device->rxChanged & 1u << (field.pdo - 1)) != 0; };
  if (hasArrived(make_.received.statusPosition)) {
    axis_.position = livePosition_ = StatusPosition();
    hasPositionFromStatus_ = true;
  } else if (hasArrived(make_.received.position)) {
    livePosition_ = Received(make_.received.position);
    // The drive sends this object only at intervals. So the first one after a status may hold an older
    // position than the status did. The axis does not get this position, because its word `position` could
    // otherwise go back for a moment. `livePosition_` may go back: only the log and the command
    // "MoveToLastPositionIfWithinRange" read it.
    if (!std::exchange(hasPositionFromStatus_, false)) axis_.position = livePosition_.load();
  }
  axis_.speed = Received(make_.received.velocity);
}

void LXM32::ReadFault(const char* label) {
  const auto code = static_cast<std::int32_t>(ReadNumber(object::errorCode).value_or(0));
  axis_.errorWord = code;
  if (code == 0) return;  // the drive tells no error; if it could not be asked, that is a bus error already
  Log(logAlways, "%s error 0x%04X!", label, code);
  faultCode_ = code;
  isFaultResetAsked_ = false;  // a reset that was asked for earlier does not count for this fault
  // The fault of a drive whose torque was cut while it had power becomes an error of its own. On the VXK
  // family an open cover can cause that, so this error does not count as a fault of the drive there.
  SetError(code == lxm32::faultSafeTorqueOff ? errorStoWhilePowered : errorDriver, code);
}

void LXM32::LogStatus(const BitNames& names) const {
  // The array has room for the longest text.
  char position[sizeof "ENC:-2147483648"];
  std::snprintf(position, sizeof position, "ENC:%d", StatusPosition());
  LogBits(logWords, "STATUS: ", StatusWord(), names.status, position);
}

void LXM32::LogOwnChanges() {
  const std::int32_t registers = Received(lxm32::registerStatus);
  if (!anticipates_ || std::exchange(loggedRegisters_, registers) == registers) return;
  Log(logRegisters, "POSREG: %d < %d < %d - Status %d", Sent(lxm32::register1), livePosition_.load(),
      Sent(lxm32::register2), registers);
}
