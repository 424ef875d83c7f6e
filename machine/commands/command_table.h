#pragma once

#include <cstdint>
#include <optional>

#include "frameworklib/core/mandate.h"
#include "machine/commands/actions/actions.h"
#include "machine/inside/machine_axis.h"
#include "model/codes/machine_errors.h"

// All that the command layer knows of its commands and lanes stands in two tables. A new command needs a row
// in `command_table.cpp`, and a code and a name in `model/codes/`.

/// The event by which a command tells its end.
struct Completion {
  /// Null when the machine has no device that could carry the command out, or was never started.
  plat::Event* event = nullptr;
  /// The axis to which the event belongs, if any. Whoever holds this axis keeps the event alive, even when
  /// the machine restarts.
  MachineAxis axis = {};
};

/// The commands of one lane share their event, and only one of them is under way at a time. In most lanes
/// they move the same axis or unit. The lane `error` has only CMD_ERROR, which nobody gives: its event is set
/// while an error is pending. The lane `none` has the commands that are always rejected.
enum class Lane { error, feed, x, y, z, capping, washer, wiper, rollMode, diameters, none };
inline constexpr std::size_t laneCount = static_cast<std::size_t>(Lane::none) + 1;

/// What the command layer knows of a lane.
struct LaneRow {
  Lane lane;
  /// The part of the machine that the lane's commands concern. A stop of this part keeps the commands from
  /// beginning. With `all` each open cover is such a stop, as for a feed or for the washer.
  TWFarea area;
  /// Returns the event that tells the end of the lane's commands.
  Completion (*completion)();
  /// Returns true while a jog of the lane is requested or runs. A lane without jogs has no such function. The
  /// static_assert in command_table.cpp needs an optional here, because under the sanitizers the compiler
  /// can't compare a function's address with null.
  std::optional<bool (*)()> jogs = {};
  /// Returns the error that names what is in the way of the lane's commands, if anything is. The end of a
  /// motion is never refused because of an obstacle.
  std::optional<MachineError> (*obstacle)() = nullptr;
  /// What a motion of the lane does when the operator holds an arrow for it, and lets go of the arrow while a
  /// thread waits for the motion's end. Belt and carriage stop. All other motions go on to their end, because
  /// heads, washer and rolls must not be left half-way.
  TWFletGo atLetGo = TWFletGo::arrives;
  /// The position of the lane's axis. While it changes, the time-out of a wait begins anew, because the axis
  /// is slow but not blocked. Lanes without a position here have a fixed time-out.
  struct {
    const plat::Shared<std::int32_t>* counts = nullptr;
    std::int32_t (*toCounts)(double mm) = nullptr;  ///< converts a distance on this axis
  } position = {};
  /// Returns true when a stop has cut the lane's last command short. Asked only where the lane's event
  /// belongs to no axis, because an axis knows this itself.
  bool (*wasStopped)() = nullptr;
  /// True: the lane's commands serve the feed of the media. They may begin after an emergency without a
  /// homing, because a feed does not move the carriage.
  bool isForFeed = false;
  /// True: the lane's commands last exactly as long as their actions. So `Perform` resets the event before
  /// the action, and sets it afterwards. In the other lanes a motion may go on after its action: the request
  /// for the motion resets the event, and the end of the motion sets it.
  bool lastsForItsAction = false;
};
[[nodiscard]] const LaneRow& RowOf(Lane lane);

/// The function that carries a command out. A function that takes `on` and a direction is a jog: the motion
/// lasts until the command is given again with `on` false. Neither a running command nor an interlock keeps a
/// jog from ending.
class CommandAction {
 public:
  constexpr CommandAction(actions::Result (*run)(const CommandArguments&)) : run_(run) {}
  constexpr CommandAction(actions::Result (*jog)(bool on, int direction)) : jog_(jog), isJog_(true) {}

  [[nodiscard]] constexpr bool IsJog() const { return isJog_; }
  actions::Result operator()(const CommandArguments& arguments) const {
    return IsJog() ? jog_(arguments[0] != 0, arguments[1]) : run_(arguments);
  }

 private:
  actions::Result (*run_)(const CommandArguments&) = nullptr;
  actions::Result (*jog_)(bool on, int direction) = nullptr;
  bool isJog_ = false;
};

/// What the command layer knows of a command.
struct CommandRow {
  /// Returns true when the command ends a motion, or clears the way for one, and therefore needs no mandate.
  /// That is the case when the first argument is 0, for a jog and for a command with `endsAtZero`.
  [[nodiscard]] bool IsEnd(const CommandArguments& arguments) const {
    return (endsAtZero || action.IsJog()) && arguments[0] == 0;
  }

  MachineCommand code;
  Lane lane;
  CommandAction action;
  int seconds = actions::usualSeconds;  ///< the time-out of a wait for the command's end
  bool endsAtZero = false;              ///< true: with the first argument 0 the command is an end (see IsEnd)
  /// If not 0, the time-out of a wait for this command when it is an end (see IsEnd), such as the end of the
  /// rolls' automatic mode. Such an end must not be rejected because the lane is busy, as its caller asks
  /// only once. So when the caller waits, CTRL_Execute first waits until the lane's last command has ended.
  int secondsToEnd = 0;
  /// True for a command that moves the heads until they find a switch. When the error of a fold ends the wait
  /// for this command, the heads stop instead of being lifted, because the lift could begin only after the
  /// switch is found.
  bool looksForSwitch = false;
  /// Returns true when CTRL_Execute waits for the command's end even without `commandWait`.
  bool (*alwaysWaits)() = nullptr;
  /// Returns true when a wait for the command has nothing to wait for, and succeeds at once.
  bool (*hasNoEnd)() = nullptr;
  /// Work that may take long, and is therefore done before the command claims its lane. The end of a motion
  /// skips this work.
  void (*prepare)() = nullptr;
  /// Returns false when the command may not begin, and has then told the operator why. Asked before the
  /// lane's `obstacle`.
  bool (*mayBegin)() = nullptr;
  /// Lets the machine settle after a wait for the command, whether the command has succeeded or not.
  void (*settle)() = nullptr;
  /// Returns true when the command, with these arguments, takes the heads away from what may hurt them. An
  /// error that is pending and the halt key don't keep such a command from beginning.
  bool (*freesHeads)(const CommandArguments&) = nullptr;
};
/// Returns the row of a command. `code` has to be that of a command.
[[nodiscard]] const CommandRow& RowOf(int code);
