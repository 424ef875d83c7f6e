#include "machine/commands/command_table.h"

#include <algorithm>
#include <iterator>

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

plat::Event feedEvent(plat::Event::Reset::manual, true);
plat::Event diametersEvent(plat::Event::Reset::manual, true);

template <DriverSlot PLOTTER::*slot>
Completion EndOfAxis() {
  const MachineAxis axis = (ThePlotter->*slot).Axis();
  return {axis ? axis.driver->DoneEvent(axis.index).get() : nullptr, axis};
}

Completion EndOfWiper() {
  return {WiperEvent().get(), ModelIs(models::withWiperDriver) ? ThePlotter->WiperDrv.Axis() : MachineAxis()};
}

template <DriverSlot PLOTTER::*slot>
bool AxisJogs() {
  return Jogs((ThePlotter->*slot).Axis());
}

/// In the order of Lane.
constexpr LaneRow lanes[] = {
    // error
    {.area = TWFarea::all, .completion = [] { return Completion{&ErrorEvent()}; }},
    // feed
    {.area = TWFarea::all,
     .completion = [] { return Completion{&feedEvent}; },
     .isForFeed = true,
     .lastsForItsAction = true},
    // x
    {.area = TWFarea::carriage,
     .completion = EndOfAxis<&PLOTTER::XAxis>,
     .jogs = AxisJogs<&PLOTTER::XAxis>,
     .obstacle = ObstacleOfCarriage,
     .atLetGo = TWFletGo::stops,
     .position = {&Plotter.XEncoderPosition, XCounts}},
    // y
    {.area = TWFarea::media,
     .completion = EndOfAxis<&PLOTTER::YAxis>,
     .jogs = AxisJogs<&PLOTTER::YAxis>,
     .atLetGo = TWFletGo::stops,
     .position = {&Plotter.YEncoderPosition, YCounts}},
    // z
    {.area = TWFarea::carriage, .completion = EndOfAxis<&PLOTTER::ZAxis>, .jogs = AxisJogs<&PLOTTER::ZAxis>},
    // capping
    {.area = TWFarea::carriage, .completion = [] { return Completion{&CappingEvent()}; }},
    // washer
    {.area = TWFarea::all, .completion = EndOfAxis<&PLOTTER::WasherDrv>},
    // wiper
    {.area = TWFarea::carriage,
     .completion = EndOfWiper,
     .jogs = WiperJogs,
     .wasStopped = [] { return !WiperMandate.get().Holds(); }},
    // rollMode
    {.area = TWFarea::media, .completion = [] { return Completion{&RollModeEvent()}; }, .isForFeed = true},
    // diameters
    {.area = TWFarea::media,
     .completion = [] { return Completion{&diametersEvent}; },
     .lastsForItsAction = true},
    // none
    {.area = TWFarea::all, .completion = [] { return Completion(); }},
};
static_assert(std::size(lanes) == laneCount);

// The commands

Result Nothing(const CommandArguments&) {
  return Result::done;
}

void SettleAfterXHoming() {
  if (const MachineAxis x = ThePlotter->XAxis.Axis(); x.Words().refDone != 0) {
    x->currentLimit = 0;
    if (UvMachine) {
      Plotter.inkUnit.resetEncoder = 1;
      CTRL_Delay(100);
      Plotter.inkUnit.resetEncoder = 0;
    }
  }
  CTRL_Delay(500);
}

/// The thresholds of the fold sensors depend on the height.
template <int milliseconds>
void SettleAtHeight() {
  CTRL_Delay(milliseconds);
  CTRL_UpdateEncoders();
  CTRL_ApplyMotionParameters(true);
}

void SettleCapping() {
  if (ModelIs(models::withLegacyCapping)) CTRL_Delay(300);
}

bool RaisesHeads(const CommandArguments& arguments) {
  const std::int32_t height = arguments[0];
  return height > Plotter.ZEncoderPosition || (height == 0 && WiperLost != 0);
}

/// On the oldest machines the capping station carries the wiper up to the heads. Those that it caps stay
/// capped.
bool LowersWiper(const CommandArguments& arguments) {
  return arguments[0] == cappingOpen && ModelIs(models::withLegacyCapping) &&
         IsClaimedByThisThread(CMD_WIPING);
}

bool LacksWasher() {
  return !ModelIs(models::withWasher) || (ModelIs(models::vxkFamily) && !ThePlotter->WasherDrv.IsSet());
}

/// By their codes.
constexpr CommandRow commands[] = {
    // CMD_ERROR
    {.lane = Lane::error, .action = Nothing},
    // CMD_MEDIA_FEED
    {.lane = Lane::feed, .action = FeedMedia, .endsAtZero = true},
    // CMD_X_HOME
    {.lane = Lane::x,
     .action = HomeX,
     .seconds = 45,
     .prepare = CTRL_UpdateEncoders,
     .settle = SettleAfterXHoming},
    // CMD_X_JOG
    {.lane = Lane::x, .action = JogX, .mayBegin = RequireReadyZ},
    // CMD_X_POSITION
    {.lane = Lane::x, .action = MoveX, .mayBegin = RequireKnownWiper},
    // CMD_Y_HOME
    {.lane = Lane::y, .action = Nothing},
    // CMD_Y_POSITION
    {.lane = Lane::y, .action = MoveY, .hasNoEnd = [] { return Parm("TestWithoutFeeding").IsOn(); }},
    // CMD_Z_HOME
    {.lane = Lane::z, .action = HomeZ, .seconds = 45, .looksForSwitch = true, .settle = SettleAtHeight<500>},
    // CMD_Z_JOG
    {.lane = Lane::z, .action = JogZ, .settle = SettleAtHeight<100>},
    // CMD_Z_POSITION
    {.lane = Lane::z,
     .action = MoveZ,
     .seconds = 45,
     .hasNoEnd = [] { return MotionOff.load(); },
     .settle = SettleAtHeight<100>,
     .liftsHeads = RaisesHeads},
    // CMD_SET_CAPPING
    {.lane = Lane::capping,
     .action = SetCapping,
     .alwaysWaits = [] { return !ModelIs(models::withLegacyCapping); },
     .settle = SettleCapping,
     .liftsHeads = LowersWiper},
    // CMD_WASHER
    {.lane = Lane::washer, .action = MoveWasher, .endsAtZero = true, .hasNoEnd = LacksWasher},
    // CMD_WIPING
    {.lane = Lane::wiper, .action = Wipe, .alwaysWaits = [] { return true; }},
    // CMD_WIPER_HOME
    {.lane = Lane::wiper, .action = HomeWiper},
    // CMD_WIPER_JOG
    {.lane = Lane::wiper, .action = JogWiper},
    // CMD_WIPER_MOVETO
    {.lane = Lane::wiper, .action = MoveWiper},
    // CMD_U_JOG, CMD_U_MOVE, CMD_W_JOG, CMD_W_MOVE
    {.lane = Lane::none, .action = Nothing},
    {.lane = Lane::none, .action = Nothing},
    {.lane = Lane::none, .action = Nothing},
    {.lane = Lane::none, .action = Nothing},
    // CMD_UW_SETOPMODE
    {.lane = Lane::rollMode,
     .action = SetRollMode,
     .endsAtZero = true,
     .secondsToEnd = 3,
     .prepare = CTRL_WakeRolls},
    // CMD_UW_FIND_DIAMETERS
    {.lane = Lane::diameters, .action = FindRollDiameters},
};
static_assert(std::size(commands) == commandCount);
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
