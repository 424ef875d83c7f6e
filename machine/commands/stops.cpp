#include "machine/commands/stops.h"

#include <algorithm>
#include <atomic>
#include <thread>

#include "frameworklib/core/mandate.h"
#include "machine/commands/actions/actions.h"
#include "machine/commands/events.h"
#include "machine/commands/status.h"
#include "machine/plotter.h"
#include "model/machine_model.h"
#include "model/words/machine_state.h"
#include "model/words/plotter_words.h"
#include "platform/clock.h"

namespace {

plat::Shared<std::uint32_t> emergencies, carriageHalts;
plat::Shared<std::uint32_t> homedAfter;   ///< how many emergencies there had been before the last homing
plat::Shared<std::uint32_t> homingAfter;  ///< the same for the homing that is under way
std::atomic<std::thread::id> homingThread;
plat::Shared<bool> isHaltedForGood;

void Halt(std::initializer_list<const DriverSlot*> slots) {
  for (const DriverSlot* const slot : slots) {
    const MachineAxis axis = slot->Axis();
    if (!axis) continue;
    if (axis.IsJogging()) axis.Jog(false);
    axis.driver->Abandon(axis.index);
  }
}

/// Halts the axes that may hang on boards. A board stops only when its power is cut, and would let the axis
/// go on after an emergency that was too short for that.
void HaltBoards() {
  Halt({&ThePlotter->ZAxis, &ThePlotter->WiperDrv, &ThePlotter->WasherDrv});
}

/// Heads on their way up are not halted, as they may be leaving the wiper.
void HaltByKey() {
  Halt({&ThePlotter->XAxis, &ThePlotter->YAxis, &ThePlotter->WiperDrv});
  const MachineAxis z = ThePlotter->ZAxis.Axis();
  const TWFrequest move = z ? z.driver->CurrentRequest(z.index, TWFmotion::move) : TWFrequest();
  const bool isLifting = move.ticket != 0 && move.target > Plotter.ZEncoderPosition;
  if (!isLifting || !CTRL_MayLiftHeads()) Halt({&ThePlotter->ZAxis});
}

/// False when the cycle has failed, or waits for a thread that has.
[[nodiscard]] bool CycleGoesOn() {
  constexpr int stepMs = 5, longestMs = 200;
  constexpr std::uint32_t enough = 2;
  const std::uint32_t before = ThePlotter->statistics.cycles;
  for (int ms = 0; ms < longestMs; ms += stepMs) {
    if (ThePlotter->statistics.cycles - before >= enough) return true;
    plat::sleep_ms(stepMs);
  }
  return false;
}

/// In place of a cycle that stands still.
void SwitchOutputsOff() {
  for (const ACC_DEVptr& device : TheBus.Devices()) {
    for (ACC_TXPDO& pdo : device->txPdos) pdo.mask = pdo.set = 0;
  }
  TheBus.TransmitPDOs();
}

/// A legacy unit knows no way to break off a move that it has begun, but it stops without a master.
void LeaveLegacyUnits(std::initializer_list<const DriverSlot*> slots) {
  for (const DriverSlot* const slot : slots) {
    if (const TWFdrvPtr unit = slot->Get()) unit->device->EnterPreOperational();
  }
}

/// True while the unit moves something, even if that was given up, or has only been told to.
[[nodiscard]] bool Moves(TWFdrv& legacyUnit) {
  TWFanswer answer;
  const bool movesWiper = Plotter.wiper.moveRequest != 0 || Plotter.motionUnit.wiperCycleRequest != 0;
  const auto isAsked = [](const DriverSlot* slot) { return actions::NewestRequest(slot->Axis()) != 0; };
  const std::initializer_list slots = {&ThePlotter->XAxis, &ThePlotter->YAxis, &ThePlotter->ZAxis};
  return movesWiper || std::ranges::any_of(slots, isAsked) ||
         (legacyUnit.GetInfo("Moves", {}, answer) && answer.Integer(0).value_or(0) != 0);
}

}  // namespace

void STOP_WatchTask::Run() {
  const bool isEmergency = emergency_.Rises(Plotter.emergencyHalt != 0 || isHaltedForGood);
  const bool opensCarriage = carriageCover_.Rises(Plotter.carriageHalt != 0);
  const bool opensMedia = mediaCover_.Rises(Plotter.media.halt != 0);
  const bool isHaltedByKey = haltKey_.Rises(MachineState == MachineStateCode::halt);
  if (isEmergency) {
    // ErrorEvent first: else a homing from before the emergency could pass for the one that answers it.
    ErrorEvent().set();
    emergencies.fetch_add(1);
  }
  if (opensCarriage || isHaltedByKey) carriageHalts.fetch_add(1);
  // Last, so that whoever gets a new mandate sees all of the above. The VX3 has one cover for all.
  const bool concernsAll = isEmergency || isHaltedByKey || (opensCarriage && ModelIs(models::vx3Family));
  if (opensCarriage || concernsAll) TWFmandate::End(TWFarea::carriage);
  if (opensMedia || concernsAll) TWFmandate::End(TWFarea::media);
  if (isHaltedByKey) HaltByKey();
  if (isEmergency) {
    HaltBoards();
    actions::TurnBackRisingCapping();
    // An external roll would go on with the job's last feed when the button is released.
    ThePlotter->extUnwinderManager.speed = 0;
    ThePlotter->extWinderManager.speed = 0;
  }
  // The event tells that somebody still has to answer the emergency.
  if (CTRL_NeedsHoming() && MachineState == MachineStateCode::maintenance && Plotter.emergencyHalt == 0 &&
      !ErrorEvent().is_set()) {
    homedAfter = emergencies.load();
  }
}

void CTRL_HaltForGood() {
  isHaltedForGood = true;
  TWFmandate::EndAll();
  CTRL_SetOutput(OutputCode::xPower, 0);
  CTRL_SetOutput(OutputCode::yPower, 0);
  for (const TWFdrvPtr& driver : ThePlotter->Drivers()) {
    for (int axis = 0; axis < TWFdrv::maxAxes; ++axis) {
      if (driver->DoneEvent(axis) == nullptr) continue;  // it has no such axis
      driver->Jog(axis, false, keepValue, keepValue, keepValue, keepValue);
      driver->Abandon(axis);
    }
  }
  if (ThePlotter->IsRunning() && !CycleGoesOn()) SwitchOutputsOff();
  LeaveLegacyUnits({&ThePlotter->MotionDrv, &ThePlotter->InkSupplyDrv});
}

bool CTRL_HaltLegacyUnit() {
  const TWFdrvPtr unit = ThePlotter->MotionDrv.Get();
  if (!unit) return false;
  Halt({&ThePlotter->XAxis, &ThePlotter->YAxis, &ThePlotter->ZAxis});
  Plotter.wiper.jog = 0;
  (void)CycleGoesOn();  // the unit gets that, and has nothing left to follow when it has a master again
  if (!Moves(*unit)) return false;
  LeaveLegacyUnits({&ThePlotter->MotionDrv});
  return true;
}

std::uint32_t CTRL_EmergencyCount() {
  return emergencies;
}

std::uint32_t CTRL_CarriageHaltCount() {
  return carriageHalts;
}

bool CTRL_NeedsHoming() {
  return homedAfter != emergencies;
}

bool CTRL_MayLiftHeads() {
  const bool isBeingHomed = homingThread.load() != std::thread::id() && homingAfter == emergencies;
  return !CTRL_NeedsHoming() || isBeingHomed;
}

HomingPermit::HomingPermit() : emergencies_(emergencies) {
  homingAfter = emergencies_;
  homingThread = std::this_thread::get_id();
}

HomingPermit::~HomingPermit() {
  homingThread = std::thread::id();
}

bool HomingPermit::IsGiven() {
  return TWFmandate::Current().Holds() && !(CTRL_NeedsHoming() && ErrorEvent().is_set());
}

bool HomingPermit::Complete() const {
  homedAfter = emergencies_;
  return !CTRL_NeedsHoming();
}

bool HomingPermit::IsHeldByThisThread() {
  return homingThread.load() == std::this_thread::get_id();
}
