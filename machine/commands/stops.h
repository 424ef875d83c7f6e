#pragma once

#include <cstdint>

#include "machine/unit_task.h"
#include "machine/units/edge.h"

// What stops the machine, noted by the cycle however short it was. Any thread may ask.

/// Ends all mandates to move when an emergency or a halt by key begins. When a cover opens, ends those for
/// what that cover stops. An emergency also sets ErrorEvent, and halts the axes whose boards have no input
/// for it. No axis has an input for the halt key, so the task halts the axes itself.
class STOP_WatchTask final : public UnitTask {
 public:
  void Run() override;

 private:
  Edge emergency_, carriageCover_, mediaCover_, haltKey_;
};

/// Stops the machine for a program that has failed: an emergency from which there is no way back. Nobody cuts
/// the power, so every axis is told to stop. Waits for none, as the cycle may be what has failed.
void CTRL_HaltForGood();
/// Stops a legacy motion unit before the cycle ends, which the unit does not notice: it would go on with what
/// it has begun. True when it was moving. Then it has lost its master, and with that the heads their power.
bool CTRL_HaltLegacyUnit();

/// How many emergencies there have been.
[[nodiscard]] std::uint32_t CTRL_EmergencyCount();
/// How often a cover or the halt key has halted the carriage.
[[nodiscard]] std::uint32_t CTRL_CarriageHaltCount();

/// Not homed since the last emergency: only a homing moves carriage, heads and wiper. In maintenance the
/// release of the button is enough.
[[nodiscard]] bool CTRL_NeedsHoming();
/// Whether heads that an error endangers may be lifted.
[[nodiscard]] bool CTRL_MayLiftHeads();

/// Lets the thread that homes the machine move what nobody else may. One at a time.
class HomingPermit {
 public:
  HomingPermit();
  ~HomingPermit();
  HomingPermit(const HomingPermit&) = delete;
  HomingPermit& operator=(const HomingPermit&) = delete;

  /// False for a homing that was asked for before the last stop, or while nobody has answered an emergency.
  /// To be asked first: where all axes have kept their references, the homing gives no command that could be
  /// refused.
  [[nodiscard]] static bool IsGiven();
  /// Notes that the machine is homed. False when there was an emergency meanwhile.
  [[nodiscard]] bool Complete() const;
  [[nodiscard]] static bool IsHeldByThisThread();

 private:
  const std::uint32_t emergencies_;
};
