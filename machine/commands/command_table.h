#pragma once

#include <cstdint>
#include <optional>

#include "frameworklib/core/mandate.h"
#include "machine/commands/actions/actions.h"
#include "machine/inside/machine_axis.h"
#include "model/codes/machine_errors.h"

// What the command layer knows of each command. A new one is a row in `command_table.cpp`, and a name in
// `model/codes/commands.h`.

/// How a command tells its end.
struct Completion {
  plat::Event* event = nullptr;  ///< null: the machine has nothing that could carry the command out
  MachineAxis axis = {};         ///< the axis whose event it is, if any; keeps the event alive over a restart
};

/// The commands of one lane share their event, and only one of them is under way at a time.
enum class Lane { error, feed, x, y, z, capping, washer, wiper, rollMode, diameters, none };
inline constexpr std::size_t laneCount = static_cast<std::size_t>(Lane::none) + 1;

struct LaneRow {
  Lane lane;
  /// A stop of this area keeps the lane's commands from beginning. For a feed or a washer's rise every cover
  /// counts.
  TWFarea area;
  Completion (*completion)();
  std::optional<bool (*)()> jogs = {};  ///< whether a jog runs; none in a lane without jogs
  /// What is in the way of the lane's commands. It never keeps a motion from ending.
  std::optional<MachineError> (*obstacle)() = nullptr;
  /// What a wait does when the operator lets go of his arrow. Only belt and carriage stop then: all else
  /// prepares their movement.
  TWFletGo atLetGo = TWFletGo::arrives;
  /// The position of an axis that may be slow: for as long as it changes, the time of the lane's commands
  /// begins anew.
  struct {
    const plat::Shared<std::int32_t>* counts = nullptr;
    std::int32_t (*toCounts)(double mm) = nullptr;
  } position = {};
  bool (*wasStopped)() = nullptr;  ///< a stop cut the command short, where no driver's axis tells it
  bool isForFeed = false;          ///< after an emergency it moves without a homing
  bool lastsForItsAction = false;  ///< else the requests that an action makes reset the event
};
[[nodiscard]] const LaneRow& RowOf(Lane lane);

/// What a command does. An action that takes `on` and a direction is a jog: it lasts until it is told to end,
/// and neither a running command nor an interlock keeps it from ending.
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

struct CommandRow {
  /// True for 0 as the first argument of a jog, or of a command with `endsAtZero`: that ends a motion, or
  /// clears the way for one, and needs no mandate.
  [[nodiscard]] bool IsEnd(const CommandArguments& arguments) const {
    return (endsAtZero || action.IsJog()) && arguments[0] == 0;
  }

  MachineCommand code;
  Lane lane;
  CommandAction action;
  int seconds = actions::usualSeconds;  ///< the longest wait for its end
  bool endsAtZero = false;
  /// The longest wait for a command that ends something (see IsEnd). If not 0, such a command first waits for
  /// what is under way in place of being rejected, as nobody would give it a second time.
  int secondsToEnd = 0;
  bool looksForSwitch = false;      ///< a lift of the heads would have to wait until the switch is found
  bool (*alwaysWaits)() = nullptr;  ///< true: CTRL_Execute waits for its end without `commandWait` too
  bool (*hasNoEnd)() = nullptr;     ///< true: there is nothing to wait for
  void (*prepare)() = nullptr;      ///< runs before the lane is claimed, as it may take long
  bool (*mayBegin)() = nullptr;     ///< asked before the lane's obstacle; false: it has told why not
  void (*settle)() = nullptr;       ///< runs after a wait
  /// True: it takes the heads out of the way of what an error or the halt key has stopped.
  bool (*liftsHeads)(const CommandArguments&) = nullptr;
};
/// `code`: of a command.
[[nodiscard]] const CommandRow& RowOf(int code);
