// The automatic mode of the rolls, in which they follow the media, and the search for the rolls' diameters.

#include <algorithm>
#include <cstdlib>

#include "frameworklib/core/mandate.h"
#include "machine/commands/actions/actions.h"
#include "machine/commands/automatic_rolls.h"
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

/// How many feeds, jobs and others have asked for automatic mode, and have not given it back yet.
plat::Shared<int> automaticModeUsers;
/// True while the button of the service page is one of those who have asked for automatic mode.
plat::Shared<bool> isButtonUser;
plat::Shared<bool> isSearchingDiameters;

[[nodiscard]] bool DrivesExternalUnwinder() {
  return Parm("Options.ExternalUnwinderType").GetInt() == externalRollDriven;
}

[[nodiscard]] bool DrivesExternalWinder() {
  return Parm("Options.ExternalWinderType").GetInt() == externalRollDriven;
}

/// Returns true when an external roll carries media but is not in automatic mode. An external roll leaves
/// this mode by itself when its media ends, while the other roll stays in it. So a roll that has got new
/// media has to be put back into automatic mode. A roll carries media while its direction is known.
[[nodiscard]] bool ThreadedRollIsManual() {
  return (DrivesExternalUnwinder() && Plotter.extUnwinder.rollDirection != 0 &&
          ThePlotter->extUnwinder.EnableAutoMode == 0) ||
         (DrivesExternalWinder() && Plotter.extWinder.rollDirection != 0 &&
          ThePlotter->extWinder.EnableAutoMode == 0);
}

/// The rolls that change their mode together. The caller adds those that the machine has.
class Rolls {
 public:
  void Add(RollUnit& roll) { rolls_[count_++] = &roll; }
  /// Adds the rolls that are built into the machines with roll control.
  void AddBuiltin() {
    for (RollUnit* roll : {&ThePlotter->winder, &ThePlotter->unwinder, &ThePlotter->feeder}) Add(*roll);
  }

  /// Returns true when at least one of the rolls is asked to be in automatic mode.
  [[nodiscard]] bool AreAutomatic() const {
    return std::ranges::any_of(All(), [](const RollUnit* roll) { return roll->EnableAutoMode != 0; });
  }

  /// Asks all rolls for this mode. The rolls' task sets RollModeEvent when each of them has reached it.
  [[nodiscard]] Result SwitchTo(RollMode mode) const {
    for (RollUnit* roll : All()) roll->EnableAutoMode = static_cast<std::uint8_t>(mode);
    // The event is reset last. Otherwise the task could set it before all rolls were asked.
    RollModeEvent().reset();
    return Result::underWay;
  }

 private:
  [[nodiscard]] std::span<RollUnit* const> All() const { return std::span(rolls_).first(count_); }

  std::array<RollUnit*, 5> rolls_{};
  std::size_t count_ = 0;
};

/// Makes the built-in rolls search the set points of their dancers anew, as after a change of the media's
/// tension. Does so only on machines of the VX4 family with a standard winder, because only that winder's set
/// point depends on the tension. A machine for big rolls has another winder.
Result SearchSetPointsAnew() {
  if (!ModelIs(models::vx4Family) || Parm("Motion.Winder.Type").GetInt() != standardRollType ||
      FittedRolls() == BuiltinRolls::bigRoll) {
    return Result::done;
  }
  if (!CycleRuns()) return Result::failed;
  Rolls rolls;
  rolls.AddBuiltin();
  // With this request each roll searches its set point before it follows its dancer.
  return rolls.SwitchTo(rollsRequestAutomatic);
}

/// Measures the diameters of unwinder and winder: moves the belt by a known distance, and sees how far the
/// rolls turn meanwhile.
class DiameterSearch {
 public:
  /// Returns false when the belt or a roll has failed. The rolls are back in manual mode afterwards, unless
  /// somebody else wants them automatic.
  [[nodiscard]] bool Run() {
    TWFlogger::Printf(ControlLog(), "FIND_DIAMETERS: EnterAutoMode");
    const AutomaticRolls rolls;
    return rolls.Follow() && Find();
  }

 private:
  static constexpr double wayMm = 50;  ///< how far the belt moves for one measurement

  /// Measures both diameters while the belt moves forward, and again while it moves back, and stores the
  /// means. With an external dryer the belt moves only forward. Then warns if the media nears its end.
  [[nodiscard]] bool Find() {
    AwaitSteadyTension();
    TWFlogger::Printf(ControlLog(), "FIND_DIAMETERS: EnterAutoMode done");
    if (!Measure(wayMm)) return false;

    // Media that has entered an external dryer must not be pulled back, so there one measurement has to do.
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

  /// Moves the belt by `mm`, and estimates both diameters from that. A negative `mm` moves it back. Returns
  /// false when the belt has failed.
  [[nodiscard]] bool Measure(double mm) {
    constexpr int speedPercent = 10;  // of the belt's highest speed
    const std::int32_t winderStart = winder_.Words().position, unwinderStart = unwinder_.Words().position;
    if (!CTRL_Execute(CMD_Y_POSITION | commandWait, YCounts(mm), moveRelative, YSpeed(speedPercent))) {
      return false;
    }
    AwaitSteadyTension();
    const std::int32_t winderDelta = TurnedSince(winder_, winderStart);
    const std::int32_t unwinderDelta = TurnedSince(unwinder_, unwinderStart);
    TWFlogger::Printf(ControlLog(), "FIND_DIAMETERS: winder_delta=%d, unwinder_delta=%d", winderDelta,
                      unwinderDelta);
    // Like the counts, the length has no sign, whatever the direction.
    ThePlotter->UpdateRollDiameters(wayMm, unwinderDelta, winderDelta);
    return true;
  }

  /// Waits until both rolls have stood still for 100 ms, because their dancers have then settled. Rolls that
  /// don't come to rest within 5 seconds are measured all the same.
  void AwaitSteadyTension() const {
    constexpr int steadyPolls = 20, pollMs = 5, limitMs = 5000;
    int steady = 0, resets = 0;
    // The rolls are jogged in automatic mode. In a jog `acknowledged` means that the motor stands.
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

  /// Returns how far the roll has turned since its position was `start`, in encoder counts. The result is
  /// never negative.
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

bool AskForAutomaticRolls() {
  constexpr int tries = 3;
  for (int i = 1;; ++i) {
    // Somebody who has just moved the belt may still be giving the rolls back.
    CTRL_WaitForOthers(CMD_UW_SETOPMODE, usualSeconds);
    if (Begin(CMD_UW_SETOPMODE, {rollsAutomatic})) return true;
    // The request is rejected when several threads have waited for the same change of mode, and another one
    // was faster. So it is repeated, unless a stop has come or the operator no longer wants the motion.
    if (i == tries || ErrorEvent().is_set() || !TWFmandate::Current().Holds()) return false;
  }
}

void ForgetRollMode() {
  PLOTTER& plotter = *ThePlotter;
  for (RollUnit* roll :
       {&plotter.winder, &plotter.unwinder, &plotter.feeder, &plotter.extWinder, &plotter.extUnwinder}) {
    roll->EnableAutoMode = rollsManual;
  }
  automaticModeUsers = 0;
  isButtonUser = false;
}

/// Asks for the rolls' automatic mode (`rollsAutomatic`), or gives it back (`rollsManual`). Feeds, jobs and
/// others do so independently of each other. So the rolls become automatic with the first request, and manual
/// when the last one is given back. `rollsRequestAutomatic` makes the rolls search their set points anew, and
/// does not count as a request.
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
    // An external unwinder cannot follow the belt without media, or while its direction is not known (0). So
    // no roll becomes automatic then.
    if (const int direction = Plotter.extUnwinder.rollDirection; mediaPresent == 0 || direction == 0) {
      TWFlogger::Printf(ControlLog(), "CMD_UW_SETOPMODE MediaPresent:%d Direction:%d", mediaPresent,
                        direction);
      // But whoever asked for automatic mode before the media ended still has to give it back.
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
  if (users < 0) return Result::done;  // more was given back than was asked for
  // An external roll leaves automatic mode when its media ends. Once the roll carries media again, the next
  // request brings it back. For rolls that are still in automatic mode the request changes nothing.
  if (mode != rollsManual && ThreadedRollIsManual()) return rolls.SwitchTo(rollsAutomatic);
  const bool isWanted = users > 0;
  // Giving the rolls back never makes them automatic, even when others still want that. `lacksMedia` is true
  // only while the rolls are given back, so it adds nothing to the condition.
  const bool mayBecomeAutomatic = !lacksMedia && mode != rollsManual;
  if (isWanted == areAutomatic || (isWanted && !mayBecomeAutomatic)) return Result::done;
  return rolls.SwitchTo(isWanted ? rollsAutomatic : rollsManual);
}

Result FindRollDiameters(const CommandArguments&) {
  if (!ModelIs(models::vx4Family) || FittedRolls() != BuiltinRolls::standard) {
    return Result::done;
  }
  // The search would measure too much while the belt still runs, and nobody could stop the feed meanwhile
  // (see FeedMedia). So a feed ends first.
  if (MediaIsFed() && !CTRL_Execute(CMD_MEDIA_FEED | commandWait, feedingStopped)) return Result::failed;
  isSearchingDiameters = true;
  // While "PrintingON" is set, the rolls' task estimates the diameters too, and watches the dancers' limits.
  // So "PrintingON" is off during the search.
  const bool wasPrinting = PrintingON.Value();
  PrintingON.Set(false);
  const bool hasFound = DiameterSearch().Run();
  PrintingON.Set(wasPrinting);
  isSearchingDiameters = false;
  return DoneIf(hasFound);
}

}  // namespace actions

void CTRL_SetTestModeOfRolls(bool on) {
  using namespace actions;
  // The button first gives back what it has asked for, so that it counts only once when it asks again. Giving
  // back fails while the rolls are changing their mode, and the button then stays a user.
  if (isButtonUser.exchange(false) && !Begin(CMD_UW_SETOPMODE, {rollsManual})) isButtonUser = true;
  if (on && !isButtonUser) isButtonUser = Begin(CMD_UW_SETOPMODE, {rollsAutomatic});
}
