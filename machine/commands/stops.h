#pragma once

#include <cstdint>

#include "machine/unit_task.h"
#include "machine/units/edge.h"

// The stops of the machine are emergencies, open covers and the halt key. The automation cycle notes each of
// them, however short it was. Any thread may call these functions.

/// Watches for stops in each cycle. An emergency or the halt key ends all mandates to move. A cover that
/// opens ends the mandates for what this cover stops. An emergency also sets ErrorEvent, and the task halts
/// the axes whose boards have no input for the emergency. No drive has an input for the halt key, so the task
/// then halts the axes itself.
class STOP_WatchTask final : public UnitTask {
 public:
  /// Answers the stops that have begun since the last cycle. Ends the mandates to move, and then halts what
  /// would otherwise go on.
  void Run() override;

 private:
  Edge emergency_, carriageCover_, mediaCover_, haltKey_;
};

/// Stops the machine because the program has failed. This counts as an emergency that never ends. But no
/// emergency button has cut the power of the drives, so every axis is told to stop. Does not wait until the
/// axes stand, because the automation cycle may be what has failed.
void CTRL_HaltForGood();
/// Stops a legacy motion unit before the cycle ends. The unit does not notice the end of the cycle, and would
/// go on with the motion that it has begun. Returns true when the unit was still moving. The unit has then
/// lost its master, which makes it stop, but also takes the heads' power away.
bool CTRL_HaltLegacyUnit();

/// Returns how many emergencies there have been since the program was started.
[[nodiscard]] std::uint32_t CTRL_EmergencyCount();
/// Returns how often a cover or the halt key has halted the carriage since the program was started.
[[nodiscard]] std::uint32_t CTRL_CarriageHaltCount();

/// Returns true when the machine was not homed since the last emergency. Then only a homing moves carriage,
/// heads and wiper. In maintenance no homing is needed once the emergency is over.
[[nodiscard]] bool CTRL_NeedsHoming();
/// Returns true when heads that an error endangers may be lifted. After an emergency this is allowed only
/// while the machine is being homed.
[[nodiscard]] bool CTRL_MayLiftHeads();

/// Allows its thread to home the machine after an emergency, when nobody else may move carriage, heads and
/// wiper. Only one thread may have a permit at a time.
class HomingPermit {
 public:
  HomingPermit();
  ~HomingPermit();
  HomingPermit(const HomingPermit&) = delete;
  HomingPermit& operator=(const HomingPermit&) = delete;

  /// Returns true when the homing may begin. Returns false when a stop has come since the homing was asked
  /// for, or when nobody has answered the last emergency yet. To be asked before the homing begins. After a
  /// stop the command layer refuses the homing's commands, but when all axes have kept their references, the
  /// homing gives no command that could be refused.
  [[nodiscard]] static bool IsGiven();
  /// Notes that the machine is homed. Returns false when there was another emergency during the homing.
  [[nodiscard]] bool Complete() const;
  [[nodiscard]] static bool IsHeldByThisThread();

 private:
  const std::uint32_t emergencies_;  ///< how many emergencies there had been when the homing began
};
