// An MKT drive: its process data, its settings, and what it reports.

#include "drivers/drives/mkt.h"

#include <algorithm>
#include <bit>
#include <limits>
#include <utility>

#include "drivers/drives/mkt_layout.h"

using namespace cia402;

namespace {

using enum TWFmotion;
using enum ServoDrive::Phase;

/// The states of this drive, with the names that monitors and log show.
constexpr ServoDrive::State states[] = {
    {own, idle, "IDLE"},
    {jog, init, "JOG_INIT"},
    {jog, waitPower, "JOG_WAIT_POWER1"},
    {jog, waitSecondPower, "JOG_WAIT_POWER2"},
    {jog, waitMode, "JOG_WAIT_OPMODE"},
    {jog, waitStart, "JOG_WAIT_EXEC"},
    {jog, run, "JOG_WAIT_RELEASE"},
    {jog, waitEnd, "JOG_WAIT_END"},
    {jog, end, "JOG_END"},
    {jog, haltAck, "JOG_HALT_ACK"},
    {home, init, "HOME_INIT"},
    {home, waitPower, "HOME_WAIT_POWER1"},
    {home, waitSecondPower, "HOME_WAIT_POWER2"},
    {home, waitMode, "HOME_WAIT_OPMODE"},
    {home, waitStart, "HOME_WAIT_EXEC"},
    {home, run, "HOME_WAIT_END"},
    {home, end, "HOME_END"},
    {move, init, "MOVE_INIT"},
    {move, waitMode, "MOVE_WAIT_OPMODE"},
    {move, waitPower, "MOVE_WAIT_POWER1"},
    {move, waitSecondPower, "MOVE_WAIT_POWER2"},
    {move, start, "MOVE_START"},
    {move, waitStart, "MOVE_START_ACK"},
    {move, checkNotTarget, "MOVE_CHECK_NOT_TARGET"},
    {move, run, "MOVE_WAIT"},
    {move, end, "MOVE_END"},
    {move, haltAck, "MOVE_HALT_ACK"},
    {move, quickStopAck, "MOVE_QSTOP_ACK"},
};

/// The objects in which the drive notes the name of its dictionary.
constexpr DeviceObject dictionaryName[] = {
    {0x306E, 0, 2}, {0x306F, 0, 2}, {0x3070, 0, 2}, {0x3071, 0, 2},
    {0x3072, 0, 2}, {0x3073, 0, 2}, {0x3074, 0, 2}, {0x3075, 0, 2},
};

/// The names in the log for the bits of status word and control word. They are the usual names, except for a
/// few bits that an MKT uses otherwise. A bit without a meaning has its number as its name.
constexpr BitNamesByMode bitNames = [] {
  BitNamesByMode names = usualBitNames;
  for (const Mode mode : {modeNone, modePosition, modeVelocity, modeTorque, modeHoming}) {
    BitNames::Word& bits = names[mode].status;
    bits[8] = "8 ";
    bits[9] = "9 ";
    bits[13] = "13 ";
    bits[14] = "14 ";
    bits[15] = "15 ";
  }
  names[modeHoming].status[12] = "STEADY ";
  names[modeNone].control[4] = "BIT4 ";
  names[modeNone].control[5] = "BIT5 ";
  names[modeNone].control[6] = "BIT6 ";
  names[modeNone].control[9] = "BIT9 ";
  names[modePosition].control[9] = "SETPOINT ";
  return names;
}();

/// Tells ServoDrive what is different in an MKT. The places in the process data are those of `mapping` in
/// mkt_start.cpp.
constexpr ServoDrive::Make make = {
    .states = states,
    .received = {.status = {1, ACC_FIELD::Word(2)},
                 .mode = {1, ACC_FIELD::Byte(6)},
                 .statusPosition = {1, ACC_FIELD::Dword(0)},
                 .position = {2, ACC_FIELD::Dword(0)},
                 .velocity = {2, ACC_FIELD::Dword(1)}},
    .sent = {.control = {3, ACC_FIELD::Word(2)},
             .targetPosition = {1, ACC_FIELD::Dword(0)},
             .profileVelocity = {1, ACC_FIELD::Dword(1)},
             .acceleration = {2, ACC_FIELD::Dword(0)},
             .deceleration = {2, ACC_FIELD::Dword(1)},
             .targetVelocity = {3, ACC_FIELD::Dword(0)},
             .mode = mkt::requestedMode},
    .refreshTimer = {0x1801, 5, 2},
    .homePosition = {0x607C, 0, 4},
    .dictionary = {.device = "MKT", .nameObjects = dictionaryName, .nameLength = 15},
    .unitsPerRevolution = 4096,
    .bitNames = bitNames,
    .homingModeLabel = "Home OpMode failed",
    .jogEndText = "Jog Execution done",
};

// The process data as the monitors show them, bit by bit.
// clang-format off
constexpr io::Row ioRows[] = {
    io::Title("Status"),
    io::Received(1),
    io::Signed(32, "Encoder"),
    io::Bit("Ready"), io::Bit("On"), io::Bit("Enable"), io::Bit("Fault"),
    io::Bit("Vset"), io::Bit("QuickStop"), io::Bit("Disabled"), io::Bit("Warning"),
    io::Bit("Halt"), io::Bit("Remote"), io::Bit("Target"), io::Bit("Bit11"),
    io::Bit("Steady"), io::Bit("Error"), io::Bit("End"), io::Bit("Ref.Done"),
    io::Unsigned(8, "OpMode"), io::Skip(8),
    io::Received(2), io::Signed(32, "Encoder"), io::Signed(32, "Actual speed"),
    io::Received(3),
    io::Bit("Neg.Limit"), io::Bit("Pos.Limit"), io::Bit("Home"), io::Skip(29),
    io::Unsigned(16, "Error code"), io::Skip(16),
    io::Title("Parms and cmds"),
    io::Sent(1), io::Signed(32, "Target Pos."), io::Unsigned(32, "Move speed"),
    io::Sent(2), io::Unsigned(32, "Acceleration"), io::Unsigned(32, "Deceleration"),
    io::Sent(3),
    io::Signed(32, "Jog speed"),
    io::Bit("On"), io::Bit("Power"), io::Bit("QuickStop"), io::Bit("Enable"),
    io::Bit("Setpoint"), io::Bit("Imeediate"), io::Bit("Relative pos."), io::Bit("Fault reset"),
    io::Bit("Halt"), io::Bit("SetPoint"), io::Skip(6),
    io::Unsigned(8, "OpMode"), io::Skip(8),
};
// clang-format on

/// Answers with the text of a fault or warning. Returns false when there is none, which is when the code is
/// 0.
bool Tell(TWFanswer& answer, std::int32_t code) {
  answer.Set({TWFdrv_TableText(mkt::Faults(), code)});
  return code != 0;
}

}  // namespace

std::shared_ptr<MKT> MKT::Create(std::string_view name, int id, std::string_view address, std::string_view) {
  return std::make_shared<MKT>(name, id, address);
}

MKT::MKT(std::string_view name, int id, std::string_view address)
    : ServoDrive(name, id, address, ACC_DEV::heartbeat, make) {
  // The drive has three process-data objects in each direction. The first that it sends has the status word.
  // The cycle sees that object's values one after the other, and so also a short change of the status. Of the
  // two others the cycle sees only the newest value.
  for (int i = 0; i < 3; ++i) {
    device->AddRxPDO(&received_[i], /*cobId: the default*/ 0, i == 0 ? 0 : ACC_RXPDO::latestValue);
    device->AddTxPDO(&sent_[i]);
  }
  // The third object that the drive sends begins with the digital inputs. Bits 0 to 2 show the axis's home
  // and limit switches. From bit 16 on come the inputs that are offered here as channels.
  OfferChannels(digitalIn, received_[2], {.count = 16, .bit = 16});
  DescribeIo(ioRows);
  AddSdoTable(mkt::Parameters(), "ccr");  // the extension of the files with dumped objects
  RegisterFaults(mkt::Faults(), 0);       // 0: there are no flags that all faults get
}

bool MKT::SetConfig(std::string_view name, TWFvalues values) {
  static constexpr ConfigKey keys[] = {
      {"PositionWindow",
       [](MKT& self, std::int32_t units, std::int32_t ms) {
         self.wantedWindow_ = units;
         self.windowTime_ = ms;
       }},
      {"SW Inhibit Time", Member<&MKT::statusInhibitTime_>},
      {"CAN Address", Member<&MKT::canAddress_>},
      {"ImmediateSetpoint", Member<&MKT::hasImmediateSetPoints_>},
      {"HomingMethod", Member<&MKT::homingMethod_>},
  };
  const auto result = Configure(keys, name, values);
  return result ? *result : ServoDrive::SetConfig(name, values);
}

bool MKT::GetInfo(std::string_view name, TWFvalues arguments, TWFanswer& answer) {
  static constexpr InfoKey keys[] = {
      {infoErrorMessage, [](MKT& self, TWFanswer& out) { return Tell(out, self.errorCode_); }},
      {infoWarningMessage, [](MKT& self, TWFanswer& out) { return Tell(out, self.warningCode_); }},
  };
  return Answer(keys, name, arguments, answer).value_or(false);
}

bool MKT::ResetFault() {
  axis_.errorWord = 0;
  return ServoDrive::ResetFault();
}

std::int32_t MKT::ToDrive(std::int32_t value) const {
  // `value` is a speed in revolutions per minute (rpm), or a ramp in rpm per second. The drive counts units
  // of the position in place of revolutions, and seconds in place of minutes. The result is right only if
  // "EncoderScaling" names the units of a single revolution, as it does in the machines' configurations.
  constexpr std::int64_t secondsPerMinute = 60, highest = std::numeric_limits<std::int32_t>::max();
  const std::int64_t perSecond = std::int64_t{value} * GetScaling().units / secondsPerMinute;
  return static_cast<std::int32_t>(std::clamp(perSecond, -highest, highest));
}

// The cycle

void MKT::ReadProcessData() {
  // `device` keeps the last emergency message. So a message is answered only when its code is new.
  const ACC_DEV::Emergency emergency = device->emergency.get();
  if (std::exchange(lastEmergency_, emergency.code) != emergency.code) OnEmergency(emergency);
  // OnEmergency may have set `fault` although no new process data have come. So `fault` and `ready` follow
  // the status word in every cycle.
  axis_.fault = Shows(status::fault);
  axis_.ready = Shows(status::voltage) && !Shows(status::fault);
  // Without new process data there is nothing more to read.
  if (device->rxChanged == 0) return;

  // Each number is the bit of one switch in the word of the digital inputs.
  ShowSwitches(Received(mkt::inputs), {.home = 4, .positiveLimit = 2, .negativeLimit = 1});
  axis_.acknowledged = Shows(status::acknowledged);
  axis_.position = Received(make_.received.position);
  axis_.speed = Received(make_.received.velocity);
}

void MKT::OnEmergency(const ACC_DEV::Emergency& emergency) {
  constexpr int genericError = 0x1000;  // the message then has an alarm word, which tells more
  if (emergency.code == 0) {
    // The drive calls its emergency off. But it keeps showing the fault until the fault is reset.
    if (Shows(status::fault)) ResetFault();
    errorCode_ = warningCode_ = 0;
    return;
  }
  // The axis reset stops the motor. The message may come before the status word that shows the fault. So the
  // fault is noted here, and whoever is told of the error already finds it. After this function
  // ReadProcessData takes the fault from the status word again.
  RequestAxisReset(0);
  axis_.fault = 1;
  if (emergency.code != genericError) return ReportFault("Emergency", emergency.code);
  // `data` has five bytes, and the last four hold the alarm word: first its high half and then its low half,
  // each with the low byte first. Each bit is an alarm. Only the lowest one is reported, by its number
  // counted from 1. mkt::Faults has rows for these numbers as well as for the error codes.
  const auto& bytes = emergency.data;
  const auto alarms = static_cast<std::uint32_t>(bytes[2] << 24 | bytes[1] << 16 | bytes[4] << 8 | bytes[3]);
  if (alarms != 0) ReportFault("Fault", std::countr_zero(alarms) + 1);
}

void MKT::ReadFault(const char* label) {
  ReportFault(label, static_cast<std::int32_t>(ReadNumber(object::errorCode).value_or(0)));
}

void MKT::ReportFault(const char* label, std::int32_t code) {
  axis_.errorWord = code;
  Log(logAlways, "%s error 0x%04X!", label, code);
  // ReadFault gives 0 when the drive shows no error code, or has not told it. Then there is no error to
  // raise.
  if (code == 0) return;
  const auto row = std::ranges::find(mkt::Faults(), code, &TWFerrorRow::subCode);
  // The fault `faultSafeTorqueOff` says that the safety inputs have cut the motor's torque. That is only a
  // warning while the control word orders no power for the motor. Only the row of this fault has flags.
  if (row != mkt::Faults().end() && row->flags != 0 && (Control() & control::enableOperation) == 0) {
    warningCode_ = code;
    return;
  }
  errorCode_ = code;
  // A drive that has power, or is to get it, while its safety inputs cut the torque raises an error of its
  // own. The machine answers this error like a halt, and not like a fault of the drive.
  code == mkt::faultSafeTorqueOff ? SetError(errorStoWhilePowered) : SetError(errorDriver, code);
}

void MKT::LogStatus(const BitNames& names) const {
  LogBits(logWords, "STATUS: ", StatusWord(), names.status);
}

void MKT::LogOwnChanges() {
  const std::int32_t mode = Sent(mkt::requestedMode);
  if (std::exchange(loggedMode_, mode) != mode) Log(logRegisters, "REQ_OPMODE: %s", modeNames[mode]);
}
