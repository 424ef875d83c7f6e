#pragma once

#include <cstdint>
#include <optional>

#include "machine/commands/commands.h"
#include "machine/inside/machine_axis.h"
#include "model/codes/machine_errors.h"

/// What the commands do, behind CTRL_Execute. An action runs on its caller's thread, which has claimed the
/// command meanwhile.
namespace actions {

enum class Result : std::uint8_t {
  done,
  failed,
  underWay,  ///< the command's event tells its end
};
[[nodiscard]] constexpr Result DoneIf(bool hasSucceeded) {
  return hasSucceeded ? Result::done : Result::failed;
}

/// For a command's end, and for whatever it waits for on its way.
inline constexpr int usualSeconds = 30;

Result HomeX(const CommandArguments&);
Result JogX(bool on, int direction);
Result MoveX(const CommandArguments& arguments);
Result MoveY(const CommandArguments& arguments);
Result HomeZ(const CommandArguments& arguments);
Result JogZ(bool on, int direction);
Result MoveZ(const CommandArguments& arguments);

Result SetCapping(const CommandArguments& arguments);

Result Wipe(const CommandArguments&);
Result HomeWiper(const CommandArguments&);
Result JogWiper(bool on, int direction);
Result MoveWiper(const CommandArguments& arguments);

Result FeedMedia(const CommandArguments& arguments);
Result MoveWasher(const CommandArguments& arguments);

Result SetRollMode(const CommandArguments& arguments);
Result FindRollDiameters(const CommandArguments&);

// What actions share.

/// CTRL_Execute without any wait. False when the command was rejected or has failed already.
[[nodiscard]] bool Begin(MachineCommand code, const CommandArguments& arguments);
/// Of a command that is under way, before its event is set.
void SetResult(MachineCommand code, Result result);
/// Some thread is in its action.
[[nodiscard]] bool IsClaimed(MachineCommand code);
[[nodiscard]] bool IsClaimedByThisThread(MachineCommand code);

/// Raises the error of an interlock.
[[nodiscard]] Result Refuse(MachineError error);

// Requests. They fail for an axis that is missing, or that no cycle runs. What begins a motion wakes the
// drive before, and fails with it.
[[nodiscard]] Result StartHoming(const MachineAxis& axis);
[[nodiscard]] Result StartMove(const MachineAxis& axis, int mode, std::int32_t target,
                               std::int32_t speed = keepValue, std::int32_t acc = keepValue,
                               std::int32_t dec = keepValue, std::int32_t extra = keepValue);
[[nodiscard]] Result SetJog(const MachineAxis& axis, bool on, int direction = keepValue,
                            std::int32_t speed = keepValue);
/// Of the request that the axis has just ended.
[[nodiscard]] Result ResultOf(const MachineAxis& axis);
/// What was asked of the axis last; 0 when that has ended. Any thread.
[[nodiscard]] TWFticket NewestRequest(const MachineAxis& axis);
/// Waits for the end of what was `started`. After an error the axis gives up.
[[nodiscard]] bool Await(const MachineAxis& axis, Result started);
/// The same for what errors do not end: the washer on its way down, a belt that comes to rest.
[[nodiscard]] bool AwaitInAnyCase(const MachineAxis& axis, Result started);

/// What the heads would run into, at their present height, if the carriage moved.
[[nodiscard]] std::optional<MachineError> ObstacleOfCarriage();
/// The heads' height has to be ready for what the carriage does. False when that was refused, or its drive
/// has a fault that stays.
[[nodiscard]] bool RequireReadyZ();
/// The carriage makes no move past a lost wiper, unless the heads are at 0. False when that was refused.
[[nodiscard]] bool RequireKnownWiper();
/// Sends the heads up, whatever they do; higher ones stay there. No wait that the error ends stops them. Any
/// thread.
void LiftHeadsFromFold();
/// The carriage is lower than that Z position.
[[nodiscard]] bool IsBelow(std::int32_t height);
/// Of the carriage, in counts.
[[nodiscard]] std::int64_t DistanceFromCapping();
/// Within these mm the heads can be lowered onto the capping.
inline constexpr double cappingTolerance = 1.2;
/// A jog of the wiper is requested or still runs.
[[nodiscard]] bool WiperJogs();
/// The same of an axis.
[[nodiscard]] bool Jogs(const MachineAxis& axis);
/// The washer's brushes are to turn again; gives them the time to start.
void ResumeBrushes();
[[nodiscard]] bool IsSearchingDiameters();
/// All rolls are in manual mode, and nobody has asked for another. While no cycle runs.
void ForgetRollMode();
/// An external unwinder or winder is run by this program.
[[nodiscard]] bool HasDrivenExternalRoll();

/// Reset while a legacy machine's capping moves.
[[nodiscard]] plat::Event& CappingEvent();
/// Sends a station down again that an emergency meets on its way up. Below it is in nobody's way.
void TurnBackRisingCapping();
/// Completes the capping command of a legacy machine when its sensors confirm it.
class CappingWatch {
 public:
  static constexpr int periodMs = 250;
  void Poll();

 private:
  int polls_ = 0;
};

/// Stops the media feed at an error, which may be that of a roll that no longer turns with the belt, and when
/// a halt has stopped the belt.
void EndFailedFeed();

}  // namespace actions
