#include "drivers/units/washer_unit.h"

#include <algorithm>
#include <mutex>
#include <utility>

#include "drivers/controllers/impact67.h"
#include "drivers/drives/m200.h"
#include "frameworklib/core/app.h"
#include "model/codes/error_flags.h"
#include "model/words/plotter_words.h"

namespace {

auto& words = Plotter.washer;

// Sub-codes of the axes `raise` and `brushes`.
constexpr int drawerOut = 1;
constexpr int frontSwitchOff = 1, rearSwitchOff = 2;

constexpr int waterPeriodMs = 60'000;
constexpr int longestSinkingMs = 2000;

/// Rpm.
std::int32_t BrushSpeed() {
  constexpr int fullSpeed = 2815;
  return words.brushSpeed * fullSpeed / 100;
}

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
  // What was asked before the machine's last stop is not done now.
  for (TWFflag* const valve :
       {&words.WasherRaiseOutput, &words.BladeRaiseOutput, &words.BladeRotateOutput, &words.bladeUnlock}) {
    *valve = 0;
  }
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

void WasherUnit::Jog(int axis, bool on, int direction, std::int32_t speed, std::int32_t acc,
                     std::int32_t dec) {
  if (axis != brushes || !on) return TWFdrv::Jog(axis, on, direction, speed, acc, dec);
  const TWFaxis& own = axes[brushes];
  motor_->Jog(true, GivenOr(direction, own.jogDirection), GivenOr(speed, own.jogSpeed),
              GivenOr(acc, own.jogAcc), GivenOr(dec, own.jogDec));
}

bool WasherUnit::Move(int axis, int mode, std::int32_t target, std::int32_t speed, std::int32_t acc,
                      std::int32_t dec, std::int32_t extra) {
  if (axis == blade) bladeMandate_.set(TWFmandate::Current());
  if (axis != whole) return TWFdrv::Move(axis, mode, target, speed, acc, dec, extra);
  const std::scoped_lock lock(moveMutex_);
  if (IsMoving(raise)) return false;
  raiseMandate_.set(TWFmandate::Current());
  if (mode != moveStop) RequestOwn(whole);
  return TWFdrv::Move(raise, mode, target, speed, acc, dec, extra);
}

void WasherUnit::Abandon(int axis) {
  const std::scoped_lock lock(moveMutex_);
  // First `raise`: the cycle must not begin its move when the request to `whole` has ended already.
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

void WasherUnit::Process() {
  WatchDrawer();
  emergency_.Write(Plotter.emergencyHalt);
  KeepDownWhatHasSunk();
  // A request to `whole` ends with the move of `raise`, even when both were given up: until then the drawer
  // may touch the belt.
  if (raise_.Is(RaiseState::idle)) std::ignore = NextOf(whole, TWFmotion::own);
  StepRaise();
  StepBlade();
  ControlWater();
  HaltBrushes();
  ServeBrushRequests();
  FollowBrushStop();
  WatchBrushes();
  axes[whole].ready = PartThatIsNotReady() == nullptr && AreBrushesCool();
  words.enable = words.WasherInInput != 0 || IsServiceLoggedIn();
}

void WasherUnit::WatchDrawer() {
  if (words.WasherRaiseOutput == 0 || words.WasherInInput != 0) return;
  Log(logAlways, "drawer out of position!");
  words.WasherRaiseOutput = 0;
  RunBrushes(false);
  // Without an error the move up would now end as if the drawer had arrived.
  if (raise_.Is(RaiseState::run) && raiseRequest_.target != 0) SetAxisError(raise, errorDriver, drawerOut);
}

// Up and down

/// An emergency may have cut the supply of the valve that raises the drawer. A drawer that has sunk must not
/// rise when the supply comes back.
void WasherUnit::KeepDownWhatHasSunk() {
  const bool isOnItsWay = raise_.Is(RaiseState::run);
  if (!isOnItsWay && emergency_.Read() != 0 && words.WasherUpInput == 0) words.WasherRaiseOutput = 0;
}

void WasherUnit::StepRaise() {
  constexpr int drainMs = 3000;
  switch (raise_.Get()) {
    case RaiseState::idle:
      if (const auto next = NextOf(raise, TWFmotion::move)) {
        raiseRequest_ = *next;
        wholeTicket_ = CurrentRequest(whole, TWFmotion::own).ticket;
        isTurnedBack_ = false;
        next->target != 0 ? BeginRaise() : BeginLowering();
      }
      return;
    case RaiseState::wait:
      if (!raise_.HasLasted(drainMs)) return;
      words.WasherRaiseOutput = 0;
      return raise_.Go(RaiseState::run);
    case RaiseState::run:
      return WaitForArrival();
    case RaiseState::done:
      if (raiseRequest_.target != 0 && words.WasherUpInput != 0) {
        if (words.brushStop == 0) RunBrushes(true);
        isWashing_ = true;
      }
      return EndRaise();
  }
}

void WasherUnit::BeginRaise() {
  if (!raiseMandate_.get().Holds()) {  // a stop came while it waited for the end of the last move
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
  if (words.brushStop == 0) {
    StopWashing();
    return raise_.Go(RaiseState::wait);
  }
  words.WasherRaiseOutput = 0;
  raise_.Go(RaiseState::run);
}

void WasherUnit::WaitForArrival() {
  constexpr int longestMs = 10'000;
  // Once this move is given up, somebody may have asked for the next one already.
  const bool isNewest = CurrentRequest(raise, TWFmotion::move).ticket == raiseRequest_.ticket;
  if (isNewest && raiseRequest_.target != 0 && !raiseMandate_.get().Holds()) Abandon(whole);
  if (raiseRequest_.target != 0 && !(isNewest && IsMoving(raise))) TurnBack();

  const bool isLate = raise_.HasLasted(longestMs);
  if (isLate) {
    SetAxisError(raise, errorMoveTimeout);
    words.WasherRaiseOutput = 0;  // a drawer that was held back must not rise when somebody frees it
  }
  // The sensor tells nothing of a drawer that sinks without having been up.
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
  // First `raise`: whoever waits for `whole` may ask for a new move at once, which is refused while `raise`
  // moves.
  const int code = axes[raise].errorCode;
  Finish(raise, raiseRequest_.ticket);
  if (code != 0) StoreError(whole, code);
  if (wholeTicket_ != 0) Finish(whole, wholeTicket_);
  raise_.Go(RaiseState::idle);
}

void WasherUnit::StepBlade() {
  const bool isBeltBusy = belt_ != nullptr && belt_->IsBusy(0);
  if (!std::exchange(isBeltBusy_, isBeltBusy) && isBeltBusy) blade_.RiseAgain();
  const bool isStopped = Plotter.emergencyHalt != 0 || !bladeMandate_.get().Holds();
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
  if (isByHand || !isWanted) return SetWaterByHand();

  // Each 10 % are a fifth of the period: up to 50 % of the first valve, from there on of the second.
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
  // After the emergency the belt may still run out, and the brushes would turn with it.
  const bool isHalted = Plotter.emergencyHalt != 0 || (isHalted_ && belt_ != nullptr && belt_->IsBusy(0));
  if (!std::exchange(isHalted_, isHalted) && !isHalted) return;
  words.brushes = 0;
  words.brushStop = 1;  // the next feed or job takes it back
  wantsBrushStart_ = false;
  if (motor_->IsBusy(0) || IsJogging(brushes)) RunBrushes(false);
}

void WasherUnit::ServeBrushRequests() {
  if (words.brushes == 0) brushMandate_ = {};
  if (!brushMandate_.Holds()) words.brushes = 0;
  const bool areByHand = words.brushes != 0, wereByHand = std::exchange(wereBrushesByHand_, areByHand);
  if (areByHand) return RunBrushes(AreBrushesCool());
  const bool isWashingUp = isWashing_ && words.WasherUpInput != 0;
  if (wereByHand && !isWashingUp) RunBrushes(false);
  if (IsBeingLowered()) wantsBrushStart_ = false;
  if (wantsBrushStart_ && !IsJogging(brushes)) {
    RunBrushes(AreBrushesCool());
    wantsBrushStart_ = false;
  }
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
    if (stop != 0) wantsBrushStop_ = true;
    if (stop == 0 && isUp) isWashing_ = wantsBrushStart_ = true;
  } else if (stop != 0 && (belt_ == nullptr || !belt_->IsBusy(0))) {
    wantsBrushStop_ = true;
  } else if (stop != 0 && isUp) {
    wantsBrushStart_ = true;
  } else if (words.status == 0) {
    wantsBrushStop_ = false;
  }
}

void WasherUnit::WatchBrushes() {
  const bool isBusy = motor_->IsBusy(0);
  if (isBusy && AreBrushesCool()) {
    motor_->axes[0].jogSpeed = BrushSpeed();
  } else if (isBusy) {
    RunBrushes(false);
  }
  const bool turns = isBusy || motor_->IsJogging(0);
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
