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
  plat::Event* event = nullptr;  ///< null: the machine has no device that could carry the command out
  /// The axis to which the event belongs, if any. It keeps the event alive when the machine restarts.
  MachineAxis axis = {};
};

/// The commands of one lane move the same axis or unit. They share their event, and only one of them is under
/// way at a time.
enum class Lane { error, feed, x, y, z, capping, washer, wiper, rollMode, diameters, none };
inline constexpr std::size_t laneCount = static_cast<std::size_t>(Lane::none) + 1;

/// What the command layer knows of a lane.
struct LaneRow {
  Lane lane;
  /// A stop of this area keeps the lane's commands from beginning. With `all` each cover is such a stop, as
  /// for a feed or for the washer.
  TWFarea area;
  /// Returns the event that tells the end of the lane's commands.
  Completion (*completion)();
  /// Returns true while a jog of the lane is requested or runs. A lane without jogs has no such function.
  std::optional<bool (*)()> jogs = {};
  /// Returns the error that names what is in the way of the lane's commands, if anything is. The end of a
  /// motion is never refused because of an obstacle.
  std::optional<MachineError> (*obstacle)() = nullptr;
  /// What a wait for the lane's commands does when the operator lets go of his arrow. Only belt and carriage
  /// stop then. The other lanes prepare the movement of these two, and their step arrives first.
  TWFletGo atLetGo = TWFletGo::arrives;
  /// The position of the lane's axis. While it changes, the time-out of a wait begins anew, because the axis
  /// is slow but not blocked. Lanes without a position here have a fixed time-out.
  struct {
    const plat::Shared<std::int32_t>* counts = nullptr;
    std::int32_t (*toCounts)(double mm) = nullptr;
  } position = {};
  /// Returns true when a stop has cut the lane's last command short. Asked only where the lane's event
  /// belongs to no axis, because an axis knows this itself.
  bool (*wasStopped)() = nullptr;
  bool isForFeed = false;  ///< true: its commands may begin after an emergency without a homing
  /// True: the lane's commands last exactly as long as their actions, so `Perform` resets and sets the event.
  /// In the other lanes that move something, an action resets the event by what it asks of a driver or task.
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
  bool endsAtZero = false;              ///< true: the first argument 0 ends something
  /// The time-out of a wait for a command that ends something (see IsEnd), if not 0. Such a command is not
  /// rejected while another one of its lane is under way. It waits for that one first, because nobody would
  /// give it a second time.
  int secondsToEnd = 0;
  /// True for a command that moves the heads until they find a switch. When the error of a fold ends the wait
  /// for it, the heads stop instead of being lifted, because the lift could begin only after the switch is
  /// found.
  bool looksForSwitch = false;
  /// Returns true when CTRL_Execute waits for the command's end even without `commandWait`.
  bool (*alwaysWaits)() = nullptr;
  /// Returns true when a wait for the command has nothing to wait for, and succeeds at once.
  bool (*hasNoEnd)() = nullptr;
  /// Work that may take long, and is therefore done before the command claims its lane.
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
