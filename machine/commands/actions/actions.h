#pragma once

#include <cstdint>
#include <optional>

#include "machine/commands/commands.h"
#include "machine/inside/machine_axis.h"
#include "model/codes/machine_errors.h"

/// What the commands do, behind CTRL_Execute. An action runs on its caller's thread, which has claimed the
/// command's lane meanwhile.
namespace actions {

enum class Result : std::uint8_t {
  done,
  failed,
  underWay,  ///< the command's event tells its end
};
[[nodiscard]] constexpr Result DoneIf(bool hasSucceeded) {
  return hasSucceeded ? Result::done : Result::failed;
}

/// The longest wait for a command's end, and for whatever the command needs on its way.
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
/// Sets the result of a command that is under way. To be called before the command's event is set.
void SetResult(MachineCommand code, Result result);
/// Some thread has claimed the command's lane.
[[nodiscard]] bool IsClaimed(MachineCommand code);
[[nodiscard]] bool IsClaimedByThisThread(MachineCommand code);

/// Raises the error of an interlock.
[[nodiscard]] Result Refuse(MachineError error);

// Requests to an axis. They fail when the axis is missing, or no cycle runs it. A request that begins a
// motion wakes the drive before, and fails when the drive's fault stays.
[[nodiscard]] Result StartHoming(const MachineAxis& axis);
[[nodiscard]] Result StartMove(const MachineAxis& axis, int mode, std::int32_t target,
                               std::int32_t speed = keepValue, std::int32_t acc = keepValue,
                               std::int32_t dec = keepValue, std::int32_t extra = keepValue);
[[nodiscard]] Result SetJog(const MachineAxis& axis, bool on, int direction = keepValue,
                            std::int32_t speed = keepValue);
/// The result of the request that the axis has just ended.
[[nodiscard]] Result ResultOf(const MachineAxis& axis);
/// What was asked of the axis last; 0 when that has ended. Any thread.
[[nodiscard]] TWFticket NewestRequest(const MachineAxis& axis);
/// Waits for the end of what was `started`. After an error the axis gives up.
[[nodiscard]] bool Await(const MachineAxis& axis, Result started);
/// Like Await, for motions that errors do not end: the washer on its way down, a belt that comes to rest.
[[nodiscard]] bool AwaitInAnyCase(const MachineAxis& axis, Result started);

/// What the heads would run into, at their present height, if the carriage moved.
[[nodiscard]] std::optional<MachineError> ObstacleOfCarriage();
/// True when the heads' height is ready, which the carriage's moves need. Else resets its drive, and raises
/// an error when that does not help.
[[nodiscard]] bool RequireReadyZ();
/// False when the carriage may not move, as the wiper is lost and the heads are not at 0. Raises the error.
[[nodiscard]] bool RequireKnownWiper();
/// Sends the heads up to their travel height, whatever they are doing; higher heads stay where they are. The
/// fold's error ends the wait of a command that was moving them, but does not stop this lift. Any thread.
void LiftHeadsFromFold();
/// The carriage is lower than that Z position.
[[nodiscard]] bool IsBelow(std::int32_t height);
/// How far the carriage is from its capping position, in counts.
[[nodiscard]] std::int64_t DistanceFromCapping();
/// Within these mm the heads can be lowered onto the capping.
inline constexpr double cappingTolerance = 1.2;
/// A jog of the wiper is requested or still runs.
[[nodiscard]] bool WiperJogs();
/// A jog of the axis is requested or still runs.
[[nodiscard]] bool Jogs(const MachineAxis& axis);
/// The washer's brushes are to turn again; gives them the time to start.
void ResumeBrushes();
[[nodiscard]] bool IsSearchingDiameters();
/// Puts all rolls into manual mode, and forgets who has asked for the automatic one. While no cycle runs.
void ForgetRollMode();
/// An external unwinder or winder is run by this program.
[[nodiscard]] bool HasDrivenExternalRoll();

/// Reset while a legacy machine's capping moves.
[[nodiscard]] plat::Event& CappingEvent();
/// Sends a rising capping station down again in an emergency: there it is in nobody's way.
void TurnBackRisingCapping();
/// Completes the capping command of a legacy machine when its sensors confirm it.
class CappingWatch {
 public:
  static constexpr int periodMs = 250;
  void Poll();

 private:
  int polls_ = 0;
};

/// Stops the media feed when a halt has stopped the belt, or an error is pending: it may be that of a roll
/// that no longer turns with the belt.
void EndFailedFeed();

}  // namespace actions
