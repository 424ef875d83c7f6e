#include "machine/commands/right_of_way.h"

#include <algorithm>
#include <limits>
#include <mutex>
#include <thread>
#include <vector>

#include "frameworklib/core/mandate.h"
#include "machine/commands/actions/actions.h"
#include "machine/commands/apply.h"
#include "machine/commands/waits.h"
#include "machine/log_channels.h"
#include "machine/measures.h"
#include "machine/plotter.h"
#include "model/machine_model.h"

namespace {

// These two stand for the height to which a command takes the heads. A jog or a homing may take them down to
// any height. A command that lifts them takes them no lower than they are.
constexpr std::int32_t anyHeight = std::numeric_limits<std::int32_t>::min();
constexpr std::int32_t noLower = std::numeric_limits<std::int32_t>::max();

std::mutex mutex;  ///< guards `holders` and `lowestOfHeads`
/// A thread that has the right of way for a motion of a lane.
struct Holder {
  Lane lane;
  std::thread::id thread;
  bool operator==(const Holder&) const = default;
};
/// Has an entry for each RightOfWay that is taken now. A thread whose command gives further commands of the
/// same lane stands here several times.
std::vector<Holder> holders;
/// How low the last motions of the heads may take them, in encoder counts.
std::int32_t lowestOfHeads = noLower;

/// Returns true while another thread has the right of way for a motion of the lane. That motion may not have
/// begun yet.
[[nodiscard]] bool IsSettingOut(Lane lane) {
  return std::ranges::any_of(holders, [lane](const Holder& holder) {
    return holder.lane == lane && holder.thread != std::this_thread::get_id();
  });
}

/// Returns true while the lane's axis has a request that it has not ended yet. So a jog whose button was
/// released counts until the axis stands.
[[nodiscard]] bool Moves(Lane lane) {
  const LaneRow& row = RowOf(lane);
  const Completion completion = row.completion();
  if (completion.axis) return completion.axis.IsBusy() || actions::NewestRequest(completion.axis) != 0;
  return (completion.event != nullptr && !completion.event->is_set()) || (row.jogs && (*row.jogs)());
}

[[nodiscard]] bool IsOnItsWay(Lane lane) {
  return IsSettingOut(lane) || Moves(lane);
}

/// Returns how low the command may take the heads, in encoder counts.
[[nodiscard]] std::int32_t LowestOf(const CommandRow& command, const CommandArguments& arguments) {
  const bool isLift = command.code == CMD_Z_JOG
                          ? arguments[1] == 0
                          : command.freesHeads != nullptr && command.freesHeads(arguments);
  if (isLift) return noLower;
  return command.code == CMD_Z_POSITION ? arguments[0] : anyHeight;
}

/// Returns true when heads that come down to this height could hit something because the carriage moves.
[[nodiscard]] bool MeetCarriage(std::int32_t heads) {
  return heads == anyHeight || actions::ObstacleOfCarriage(heads).has_value();
}

/// Returns true when the wiper reaches heads at this height. The oldest machines don't lower their heads onto
/// the wiper.
[[nodiscard]] bool MeetWiper(std::int32_t heads) {
  constexpr double clearance = 0.3;  // mm above the height of wiping
  return !ModelIs(models::withLegacyCapping) && heads < AboveWiping(clearance);
}

/// Returns the lane whose motion could meet a motion of `lane`, or Lane::none. `lowest` tells how low a
/// motion of the heads may take them.
[[nodiscard]] Lane FindCrossing(Lane lane, std::int32_t lowest) {
  if (lane == Lane::z) {
    if (lowest >= actions::HeightOfHeads()) return Lane::none;
    if (MeetCarriage(lowest) && IsOnItsWay(Lane::x)) return Lane::x;
    return MeetWiper(lowest) && IsOnItsWay(Lane::wiper) ? Lane::wiper : Lane::none;
  }
  const std::int32_t heads = std::min(lowestOfHeads, actions::HeightOfHeads());
  const bool meetsHeads = lane == Lane::x ? MeetCarriage(heads) : MeetWiper(heads);
  return meetsHeads && IsOnItsWay(Lane::z) ? Lane::z : Lane::none;
}

/// Ends the jog of the lane, if somebody holds its button, and waits until the axis stands. A jog that is a
/// step of another command goes on, because that command ends it.
void EndHeldJog(Lane lane) {
  const bool jogs = RowOf(lane).jogs && (*RowOf(lane).jogs)();
  const MachineCommand jog = lane == Lane::x ? CMD_X_JOG : lane == Lane::z ? CMD_Z_JOG : CMD_WIPER_JOG;
  if (jogs && !actions::IsClaimed(jog)) CTRL_Execute(jog | commandWait, 0);
}

}  // namespace

bool RightOfWay::Await(const CommandRow& command, const CommandArguments& arguments) {
  // Without a mandate a command is refused, or lifts the heads and has to wait for nobody. So it must not end
  // anybody's jog.
  return TWFmandate::Current().Holds() &&
         RightOfWay(CommandName(command.code), command.lane, LowestOf(command, arguments), /*takes=*/false)
             .HasWaited();
}

RightOfWay::RightOfWay(const CommandRow& command, const CommandArguments& arguments)
    : RightOfWay(CommandName(command.code), command.lane, LowestOf(command, arguments), /*takes=*/true) {}

RightOfWay::RightOfWay(const char* name, Lane lane, bool lowersHeads)
    : RightOfWay(name, lane, lowersHeads ? anyHeight : noLower, /*takes=*/true) {}

RightOfWay::RightOfWay(const char* name, Lane lane, std::int32_t lowest, bool takes)
    : lane_(lane), lowest_(lowest), takes_(takes) {
  constexpr int pollMs = 5, longestMs = 60'000;
  if (lane_ != Lane::x && lane_ != Lane::z && lane_ != Lane::wiper) return;
  Lane other = Take();
  if (other == Lane::none) return;

  hasWaited_ = true;
  TWFlogger::Printf(ControlLog(), "%s waits for another axis", name);
  const auto isWaitOver = [&] {
    EndHeldJog(other);
    other = Take();
    return other == Lane::none || !TWFmandate::Current().Holds();
  };
  isFree_ = PollUntil(isWaitOver, pollMs, longestMs) && TWFmandate::Current().Holds();
  CTRL_UpdateEncoders();  // a legacy unit tells where the other axis has stopped only when it is asked
}

RightOfWay::~RightOfWay() {
  if (!isTaken_) return;
  const std::scoped_lock lock(mutex);
  holders.erase(std::ranges::find(holders, Holder{lane_, std::this_thread::get_id()}));
}

Lane RightOfWay::Take() {
  const std::scoped_lock lock(mutex);
  const Lane other = FindCrossing(lane_, lowest_);
  if (other != Lane::none || !takes_) return other;
  // While one end of the heads' beam comes down, somebody may lift the other end. The heads then still count
  // as coming down.
  if (lane_ == Lane::z) lowestOfHeads = IsOnItsWay(Lane::z) ? std::min(lowestOfHeads, lowest_) : lowest_;
  holders.push_back({lane_, std::this_thread::get_id()});
  isTaken_ = true;
  return Lane::none;
}
