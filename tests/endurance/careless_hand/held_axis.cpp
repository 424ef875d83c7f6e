#include "held_axis.h"

#include <algorithm>
#include <stdexcept>
#include <utility>

#include "frameworklib/ui/panel/panel_api.h"
#include "machine/commands/startup.h"
#include "machine/plotter.h"
#include "model/words/job_state.h"

namespace {

/// A roll has its dancer to bring back.
constexpr std::int64_t axisStoppingMs = 2000, rollStoppingMs = 10'000;
/// A move that was under way at the press is not the button's, and goes to its end.
constexpr std::int64_t longestMoveMs = 60'000;
/// Longer than a drive takes to follow a request, so that a jog which begins after its release is seen.
constexpr std::int64_t standingMs = 100;

/// Every momentary control, and the plant's value that stays as it is once that is released.
constexpr struct Row {
  ControlRange controls;
  const char* value;  ///< null: it moves nothing
  bool isRoll = false;
} rows[] = {
    {ID_LEFT, "x"},
    {ID_RIGHT, "x"},
    {ID_LEFT_HG, "x"},
    {ID_RIGHT_HG, "x"},
    {ID_LEFT_MP, "x"},
    {ID_RIGHT_MP, "x"},
    {ID_HEADS_UP, "z"},
    {ID_HEADS_DOWN, "z"},
    {ID_M1_UP, "z"},
    {ID_M1_DOWN, "z"},
    {ID_M2_UP, "z2"},
    {ID_M2_DOWN, "z2"},
    {ID_UP, "belt"},
    {ID_DOWN, "belt"},
    {ID_MEDIA_FEED_SPEED_MORE, "belt.speed"},
    {ID_MEDIA_FEED_SPEED_LESS, "belt.speed"},
    {ID_WIPER_JOG, "wiper"},
    {ID_DEBUG_WIPER_JOG, "wiper"},
    {ID_KEYPAD_MOVING_ROLL_JOG_FWD, "moving_roll"},
    {ID_KEYPAD_MOVING_ROLL_JOG_REV, "moving_roll"},
    {ID_DEBUG_UNWINDER_JOG_FWD, "unwinder", true},
    {ID_DEBUG_UNWINDER_JOG_REV, "unwinder", true},
    {ID_DEBUG_WINDER_JOG_FWD, "winder", true},
    {ID_DEBUG_WINDER_JOG_REV, "winder", true},
    {ID_DEBUG_FEEDER_JOG_FWD, "feeder", true},
    {ID_DEBUG_FEEDER_JOG_REV, "feeder", true},
    {ID_DEBUG_FRONTWINDER_JOG_FWD, "front_winder", true},
    {ID_DEBUG_FRONTWINDER_JOG_REV, "front_winder", true},
    {ID_ANTIFOAM, nullptr},
    {ID_BEEP, nullptr},
    {ID_COLOR1, nullptr},
};

/// What a touch has switched on may run on, and may move any axis.
bool MachineWorksByItself() {
  return ThePanel->GetPendingCommand() != 0 || !ThePanel->IsInputEnabled() || ThePlotter->MotionBusy ||
         CTRL_IsRestarting() || JobRuns() || ThePlotter->ZDurabilityRun != 0;
}

bool RollsAreAutomatic() {
  return ThePlotter->unwinder.EnableAutoMode != 0 || ThePlotter->winder.EnableAutoMode != 0;
}

bool HasValue(const sim::Machine& plant, const std::string& name) {
  try {
    static_cast<void>(plant.value(name));
    return true;
  } catch (const std::out_of_range&) {
    return false;
  }
}

}  // namespace

HeldAxis::HeldAxis(TestProgram& program, int control) : program_(program) {
  const Row* const row =
      std::ranges::find_if(rows, [=](const Row& one) { return one.controls.Contains(control); });
  if (row == std::end(rows)) {
    ADD_FAILURE() << "nobody has said what the momentary control " << control << " moves";
  } else if (row->value && HasValue(program.plant, row->value)) {
    name_ = row->value;
    isRoll_ = row->isRoll;
    const std::string speed = std::string(name_) + ".speed";
    const bool isUnderWay = HasValue(program.plant, speed) && program.Value(speed) != 0;
    stoppingMs_ = isUnderWay ? longestMoveMs : isRoll_ ? rollStoppingMs : axisStoppingMs;
    before_ = program.Value(name_);
  }
}

bool HeldAxis::HasMoved() const {
  return name_ && program_.Value(name_) != before_;
}

testing::AssertionResult HeldAxis::ComesToStand() {
  if (!name_) return testing::AssertionSuccess();
  double last = program_.Value(name_);
  std::int64_t since = plat::ticks_ms();
  const auto stands = [&] {
    const double now = program_.Value(name_);
    if (std::exchange(last, now) != now) since = plat::ticks_ms();
    const bool followsWeb = isRoll_ && (RollsAreAutomatic() || program_.Value("belt.speed") != 0);
    return plat::ticks_ms() - since >= standingMs || followsWeb || program_.HasEnded() ||
           MachineWorksByItself();
  };
  return program_.RunUntil(stands, stoppingMs_ + standingMs) << "\n" << name_ << " still moves, at " << last;
}
