// The rolls' automatic mode, and the search for their diameters.

#include <algorithm>
#include <cstdlib>

#include "machine/commands/actions/actions.h"
#include "machine/commands/events.h"
#include "machine/commands/waits.h"
#include "machine/log_channels.h"
#include "machine/measures.h"
#include "machine/plotter.h"
#include "machine/units/rolls/external_rolls.h"
#include "machine/units/rolls/rolls.h"
#include "model/machine_model.h"
#include "model/parameters.h"
#include "model/words/shared_variables.h"
#include "model/words/warnings.h"
#include "platform/number.h"

namespace actions {

namespace {

/// How many have asked for automatic mode and not given it back.
plat::Shared<int> automaticModeUsers;
plat::Shared<bool> areTried;  ///< one of them is the service page's button
plat::Shared<bool> isSearchingDiameters;

[[nodiscard]] bool DrivesExternalUnwinder() {
  return Parm("Options.ExternalUnwinderType").GetInt() == externalRollDriven;
}

[[nodiscard]] bool DrivesExternalWinder() {
  return Parm("Options.ExternalWinderType").GetInt() == externalRollDriven;
}

/// True when an external roll with media is not in automatic mode. It leaves that by itself when its media
/// ends, while the other roll stays in it.
[[nodiscard]] bool ThreadedRollIsManual() {
  return (DrivesExternalUnwinder() && Plotter.extUnwinder.rollDirection != 0 &&
          ThePlotter->extUnwinder.EnableAutoMode == 0) ||
         (DrivesExternalWinder() && Plotter.extWinder.rollDirection != 0 &&
          ThePlotter->extWinder.EnableAutoMode == 0);
}

/// The rolls that change their mode together.
class Rolls {
 public:
  void Add(RollUnit& roll) { rolls_[count_++] = &roll; }
  void AddBuiltin() {
    for (RollUnit* roll : {&ThePlotter->winder, &ThePlotter->unwinder, &ThePlotter->feeder}) Add(*roll);
  }

  [[nodiscard]] bool AreAutomatic() const {
    return std::ranges::any_of(All(), [](const RollUnit* roll) { return roll->EnableAutoMode != 0; });
  }

  /// The event last: while it is reset, the rolls' task sets it as soon as each roll does what is asked of
  /// it.
  [[nodiscard]] Result SwitchTo(RollMode mode) const {
    for (RollUnit* roll : All()) roll->EnableAutoMode = static_cast<std::uint8_t>(mode);
    RollModeEvent().reset();
    return Result::underWay;
  }

 private:
  [[nodiscard]] std::span<RollUnit* const> All() const { return std::span(rolls_).first(count_); }

  std::array<RollUnit*, 5> rolls_{};
  std::size_t count_ = 0;
};

Result SearchSetPointsAnew() {
  if (!ModelIs(models::vx4Family) || Parm("Motion.Winder.Type").GetInt() != 0 ||
      FittedRolls() == BuiltinRolls::bigRoll) {
    return Result::done;
  }
  if (!CycleRuns()) return Result::failed;
  Rolls rolls;
  rolls.AddBuiltin();
  return rolls.SwitchTo(rollsRequestAutomatic);
}

/// Moves the belt a known way and sees how far the rolls turn.
class DiameterSearch {
 public:
  [[nodiscard]] bool Run() {
    TWFlogger::Printf(ControlLog(), "FIND_DIAMETERS: EnterAutoMode");
    if (!Begin(CMD_UW_SETOPMODE, {rollsAutomatic})) return false;
    const bool hasFound = CTRL_WaitPending(CMD_UW_SETOPMODE, usualSeconds) && Find();
    CTRL_Execute(CMD_UW_SETOPMODE | commandWait, rollsManual);
    return hasFound;
  }

 private:
  static constexpr double wayMm = 50;

  [[nodiscard]] bool Find() {
    AwaitSteadyTension();
    TWFlogger::Printf(ControlLog(), "FIND_DIAMETERS: EnterAutoMode done");
    if (!Measure(wayMm)) return false;

    // Media that has entered an external dryer is not pulled back.
    if (!Parm("Options.EnableExternalDryer").IsOn()) {
      const double unwinderFirst = unwinderDiameter_.GetValue(), winderFirst = winderDiameter_.GetValue();
      if (!Measure(-wayMm)) return false;
      unwinderDiameter_.SetValue((unwinderFirst + unwinderDiameter_.GetValue()) / 2);
      winderDiameter_.SetValue((winderFirst + winderDiameter_.GetValue()) / 2);
    }
    const double unwinderMm = unwinderDiameter_.GetValue();
    TWFlogger::Printf(ControlLog(), "Avg Diameters: Unwinder=%d Winder=%d",
                      plat::clamp_to_integer<int>(unwinderMm),
                      plat::clamp_to_integer<int>(winderDiameter_.GetValue()));
    const std::int32_t nearEnd = Plotter.unwinder.nearEndDiameter;
    SetMachineWarning(warningMediaNearEnd, nearEnd != 0 && unwinderMm < nearEnd);
    return true;
  }

  [[nodiscard]] bool Measure(double mm) {
    constexpr int speedPercent = 10;
    const std::int32_t winderStart = winder_.Words().position, unwinderStart = unwinder_.Words().position;
    if (!CTRL_Execute(CMD_Y_POSITION | commandWait, YCounts(mm), moveRelative, YSpeed(speedPercent))) {
      return false;
    }
    AwaitSteadyTension();
    const std::int32_t winderDelta = TurnedSince(winder_, winderStart);
    const std::int32_t unwinderDelta = TurnedSince(unwinder_, unwinderStart);
    TWFlogger::Printf(ControlLog(), "FIND_DIAMETERS: winder_delta=%d, unwinder_delta=%d", winderDelta,
                      unwinderDelta);
    ThePlotter->UpdateRollDiameters(wayMm, unwinderDelta, winderDelta);
    return true;
  }

  /// Rolls that do not come to rest are measured all the same.
  void AwaitSteadyTension() const {
    constexpr int steadyPolls = 20, pollMs = 5, limitMs = 5000;
    int steady = 0, resets = 0;
    const auto isSteady = [&] {
      const bool bothRest = winder_.Words().acknowledged != 0 && unwinder_.Words().acknowledged != 0;
      steady = bothRest ? steady + 1 : 0;
      resets += !bothRest;
      return steady >= steadyPolls;
    };
    (void)PollUntil(isSteady, pollMs, limitMs);
    TWFlogger::Printf(ControlLog(), "FIND_DIAMETERS: steady_reset_counter=%d steady_counter=%d", resets,
                      steady);
    TWFlogger::Printf(ControlLog(), "FIND_DIAMETERS: w_encoder=%d, u_encoder=%d",
                      winder_.Words().position.load(), unwinder_.Words().position.load());
  }

  /// In counts.
  [[nodiscard]] static std::int32_t TurnedSince(const MachineAxis& roll, std::int32_t start) {
    return static_cast<std::int32_t>(std::abs(roll.Words().Way(start, roll.Words().position)));
  }

  const MachineAxis winder_ = ThePlotter->WinderDrv.Axis(), unwinder_ = ThePlotter->UnwinderDrv.Axis();
  Scaler &winderDiameter_ = ThePlotter->winder.diameter, &unwinderDiameter_ = ThePlotter->unwinder.diameter;
};

}  // namespace

bool HasDrivenExternalRoll() {
  return DrivesExternalUnwinder() || DrivesExternalWinder();
}

bool IsSearchingDiameters() {
  return isSearchingDiameters;
}

void ForgetRollMode() {
  PLOTTER& plotter = *ThePlotter;
  for (RollUnit* roll :
       {&plotter.winder, &plotter.unwinder, &plotter.feeder, &plotter.extWinder, &plotter.extUnwinder}) {
    roll->EnableAutoMode = rollsManual;
  }
  automaticModeUsers = 0;
  areTried = false;
}

Result SetRollMode(const CommandArguments& arguments) {
  const int mode = arguments[0];
  if (!ModelIs(models::withRollControl) && !HasDrivenExternalRoll()) return Result::done;
  if (mode == rollsRequestAutomatic) return SearchSetPointsAnew();

  PLOTTER& plotter = *ThePlotter;
  const int mediaPresent = Plotter.media.present;
  Rolls rolls;
  if (ModelIs(models::withRollControl)) {
    rolls.AddBuiltin();
    TWFlogger::Printf(ControlLog(),
                      "Plotter.Winder.EnableAutoMode=%d,Plotter.Unwinder.EnableAutoMode=%d,Plotter.Feeder."
                      "EnableAutoMode=%d",
                      plotter.winder.EnableAutoMode.load(), plotter.unwinder.EnableAutoMode.load(),
                      plotter.feeder.EnableAutoMode.load());
  }
  if (DrivesExternalWinder()) rolls.Add(plotter.extWinder);
  bool lacksMedia = false;
  if (DrivesExternalUnwinder()) {
    if (const int direction = Plotter.extUnwinder.rollDirection; mediaPresent == 0 || direction == 0) {
      TWFlogger::Printf(ControlLog(), "CMD_UW_SETOPMODE MediaPresent:%d Direction:%d", mediaPresent,
                        direction);
      // What was asked for before the media ended must still be given back.
      if (mode != rollsManual || automaticModeUsers == 0) return Result::done;
      lacksMedia = true;
    }
    rolls.Add(plotter.extUnwinder);
  }
  if (mode != rollsManual && !CycleRuns()) return Result::failed;

  const bool areAutomatic = rolls.AreAutomatic();
  const int users = automaticModeUsers + (mode != rollsManual ? 1 : -1);
  automaticModeUsers = std::max(users, 0);
  TWFlogger::Printf(ControlLog(), "UW_OpmodeCounter:%d, status:%d, MediaPresent:%d", users, areAutomatic,
                    mediaPresent);
  if (users < 0) return Result::done;
  if (mode != rollsManual && ThreadedRollIsManual()) return rolls.SwitchTo(rollsAutomatic);
  const bool isWanted = users > 0;
  // Giving the rolls back never makes them automatic anew, even when others still want them so.
  if (isWanted == areAutomatic || (isWanted && (lacksMedia || mode == rollsManual))) return Result::done;
  return rolls.SwitchTo(isWanted ? rollsAutomatic : rollsManual);
}

Result FindRollDiameters(const CommandArguments&) {
  if (!ModelIs(models::vx4Family) || FittedRolls() != BuiltinRolls::standard) {
    return Result::done;
  }
  isSearchingDiameters = true;
  // While "PrintingON" is set, the rolls' task estimates the diameters too, and watches the dancers' limits.
  const bool wasPrinting = PrintingON.Value();
  PrintingON.Set(false);
  const bool hasFound = DiameterSearch().Run();
  PrintingON.Set(wasPrinting);
  isSearchingDiameters = false;
  return DoneIf(hasFound);
}

}  // namespace actions

void CTRL_TryAutomaticRolls(bool on) {
  using namespace actions;
  if (areTried.exchange(false) && !Begin(CMD_UW_SETOPMODE, {rollsManual})) areTried = true;  // they are busy
  if (on && !areTried) areTried = Begin(CMD_UW_SETOPMODE, {rollsAutomatic});
}
