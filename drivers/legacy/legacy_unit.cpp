#include "drivers/legacy/legacy_unit.h"

#include <fmt/format.h>

#include "drivers/legacy/firmware_update.h"
#include "frameworklib/automation/automation.h"
#include "platform/clock.h"

namespace {

constexpr int statusIndex = 0x2510;  ///< the object that tells the unit's status
constexpr int objectsEachWay = 4;    ///< process-data objects that are sent, and that are received
/// An option that only marks the nodes of the legacy units. No bus reads this mark, so it changes nothing.
constexpr std::uint8_t legacyNodeOption = 0x08;

/// Sets the cycle and the CANopen interface as the legacy units need them.
void SetLegacyPace() {
  constexpr int cycleOf5Ms = 1, bitrateOf125k = 1;
  // The cycle waits for each object that it transfers to or from a unit, which may take far longer than its
  // period of 5 ms. So only a cycle of more than 100 ms counts as too long.
  TheAutomation->overrunThreshold = 100;  // ms
  TheAutomation->cyclePeriod = cycleOf5Ms;
  TheBus.ixxatBitrateCode = bitrateOf125k;
  // The program asks each unit every second whether the unit lives. Four such questions in a row may stay
  // unanswered before the unit counts as lost.
  TheBus.guardTime = 1000;  // ms
  TheBus.lifeTimeFactor = 4;
  // When the program disconnects, the units are left running with their outputs. Otherwise they would be
  // started anew, and the heads, for example, would lose their power.
  TheBus.keepNodes = true;
}

}  // namespace

LegacyUnit::LegacyUnit(const Model& model, std::string_view package, std::string_view name, int id,
                       std::string_view address)
    // With `nodeGuarding` the bus watches the unit by regular questions. `legacyNodeOption` only marks the
    // node as that of a legacy unit.
    : FieldDriver(name, id, address, ACC_DEV::nodeGuarding | legacyNodeOption),
      model_(model),
      status_(ACC_DEV_SDO::CreateRead(device, statusIndex, 0, sizeof(UnitStatus::bytes))) {
  SetLegacyPace();
  // The unit sends the highest byte of each number first. With the pattern, which tells the lengths of the
  // numbers, each reading puts the lowest byte first.
  status_.SetPattern(model.statusPattern);
  device->firmwareName = package;
  for (int i = 0; i < objectsEachWay; ++i) {
    device->AddRxPDO();  // a process-data object that the unit sends
    device->AddTxPDO();  // a process-data object that the unit gets
  }
  // The timers outlive the driver, so some may still run from before the machine's last stop.
  for (int slot = 0; slot < legacySlotCount; ++slot) LEGACY_TimerReset(slot);
}

int LegacyUnit::InitDevice() {
  const auto status = ReadUnitStatus();
  if (!status) return initFailed;

  const int installed = status->Get(model_.version);
  // UpgradeFirmware calls `install` if there is a package with another version than the installed one.
  const auto install = [this](const std::string& path) {
    return LEGACY_UpdateUnit(*this, model_.updateText, device->node, path);
  };
  const int result = device->UpgradeFirmware(installed, ACC_DEV::Packages::different, install);
  // Any other result means that an installation was tried, for which the buses were disconnected.
  if (result != initReady) return result;

  // As with other devices, the text begins with the device's type. Both units have the same type.
  version.set(fmt::format("IOB801 V{}.{:02}", installed / 100, installed % 100));
  return SetUp(*status) ? initReady : initFailed;
}

int LegacyUnit::UnitStatus::Get(BlockField field) const {
  std::uint32_t value = 0;
  // The lowest byte comes first, so the loop begins with the last one.
  for (int i = field.bytes; i-- > 0;) value = value << 8 | bytes[field.offset + i];
  return static_cast<int>(value);
}

std::optional<LegacyUnit::UnitStatus> LegacyUnit::ReadUnitStatus() const {
  UnitStatus status;
  if (!status_.Read(status.bytes)) return std::nullopt;
  return status;
}

bool LegacyUnit::Await(const Errand& errand, Errand::Ticket ticket, int pollMs, int polls) const {
  for (; !errand.Result(ticket) && IsInCycle() && polls > 0; --polls) plat::sleep_ms(pollMs);
  return errand.Result(ticket).value_or(false);
}

bool LegacyUnit::AwaitBlock(const ParameterBlock& block, Errand::Ticket ticket) const {
  constexpr int pollMs = 10, polls = 100;
  return Await(block.Transfers(), ticket, pollMs, polls);
}

void LegacyUnit::ReadWires(std::span<const Wire> wires) const {
  for (const auto& [bit, word] : wires) word = In(bit);
}

void LegacyUnit::WriteWires(std::span<const Wire> wires) {
  for (const auto& [bit, word] : wires) Out(bit, word != 0);
}

LegacyUnit::Reset LegacyUnit::RunErrorReset(TWFflag& request) {
  // How long the unit's error stands before the unit is told to reset it, and how long the unit may take for
  // that. LEGACY_TimerElapsed also starts the timers for these times, unless they already run.
  constexpr int delayMs = 1600, answerMs = 1000;
  if (reset_ == Reset::idle && request != 0) reset_ = Reset::waitToSet;

  if (reset_ == Reset::waitToSet && LEGACY_TimerElapsed(delayMs, model_.resetDelay)) {
    Out(resetError, true);
    // The timer for the answer may still run from an earlier reset that the unit has answered in time.
    LEGACY_TimerReset(model_.resetAnswer);
    reset_ = Reset::waitForAnswer;
  } else if (reset_ == Reset::waitForAnswer &&
             (!HasErrorFlag() || LEGACY_TimerElapsed(answerMs, model_.resetAnswer))) {
    Out(resetError, false);
    if (HasErrorFlag()) SetError(errorDriver, legacyHandshakeError, handshakeResetError);
    request = 0;
    reset_ = Reset::idle;
  }
  return reset_;
}
