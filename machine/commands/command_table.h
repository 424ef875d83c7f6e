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
  MachineAxis axis = {};         ///< whose event it is, if any; keeps it alive over a restart
};

/// The commands of one lane share their event, and only one of them is under way at a time.
enum class Lane { error, feed, x, y, z, capping, washer, wiper, rollMode, diameters, none };
inline constexpr std::size_t laneCount = static_cast<std::size_t>(Lane::none) + 1;

struct LaneRow {
  Lane lane;
  /// What has to be stopped for its commands not to begin. Before a feed or a washer's rise every cover
  /// counts.
  TWFarea area;
  Completion (*completion)();
  std::optional<bool (*)()> jogs = {};  ///< whether one runs; none in a lane without a jog
  /// What keeps its commands from beginning, though never an end of a motion.
  std::optional<MachineError> (*obstacle)() = nullptr;
  /// Belt and carriage move only for as long as the operator holds their arrow; all else prepares that.
  TWFletGo atLetGo = TWFletGo::arrives;
  /// Of one that may be slow: the time of its commands begins anew for as long as it gets on.
  struct {
    const plat::Shared<std::int32_t>* counts = nullptr;
    std::int32_t (*toCounts)(double mm) = nullptr;
  } position = {};
  bool (*wasStopped)() = nullptr;  ///< of one that no driver's axis tells the end of
  bool isForFeed = false;          ///< after an emergency it moves without a homing
  bool lastsForItsAction = false;  ///< else the requests that an action makes reset the event
};
[[nodiscard]] const LaneRow& RowOf(Lane lane);

/// One that takes `on` and a direction is a jog: it lasts until it is told to end, and then neither a running
/// command nor an interlock keeps it from that.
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
  /// 0 as its first argument ends a motion, or clears the way for one, which needs no mandate. So does a
  /// jog's.
  [[nodiscard]] bool IsEnd(const CommandArguments& arguments) const {
    return (endsAtZero || action.IsJog()) && arguments[0] == 0;
  }

  MachineCommand code;
  Lane lane;
  CommandAction action;
  int seconds = actions::usualSeconds;  ///< for a wait
  bool endsAtZero = false;
  /// Not 0: nobody gives that end twice, so it waits for what is under way in place of being rejected, and
  /// then so long for itself.
  int secondsToEnd = 0;
  bool looksForSwitch = false;      ///< which it would go on with before a lift of the heads
  bool (*alwaysWaits)() = nullptr;  ///< whether it was asked to or not
  bool (*hasNoEnd)() = nullptr;     ///< true: there is nothing to wait for
  void (*prepare)() = nullptr;      ///< before it takes its lane, as it may last
  bool (*mayBegin)() = nullptr;     ///< before its lane's obstacle; false: it has told why not
  void (*settle)() = nullptr;       ///< after a wait
  /// True: it takes the heads out of the way of what an error or the halt key has stopped.
  bool (*liftsHeads)(const CommandArguments&) = nullptr;
};
/// `code`: of a command.
[[nodiscard]] const CommandRow& RowOf(int code);
