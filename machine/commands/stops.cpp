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

/// How many emergencies there have been, and how often a cover or the halt key has halted the carriage.
plat::Shared<std::uint32_t> emergencies, carriageHalts;
plat::Shared<std::uint32_t> homedAfter;  ///< how many emergencies there had been before the last homing
/// How many emergencies there had been before the homing that is under way.
plat::Shared<std::uint32_t> homingAfter;
std::atomic<std::thread::id> homingThread;  ///< the thread that has the HomingPermit, if any has
plat::Shared<bool> isHaltedForGood;         ///< CTRL_HaltForGood has stopped the machine

/// Ends whatever these axes do or were asked for. Skips axes that the machine does not have.
void Halt(std::initializer_list<const DriverSlot*> slots) {
  for (const DriverSlot* const slot : slots) {
    const MachineAxis axis = slot->Axis();
    if (!axis) continue;
    // Abandon alone could let a jog go on that has already begun.
    if (axis.IsJogging()) axis.Jog(false);
    axis.driver->Abandon(axis.index);
  }
}

/// Halts the axes that can be moved by a board instead of a drive. An emergency stops a board only by cutting
/// its power. After an emergency that was too short for that, the board would let the axis go on.
void HaltBoards() {
  Halt({&ThePlotter->ZAxis, &ThePlotter->WiperDrv, &ThePlotter->WasherDrv});
}

/// Halts the axes after a halt by key. Heads on their way up go on if CTRL_MayLiftHeads allows that, because
/// they may be leaving the wiper. The carriage cannot move while the heads are on the wiper.
void HaltByKey() {
  Halt({&ThePlotter->XAxis, &ThePlotter->YAxis, &ThePlotter->WiperDrv});
  const MachineAxis z = ThePlotter->ZAxis.Axis();
  const TWFrequest move = z ? z.driver->CurrentRequest(z.index, TWFmotion::move) : TWFrequest();
  const bool isLifting = move.ticket != 0 && actions::IsLiftTo(move.target);
  if (!isLifting || !CTRL_MayLiftHeads()) Halt({&ThePlotter->ZAxis});
}

/// Waits until the next two cycles have begun. The first of them is then over, so the drivers have seen what
/// was asked for before this call, and their outputs are sent. Returns false when the two cycles don't come
/// within 200 ms. The cycle has then ended or hangs, for example because it waits for a thread that has
/// failed.
[[nodiscard]] bool AwaitTwoCycles() {
  constexpr int stepMs = 5, longestMs = 200;
  constexpr std::uint32_t enough = 2;
  const std::uint32_t before = ThePlotter->statistics.cycles;
  for (int ms = 0; ms < longestMs; ms += stepMs) {
    if (ThePlotter->statistics.cycles - before >= enough) return true;
    plat::sleep_ms(stepMs);
  }
  return false;
}

/// Switches off the outputs of all devices, in place of a cycle that stands still. A device gets (data &
/// mask) | set, so it gets only zeros once `mask` and `set` are 0.
void SwitchOutputsOff() {
  for (const ACC_DEVptr& device : TheBus.Devices()) {
    for (ACC_TXPDO& pdo : device->txPdos) pdo.mask = pdo.set = 0;
  }
  TheBus.TransmitPDOs();
}

/// Takes the master away from legacy units, by ending the exchange of process data with them. They stop then,
/// and know no other way to break off a move that they have begun.
void LeaveLegacyUnits(std::initializer_list<const DriverSlot*> slots) {
  for (const DriverSlot* const slot : slots) {
    if (const TWFdrvPtr unit = slot->Get()) unit->device->EnterPreOperational();
  }
}

/// Returns true while the legacy motion unit moves something, or has a request for a motion that it has not
/// begun yet. Also returns true for a motion whose request was given up, because the unit completes it.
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
    // No homing may begin before somebody has answered the emergency. HomingPermit::IsGiven takes the
    // emergency for answered when ErrorEvent is not set. So the event is set before the emergency is counted.
    ErrorEvent().set();
    emergencies.fetch_add(1);
  }
  if (opensCarriage || isHaltedByKey) carriageHalts.fetch_add(1);
  // The mandates end only after the stop has been counted, so that whoever takes a new mandate sees the stop.
  // On the VX3 family the carriage's cover stops the media as well.
  const bool concernsAll = isEmergency || isHaltedByKey || (opensCarriage && ModelIs(models::vx3Family));
  if (opensCarriage || concernsAll) TWFmandate::End(TWFarea::carriage);
  if (opensMedia || concernsAll) TWFmandate::End(TWFarea::media);
  if (isHaltedByKey) HaltByKey();
  if (isEmergency) {
    HaltBoards();
    // On the oldest machines the capping rises to the heads. If it is rising now, it goes down again.
    actions::TurnBackRisingCapping();
    // Otherwise an external roll would go on with the speed of the job's last feed once the emergency
    // is over.
    ThePlotter->extUnwinderManager.speed = 0;
    ThePlotter->extWinderManager.speed = 0;
  }
  // In maintenance nobody can home the machine. So the machine counts as homed there once the emergency is
  // over and answered. Otherwise carriage, heads and wiper could not be moved any more. ErrorEvent stays set
  // until somebody has answered the emergency.
  if (CTRL_NeedsHoming() && MachineState == MachineStateCode::maintenance && Plotter.emergencyHalt == 0 &&
      !ErrorEvent().is_set()) {
    homedAfter = emergencies.load();
  }
}

void CTRL_HaltForGood() {
  isHaltedForGood = true;
  TWFmandate::EndAll();
  // Carriage and belt also lose their power, as after an error that stops the machine.
  CTRL_SetOutput(OutputCode::xPower, 0);
  CTRL_SetOutput(OutputCode::yPower, 0);
  for (const TWFdrvPtr& driver : ThePlotter->Drivers()) {
    for (int axis = 0; axis < TWFdrv::maxAxes; ++axis) {
      if (driver->DoneEvent(axis) == nullptr) continue;  // it has no such axis
      driver->Jog(axis, false, keepValue, keepValue, keepValue, keepValue);
      driver->Abandon(axis);
    }
  }
  // The cycle sends the halts to the drives. If it stands still, all outputs are switched off in its place.
  if (ThePlotter->IsRunning() && !AwaitTwoCycles()) SwitchOutputsOff();
  // Legacy units would go on with what they have begun. They stop when they lose their master.
  LeaveLegacyUnits({&ThePlotter->MotionDrv, &ThePlotter->InkSupplyDrv});
}

bool CTRL_HaltLegacyUnit() {
  const TWFdrvPtr unit = ThePlotter->MotionDrv.Get();
  if (!unit) return false;
  Halt({&ThePlotter->XAxis, &ThePlotter->YAxis, &ThePlotter->ZAxis});
  Plotter.wiper.jog = 0;
  // The cycle tells the unit of the halts, so this function waits for the cycle. Otherwise the unit would
  // still have a request to follow when it gets a master again.
  (void)AwaitTwoCycles();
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
