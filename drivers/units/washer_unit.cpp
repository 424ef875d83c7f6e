#include "drivers/units/washer_unit.h"

#include <algorithm>
#include <mutex>
#include <utility>

#include "drivers/controllers/impact67.h"
#include "drivers/drives/m200.h"
#include "drivers/reverse_motion.h"
#include "frameworklib/core/app.h"
#include "model/codes/error_flags.h"
#include "model/words/plotter_words.h"

namespace {

auto& words = Plotter.washer;

constexpr int drawerOut = 1;                          // a sub-code of errorDriver for the axis `raise`
constexpr int frontSwitchOff = 1, rearSwitchOff = 2;  // sub-codes of errorDriver for the axis `brushes`

constexpr int waterPeriodMs = 60'000;   // the time in which a water valve opens and closes once
constexpr int longestSinkingMs = 2000;  // the time that the drawer or the blade may need to sink

/// Returns the speed of the brushes' motor in rpm.
std::int32_t BrushSpeed() {
  constexpr int fullSpeed = 2815;
  return words.brushSpeed * fullSpeed / 100;
}

/// Returns true while a service technician is logged in.
bool IsServiceLoggedIn() {
  return TheApp->login.with([](const TWFlogin& login) { return login.userLevel >= levelTWAdministrator; });
}

}  // namespace

WasherUnit::WasherUnit(std::string_view name, int id, TWFdrvPtr belt)
    : CompositeDriver(name, id),
      belt_(std::move(belt)),
      control_(AddPart(IMPACT67::Create("Washer Control", 107, "tarn_iob:1->can0:7"))),
      motor_(AddPart(M200::Create("Washer Motor", 106, "tarn_iob:1->can0:6"))) {
  emergency_.SetOffDelay(longestSinkingMs);
  // These outputs may still be set from before a restart of the machine. Nothing may move because of that.
  for (TWFflag* const valve :
       {&words.WasherRaiseOutput, &words.BladeRaiseOutput, &words.BladeRotateOutput, &words.bladeUnlock}) {
    *valve = 0;
  }
  // This driver serves the requests to three of its axes. Those to `brushes` go to the brushes' inverter.
  UseAxis(whole);
  UseAxis(raise, "Raise");
  UseAxis(blade, "Blade");
  axes[brushes].name = "Brushes";
  ForwardAxis(brushes, motor_, 0);
  motor_->SetConfig("ConfigFile", {"DeviceConfigs/VXKR8-Ws-06.ccr"});

  control_->BindDigitalOutNamed(1, words.WasherRaiseOutput, "Washer move up");
  control_->BindDigitalOutNamed(2, words.BladeRaiseOutput, "Blade up");
  control_->BindDigitalOutNamed(3, water1_.isOpen, "Water 1");
  control_->BindDigitalOutNamed(4, words.antiFoamPump, "Antifoam");
  control_->BindDigitalOutNamed(5, words.BladeRotateOutput, "Blade rot");
  control_->BindDigitalOutNamed(6, words.bladeUnlock, "Blade unlock");
  control_->BindDigitalOutNamed(7, water2_.isOpen, "Water 2");
  control_->BindDigitalInNamed(1, words.BladeUpInput, "Blade up");
  control_->BindDigitalInNamed(2, words.BladeRotDownInput, "Blade rot.down");
  control_->BindDigitalInNamed(3, words.beltSpeedLess, "Belt speed less");
  control_->BindDigitalInNamed(4, words.beltMove, "Belt move");
  control_->BindDigitalInNamed(5, words.WasherUpInput, "Washer up");
  control_->BindDigitalInNamed(6, words.BladeRotUpInput, "Blade rot.up");
  control_->BindDigitalInNamed(7, words.beltSpeedMore, "Belt speed more");
  control_->BindDigitalInNamed(8, words.WasherInInput, "In position");
  motor_->BindDigitalInNamed(1, front_.isClosed, "TS Front");
  motor_->BindDigitalInNamed(2, rear_.isClosed, "TS Rear");

  // The errors of the first three rows are not raised at present.
  static constexpr std::pair<Axis, TWFerrorRow> errorRows[] = {
      {blade, {0, "$u|<Blade motion error>", errorContinueButton}},
      {blade, {1, "$u|<Blade in wrong position>|<Should be rotated up>", errorContinueButton}},
      {blade, {2, "$u|<Blade in wrong position>|<Should be rotated down>", errorContinueButton}},
      {blade, {WasherBlade::fallTimeout, "$u|<Blade motion error>|<Fall timeout>", errorContinueButton}},
      {blade, {WasherBlade::raiseTimeout, "$u|<Blade motion error>|<Raise timeout>", errorContinueButton}},
      {blade, {WasherBlade::turnDownTimeout, "$u|<Blade motion error>|<Turn down timeout>", errorPauses}},
      {blade, {WasherBlade::turnUpTimeout, "$u|<Blade  motion error>|<Turn up timeout>", errorPauses}},
      {raise, {drawerOut, "$u|<Drawer out of position>", errorContinueButton}},
      {brushes, {frontSwitchOff, "$u|<Front brush>|<Thermal switch off>", errorPauses}},
      {brushes, {rearSwitchOff, "$u|<Rear brush>|<Thermal switch off>", errorPauses}},
  };
  for (const auto& [axis, row] : errorRows) {
    ERR_RegisterAxis1(this, axis, errorDriver, row.subCode, row.text, row.flags);
  }
}

// Questions

bool WasherUnit::GetInfo(std::string_view name, TWFvalues arguments, TWFanswer& answer) {
  static constexpr InfoKey keys[] = {
      {infoErrorMessage, [](WasherUnit& self, TWFanswer& out) { return Tell(out, self.ErrorMessage()); }},
      {infoWarningMessage, [](WasherUnit& self, TWFanswer& out) { return Tell(out, self.WarningMessage()); }},
  };
  return Answer(keys, name, arguments, answer).value_or(false);
}

TWFdrv* WasherUnit::PartThatIsNotReady() const {
  if (!IsReady(*control_)) return control_.get();
  return !IsReady(*motor_) ? motor_.get() : nullptr;
}

std::string WasherUnit::ErrorMessage() const {
  if (TWFdrv* const part = PartThatIsNotReady()) return MessageOf(*part, infoErrorMessage);
  const bool isFrontOff = front_.isClosed == 0, isRearOff = rear_.isClosed == 0;
  if (isFrontOff) return isRearOff ? "brushes thermal switch off" : "front brush thermal switch off";
  return isRearOff ? "rear brush thermal switch off" : "";
}

std::string WasherUnit::WarningMessage() const {
  if (TWFdrv* const part = PartThatIsNotReady()) return MessageOf(*part, infoWarningMessage);
  return words.WasherInInput == 0 ? "drawer out of position!" : "";
}

// Requests

/// Turns or stops the brushes of the belt washer, when `axis` is `brushes`. This axis stands for that of the
/// brushes' inverter.
void WasherUnit::Jog(int axis, bool on, int direction, std::int32_t speed, std::int32_t acc,
                     std::int32_t dec) {
  if (axis != brushes || !on) return TWFdrv::Jog(axis, on, direction, speed, acc, dec);
  // TWFdrv::Jog would pass the request on to the inverter as it is. But when the caller leaves a value out
  // (keepValue), the value of this driver's axis has to count, not that of the inverter.
  const TWFaxis& own = axes[brushes];
  motor_->Jog(true, GivenOr(direction, own.jogDirection), GivenOr(speed, own.jogSpeed),
              GivenOr(acc, own.jogAcc), GivenOr(dec, own.jogDec));
}

/// Requests a move of the belt washer. With the axis `whole` its drawer is raised or lowered, and with the
/// axis `blade` its blade is cleaned.
bool WasherUnit::Move(int axis, int mode, std::int32_t target, std::int32_t speed, std::int32_t acc,
                      std::int32_t dec, std::int32_t extra) {
  // The next stop ends the mandate that is noted here, and the cycle then ends the blade's move.
  if (axis == blade) bladeMandate_.set(TWFmandate::Current());
  if (axis != whole) return TWFdrv::Move(axis, mode, target, speed, acc, dec, extra);
  // The axis `raise` makes the move of the drawer. The request to `whole` only keeps its callers waiting,
  // until EndRaise lets them go.
  const std::scoped_lock lock(moveMutex_);
  // A move under way is not replaced, so a new one is refused, and so is `moveStop`. A caller who wants to
  // end the move early calls Abandon. A drawer on its way up then goes back down.
  if (IsMoving(raise)) return false;
  raiseMandate_.set(TWFmandate::Current());
  // `moveStop` begins no move. So no call of EndRaise would follow, and a request to `whole` would keep its
  // callers waiting.
  if (mode != moveStop) RequestOwn(whole);
  return TWFdrv::Move(raise, mode, target, speed, acc, dec, extra);
}

void WasherUnit::Abandon(int axis) {
  const std::scoped_lock lock(moveMutex_);
  // `raise` comes first. Otherwise the cycle could begin the move of `raise` when the request to `whole` has
  // ended already.
  if (axis == whole) TWFdrv::Abandon(raise);
  TWFdrv::Abandon(axis);
}

std::optional<TWFdrv::Request> WasherUnit::NextOf(Axis axis, TWFmotion motion) {
  const std::optional<Request> next = NextRequest(axis);
  if (!next || next->motion == motion) return next;
  Refuse(axis, *next);
  return std::nullopt;
}

// The cycle

/// Does one cycle's work of the belt washer: raises and lowers its drawer, cleans its blade, and controls
/// water and brushes.
void WasherUnit::Process() {
  WatchDrawer();
  LeaveBeltThatRunsBack();
  emergency_.Write(Plotter.emergencyHalt);
  KeepDownWhatHasSunk();
  // A request to the axis `whole` only keeps its caller waiting while the axis `raise` moves the drawer, and
  // StepRaise serves it. NextOf ends such a request when its caller has given it up. That must not happen
  // before `raise` has ended its move: until then the drawer may touch the belt, so whoever waits for the
  // washer has to go on waiting.
  if (raise_.Is(RaiseState::idle)) std::ignore = NextOf(whole, TWFmotion::own);
  StepRaise();
  StepBlade();
  ControlWater();
  HaltBrushes();
  ServeBrushRequests();
  FollowBrushStop();
  WatchBrushes();
  axes[whole].ready = PartThatIsNotReady() == nullptr && AreBrushesCool();
  // While the drawer is out, the safety controller enables the washer only for the service.
  words.enable = words.WasherInInput != 0 || IsServiceLoggedIn();
}

void WasherUnit::WatchDrawer() {
  const bool isIn = words.WasherInInput != 0, wasIn = std::exchange(wasDrawerIn_, isIn);
  if (isIn) return;
  // The brushes of a washer that is down can turn as well, because somebody may have lowered it on the page
  // for diagnostics without stopping them.
  const bool isRaised = words.WasherRaiseOutput != 0;
  if (wasIn || isRaised) RunBrushes(false);
  if (!isRaised) return;
  Log(logAlways, "drawer out of position!");
  words.WasherRaiseOutput = 0;
  // Without this error, a move up that is under way would end as if the washer had arrived: the output is 0
  // now, so it agrees with the sensor, which does not see the washer up yet.
  if (raise_.Is(RaiseState::run) && raiseRequest_.target != 0) SetAxisError(raise, errorDriver, drawerOut);
}

// Up and down

void WasherUnit::LeaveBeltThatRunsBack() {
  // A washer that is on its way is left to StepRaise.
  if (!raise_.Is(RaiseState::idle) || words.WasherRaiseOutput == 0 || !GoesInReverse(belt_.get(), 0)) return;
  raiseRequest_ = {};  // this stands for a move down for which nobody waits
  wholeTicket_ = 0;
  isTurnedBack_ = false;
  RunBrushes(false);
  StopWashing();
  words.WasherRaiseOutput = 0;
  raise_.Go(RaiseState::run);
}

/// An emergency may cut the supply of the valve that raises the drawer. A drawer that has sunk must not rise
/// by itself when the supply comes back.
void WasherUnit::KeepDownWhatHasSunk() {
  const bool isOnItsWay = raise_.Is(RaiseState::run);
  if (!isOnItsWay && emergency_.Read() != 0 && words.WasherUpInput == 0) words.WasherRaiseOutput = 0;
}

void WasherUnit::StepRaise() {
  constexpr int drainMs = 3000;  // for the water to run off before the washer goes down
  switch (raise_.Get()) {
    case RaiseState::idle:
      if (const auto next = NextOf(raise, TWFmotion::move)) {
        raiseRequest_ = *next;
        // If this move was asked of the axis `whole`, the request to `whole` keeps the caller waiting.
        // Otherwise this ticket is 0.
        wholeTicket_ = CurrentRequest(whole, TWFmotion::own).ticket;
        isTurnedBack_ = false;
        next->target != 0 ? BeginRaise() : BeginLowering();
      }
      return;
    case RaiseState::wait:
      if (!raise_.HasLasted(drainMs) && !GoesInReverse(belt_.get(), 0)) return;
      words.WasherRaiseOutput = 0;
      return raise_.Go(RaiseState::run);
    case RaiseState::run:
      return WaitForArrival();
    case RaiseState::done:
      if (raiseRequest_.target != 0 && words.WasherUpInput != 0) {
        // The washer has arrived at the belt, and begins to wash.
        if (words.brushStop == 0) RunBrushes(true);
        isWashing_ = true;
      }
      return EndRaise();
  }
}

bool WasherUnit::MayRise() const {
  return raiseMandate_.get().Holds() && !GoesInReverse(belt_.get(), 0);
}

void WasherUnit::BeginRaise() {
  // A stop may have come while this move waited for the end of the last one, or the belt may run back.
  // Abandon makes the move fail.
  if (!MayRise()) {
    Abandon(whole);
    return EndRaise();
  }
  if (words.WasherInInput == 0) {
    SetAxisError(raise, errorDriver, drawerOut);
    return EndRaise();
  }
  words.WasherRaiseOutput = 1;
  raise_.Go(RaiseState::run);
}

void WasherUnit::BeginLowering() {
  RunBrushes(false);
  // `brushStop` is set at the end of a feed, in a pause and in an emergency. ControlWater then opens no valve
  // for the washing, so the washer goes down at once, and ServeBrushRequests ends its washing. Otherwise the
  // washing ends here, and the water has to run off first.
  if (words.brushStop == 0) {
    StopWashing();
    return raise_.Go(RaiseState::wait);
  }
  words.WasherRaiseOutput = 0;
  raise_.Go(RaiseState::run);
}

void WasherUnit::WaitForArrival() {
  constexpr int longestMs = 10'000;
  // When this move was given up, somebody may already have asked for the next one. IsMoving and MayRise then
  // speak of the next move, and tell nothing about this one.
  const bool isNewest = CurrentRequest(raise, TWFmotion::move).ticket == raiseRequest_.ticket;
  // A stop ends a move up, as if its caller had given it up, and so does a belt that begins to run back.
  if (isNewest && raiseRequest_.target != 0 && !MayRise()) Abandon(whole);
  // A washer whose move up was given up goes back down. TurnBack also changes the target, so from then on
  // this is a move down.
  if (raiseRequest_.target != 0 && !(isNewest && IsMoving(raise))) TurnBack();

  const bool isLate = raise_.HasLasted(longestMs);
  if (isLate) {
    SetAxisError(raise, errorMoveTimeout);
    // A washer that is blocked must not rise when somebody frees it.
    words.WasherRaiseOutput = 0;
  }
  // The sensor only tells whether the washer is up. So a washer that was turned back half-way gets the time
  // that it may need to sink.
  const bool mayStillSink = isTurnedBack_ && !raise_.HasLasted(longestSinkingMs);
  if (isLate || (words.WasherUpInput == words.WasherRaiseOutput && !mayStillSink)) {
    raise_.Go(RaiseState::done);
  }
}

void WasherUnit::TurnBack() {
  words.WasherRaiseOutput = 0;
  raiseRequest_.target = 0;
  isTurnedBack_ = true;
  raise_.ResetTimer();
}

void WasherUnit::EndRaise() {
  // `raise` ends first. Whoever waits for `whole` may at once ask for a new move, which is refused while
  // `raise` moves.
  const int code = axes[raise].errorCode;
  Finish(raise, raiseRequest_.ticket);
  if (code != 0) StoreError(whole, code);
  if (wholeTicket_ != 0) Finish(whole, wholeTicket_);
  raise_.Go(RaiseState::idle);
}

void WasherUnit::StepBlade() {
  const bool isBeltBusy = belt_ != nullptr && belt_->IsBusy(0);
  // A blade that a stop has left where it was is brought up when the belt begins to move.
  if (!std::exchange(isBeltBusy_, isBeltBusy) && isBeltBusy) blade_.RiseAgain();
  const bool isStopped = Plotter.emergencyHalt != 0 || !bladeMandate_.get().Holds();
  // `emergency_` stays on for a while after an emergency, because the blade may still fall then.
  blade_.Step(blade_.IsAtRest() ? NextOf(blade, TWFmotion::move) : std::nullopt, isStopped,
              emergency_.Read() != 0);
}

// Water

void WasherUnit::WaterValve::Restart(int openMs) {
  isOpen = openMs != 0;
  timer.Reset();
}

void WasherUnit::WaterValve::Cycle(int openMs) {
  if (timer.Tick(isOpen != 0 ? openMs : waterPeriodMs - openMs)) isOpen = isOpen == 0 && openMs != 0;
}

void WasherUnit::ControlWater() {
  if (!isWashing_) hasWaterBegun_ = false;
  const int flow = words.waterFlow;
  const bool isByHand = words.water1 != 0 || words.water2 != 0;
  const bool isWanted = isWashing_ && words.brushStop == 0 && flow != 0 && words.WasherUpInput != 0;
  // SetWaterByHand closes each valve that nobody has opened by hand.
  if (isByHand || !isWanted) return SetWaterByHand();

  // Each 10 % of the flow open a valve for a fifth of the period. Up to 50 % this is the first valve. Above
  // 50 % the second valve opens as well, while the first one closes for only one cycle in each period:
  // WaterValve::Cycle closes a valve at the end of its time, even if this time is the whole period.
  constexpr int steps = 5, stepMs = waterPeriodMs / steps;
  const int firstMs = std::clamp(flow / 10, 1, steps) * stepMs;
  const int secondMs = std::clamp((flow - 50) / 10, 0, steps) * stepMs;
  if (!std::exchange(hasWaterBegun_, true)) {
    water1_.Restart(firstMs);
    water2_.Restart(secondMs);
  }
  water1_.Cycle(firstMs);
  water2_.Cycle(secondMs);
}

void WasherUnit::StopWashing() {
  isWashing_ = false;
  SetWaterByHand();
}

void WasherUnit::SetWaterByHand() {
  water1_.isOpen = words.water1.load();
  water2_.isOpen = words.water2.load();
}

// Brushes

void WasherUnit::RunBrushes(bool on) {
  Jog(brushes, on, directionReverse, BrushSpeed(), keepValue, keepValue);
}

void WasherUnit::HaltBrushes() {
  // This function sets `brushStop`, and while this word is set, a running belt starts the brushes of a raised
  // washer (see FollowBrushStop). A belt that is only slowing down after the emergency must not start them,
  // so the halt lasts until the belt stands.
  const bool isHalted = Plotter.emergencyHalt != 0 || (isHalted_ && belt_ != nullptr && belt_->IsBusy(0));
  const bool wasHalted = std::exchange(isHalted_, isHalted);
  // The words are reset once more in the cycle after the halt, because FollowBrushStop may have asked for the
  // brushes in the last cycle of the halt.
  if (!wasHalted && !isHalted) return;
  words.brushes = 0;
  words.brushStop = 1;  // a later feed or advance clears this word
  wantsBrushStart_ = false;
  if (motor_->IsBusy(0) || IsJogging(brushes)) RunBrushes(false);
}

void WasherUnit::ServeBrushRequests() {
  // A stop switches off brushes that were switched on by hand. Before they are switched on, each cycle takes
  // a new mandate. After that, the next stop ends the mandate.
  if (words.brushes == 0) brushMandate_ = {};
  if (!brushMandate_.Holds()) words.brushes = 0;
  const bool areByHand = words.brushes != 0, wereByHand = std::exchange(wereBrushesByHand_, areByHand);
  // FollowBrushStop may have set `wantsBrushStart_` in an earlier cycle, and a start stays wanted while the
  // brushes turn already. When the washer goes down or its drawer is out, the start is forgotten. Otherwise
  // it would turn the brushes again as soon as they have come to rest.
  if (IsBeingLowered() || words.WasherInInput == 0) wantsBrushStart_ = false;
  if (areByHand) return RunBrushes(AreBrushesCool());
  // Brushes that were switched off by hand stop, unless the washer needs them.
  const bool washerNeedsThem = isWashing_ && words.WasherUpInput != 0;
  if (wereByHand && !washerNeedsThem) RunBrushes(false);
  if (wantsBrushStart_ && !IsJogging(brushes)) {
    RunBrushes(AreBrushesCool());
    wantsBrushStart_ = false;
  }
  // A wanted stop waits until the belt has ended its move, such as an advance in a job. But it does not wait
  // for the end of a feed that the operator has started. Such a feed is a jog, so IsMoving is false then.
  // While the word `brushStop` is set and the belt stands, FollowBrushStop wants a stop in every cycle. The
  // stop then also takes back a start that the lines above have just asked for, before the inverter's driver
  // has seen it.
  if (wantsBrushStop_ && (belt_ == nullptr || !belt_->IsMoving(0))) {
    StopWashing();
    RunBrushes(false);
    wantsBrushStop_ = false;
  }
}

void WasherUnit::FollowBrushStop() {
  const std::uint8_t stop = words.brushStop;
  const bool isUp = words.WasherUpInput != 0;
  if (std::exchange(lastBrushStop_, stop) != stop) {
    Log(logAlways, "pause status changed (%d)", stop);
    // When the word is set, the brushes stop as soon as the belt has ended its advance. When the word is
    // cleared, a washer that is up begins to wash again.
    if (stop != 0) wantsBrushStop_ = true;
    if (stop == 0 && isUp) isWashing_ = wantsBrushStart_ = true;
  } else if (stop != 0 && (belt_ == nullptr || !belt_->IsBusy(0))) {
    // While the word is set, the brushes stop when the belt stands.
    wantsBrushStop_ = true;
  } else if (stop != 0 && isUp) {
    // While the word is set, the brushes turn when the belt runs. A stop that is wanted already stays wanted:
    // ServeBrushRequests stops the brushes when the belt has ended its advance.
    wantsBrushStart_ = true;
  } else if (words.status == 0) {
    // A washer that is switched off goes down, and BeginLowering has stopped its brushes. So a stop that is
    // still wanted is dropped. Otherwise it could end the next washing.
    wantsBrushStop_ = false;
  }
}

void WasherUnit::WatchBrushes() {
  const bool isBusy = motor_->IsBusy(0);
  if (isBusy && AreBrushesCool()) {
    // The running brushes follow a change of the set speed.
    motor_->axes[0].jogSpeed = BrushSpeed();
  } else if (isBusy) {
    RunBrushes(false);
  }
  // `isBusy` is true while the brushes are asked to turn, and `turns` also while they slow down after that.
  const bool turns = isBusy || motor_->IsJogging(0);
  // A thermal switch opens when its brush is too hot. An open switch raises its error once, and then not
  // again until it has closed or the brushes stand.
  const auto watch = [&](ThermalSwitch& contact, int subCode) {
    if (contact.isClosed != 0 || !turns) {
      contact.wasRaised = false;
    } else if (isBusy && !std::exchange(contact.wasRaised, true)) {
      SetAxisError(brushes, errorDriver, subCode);
    }
  };
  watch(front_, frontSwitchOff);
  watch(rear_, rearSwitchOff);
}
