#include "machine/commands/command_table.h"

#include <algorithm>
#include <ranges>

#include "machine/commands/apply.h"
#include "machine/commands/drive_reset.h"
#include "machine/commands/events.h"
#include "machine/measures.h"
#include "machine/plotter.h"
#include "model/machine_model.h"
#include "model/parameters.h"
#include "model/words/machine_state.h"
#include "model/words/wiper_request.h"

using namespace actions;

namespace {

// The lanes

// The events of two lanes that belong to no axis. `Perform` resets such an event when a command of its lane
// begins, and sets the event when the command has ended.
plat::Event feedEvent(plat::Event::Reset::manual, true);
plat::Event diametersEvent(plat::Event::Reset::manual, true);

/// Returns the event of the slot's axis, or none when the machine has no such axis.
template <DriverSlot PLOTTER::*slot>
Completion EndOfAxis() {
  const MachineAxis axis = (ThePlotter->*slot).Axis();
  return {axis ? axis.driver->DoneEvent(axis.index).get() : nullptr, axis};
}

/// Returns the wiper's event. Where the wiper has a driver, this is also the event of the driver's axis.
Completion EndOfWiper() {
  return {WiperEvent().get(), ModelIs(models::withWiperDriver) ? ThePlotter->WiperDrv.Axis() : MachineAxis()};
}

template <DriverSlot PLOTTER::*slot>
bool AxisJogs() {
  return Jogs((ThePlotter->*slot).Axis());
}

/// The lanes, in the order of the enumeration `Lane`.
constexpr LaneRow lanes[] = {
    {.lane = Lane::error, .area = TWFarea::all, .completion = [] { return Completion{&ErrorEvent()}; }},
    {.lane = Lane::feed,
     .area = TWFarea::all,
     .completion = [] { return Completion{&feedEvent}; },
     .isForFeed = true,
     .lastsForItsAction = true},
    {.lane = Lane::x,
     .area = TWFarea::carriage,
     .completion = EndOfAxis<&PLOTTER::XAxis>,
     .jogs = AxisJogs<&PLOTTER::XAxis>,
     .obstacle = [] { return ObstacleOfCarriage(HeightOfHeads()); },
     .atLetGo = TWFletGo::stops,
     .position = {&Plotter.XEncoderPosition, XCounts}},
    {.lane = Lane::y,
     .area = TWFarea::media,
     .completion = EndOfAxis<&PLOTTER::YAxis>,
     .jogs = AxisJogs<&PLOTTER::YAxis>,
     .atLetGo = TWFletGo::stops,
     .position = {&Plotter.YEncoderPosition, YCounts}},
    {.lane = Lane::z,
     .area = TWFarea::carriage,
     .completion = EndOfAxis<&PLOTTER::ZAxis>,
     .jogs = AxisJogs<&PLOTTER::ZAxis>},
    {.lane = Lane::capping,
     .area = TWFarea::carriage,
     .completion = [] { return Completion{&CappingEvent()}; }},
    {.lane = Lane::washer, .area = TWFarea::all, .completion = EndOfAxis<&PLOTTER::WasherDrv>},
    {.lane = Lane::wiper,
     .area = TWFarea::carriage,
     .completion = EndOfWiper,
     .jogs = WiperJogs,
     .wasStopped = [] { return !WiperMandate.get().Holds(); }},
    {.lane = Lane::rollMode,
     .area = TWFarea::media,
     .completion = [] { return Completion{&RollModeEvent()}; },
     .isForFeed = true},
    {.lane = Lane::diameters,
     .area = TWFarea::media,
     .completion = [] { return Completion{&diametersEvent}; },
     .lastsForItsAction = true},
    {.lane = Lane::none, .area = TWFarea::all, .completion = [] { return Completion(); }},
};
static_assert(std::ranges::equal(lanes, std::views::iota(std::size_t{0}, laneCount), {},
                                 [](const LaneRow& row) { return static_cast<std::size_t>(row.lane); }));

// The commands

/// The action of the commands that do nothing. For the commands of the lane `none` this action is not even
/// called, because they are always rejected. They only stand here so that each command keeps its number.
Result Nothing(const CommandArguments&) {
  return Result::done;
}

/// Lets the carriage settle after a homing. If the homing has succeeded, also takes away any limit of the
/// current of the carriage's motor.
void SettleAfterXHoming() {
  if (const MachineAxis x = ThePlotter->XAxis.Axis(); x.Words().refDone != 0) {
    x->currentLimit = 0;  // 0 = only the motor's own limit
    // The ink-supply unit of a UV machine switches the UV lamps by the carriage's position. So the unit's
    // encoder is reset once the carriage has its reference.
    if (UvMachine) {
      Plotter.inkUnit.resetEncoder = 1;
      CTRL_Delay(100);  // meanwhile the cycle sends this order to the unit
      Plotter.inkUnit.resetEncoder = 0;
    }
  }
  CTRL_Delay(500);
}

/// Waits `milliseconds`, reads the encoders and applies the motion parameters again, because the thresholds
/// of the fold sensors depend on the height of the heads.
template <int milliseconds>
void SettleAtHeight() {
  CTRL_Delay(milliseconds);
  CTRL_UpdateEncoders();
  CTRL_ApplyMotionParameters(true);
}

/// Lets the capping station of the oldest machines settle. The other machines have no such station.
void SettleCapping() {
  if (ModelIs(models::withLegacyCapping)) CTRL_Delay(300);
}

/// Returns true when a move of the heads to the height in `arguments` lifts them. While nobody knows where
/// the wiper is (WiperLost), the heads are brought to height 0, where they clear it. So a move to height 0
/// then counts as a lift, even when the heads come from above.
bool RaisesHeads(const CommandArguments& arguments) {
  const std::int32_t height = arguments[0];
  return IsLiftTo(height) || (height == 0 && WiperLost != 0);
}

/// Returns true when the command takes the wiper down from the heads. That is so during a wiping on the
/// oldest machines, whose capping station carries the wiper. Outside of a wiping the station may be capping
/// the heads, and has to stay up.
bool LowersWiper(const CommandArguments& arguments) {
  return arguments[0] == cappingOpen && ModelIs(models::withLegacyCapping) &&
         IsClaimedByThisThread(CMD_WIPING);
}

/// Returns true when the machine has no washer that could be moved. On the VXK family the washer is an
/// option.
bool LacksWasher() {
  return !ModelIs(models::withWasher) || (ModelIs(models::vxkFamily) && !ThePlotter->WasherDrv.IsSet());
}

/// The commands, in the order of their codes.
constexpr CommandRow commands[] = {
    {.code = CMD_ERROR, .lane = Lane::error, .action = Nothing},
    {.code = CMD_MEDIA_FEED, .lane = Lane::feed, .action = FeedMedia, .endsAtZero = true},
    {.code = CMD_X_HOME,
     .lane = Lane::x,
     .action = HomeX,
     .seconds = 45,
     .prepare = CTRL_UpdateEncoders,
     .settle = SettleAfterXHoming},
    {.code = CMD_X_JOG, .lane = Lane::x, .action = JogX, .mayBegin = RequireReadyZ},
    {.code = CMD_X_POSITION, .lane = Lane::x, .action = MoveX, .mayBegin = RequireKnownWiper},
    {.code = CMD_Y_HOME, .lane = Lane::y, .action = Nothing},
    {.code = CMD_Y_POSITION,
     .lane = Lane::y,
     .action = MoveY,
     .hasNoEnd = [] { return Parm("TestWithoutFeeding").IsOn(); }},
    {.code = CMD_Z_HOME,
     .lane = Lane::z,
     .action = HomeZ,
     .seconds = 45,
     .looksForSwitch = true,
     .settle = SettleAtHeight<500>},
    {.code = CMD_Z_JOG, .lane = Lane::z, .action = JogZ, .settle = SettleAtHeight<100>},
    {.code = CMD_Z_POSITION,
     .lane = Lane::z,
     .action = MoveZ,
     .seconds = 45,
     .hasNoEnd = [] { return MotionOff.load(); },
     .settle = SettleAtHeight<100>,
     .freesHeads = RaisesHeads},
    {.code = CMD_SET_CAPPING,
     .lane = Lane::capping,
     .action = SetCapping,
     .alwaysWaits = [] { return !ModelIs(models::withLegacyCapping); },
     .settle = SettleCapping,
     .freesHeads = LowersWiper},
    {.code = CMD_WASHER,
     .lane = Lane::washer,
     .action = MoveWasher,
     .endsAtZero = true,
     .hasNoEnd = LacksWasher},
    {.code = CMD_WIPING, .lane = Lane::wiper, .action = Wipe, .alwaysWaits = [] { return true; }},
    {.code = CMD_WIPER_HOME, .lane = Lane::wiper, .action = HomeWiper},
    {.code = CMD_WIPER_JOG, .lane = Lane::wiper, .action = JogWiper},
    {.code = CMD_WIPER_MOVETO, .lane = Lane::wiper, .action = MoveWiper},
    {.code = CMD_U_JOG, .lane = Lane::none, .action = Nothing},
    {.code = CMD_U_MOVE, .lane = Lane::none, .action = Nothing},
    {.code = CMD_W_JOG, .lane = Lane::none, .action = Nothing},
    {.code = CMD_W_MOVE, .lane = Lane::none, .action = Nothing},
    {.code = CMD_UW_SETOPMODE,
     .lane = Lane::rollMode,
     .action = SetRollMode,
     .endsAtZero = true,
     .secondsToEnd = 3,
     .prepare = CTRL_WakeRolls},
    {.code = CMD_UW_FIND_DIAMETERS, .lane = Lane::diameters, .action = FindRollDiameters},
};
static_assert(std::ranges::equal(commands, std::views::iota(0, commandCount), {}, &CommandRow::code));
// Each jog needs a lane that can tell whether a jog runs.
static_assert(std::ranges::none_of(commands, [](const CommandRow& command) {
  return command.action.IsJog() && !lanes[static_cast<std::size_t>(command.lane)].jogs.has_value();
}));

}  // namespace

const LaneRow& RowOf(Lane lane) {
  return lanes[static_cast<std::size_t>(lane)];
}

const CommandRow& RowOf(int code) {
  return commands[code];
}
