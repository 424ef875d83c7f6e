#pragma once

#include "drivers/timed_state.h"
#include "drivers/units/composite_driver.h"
#include "drivers/units/washer_blade.h"
#include "frameworklib/automation/control/timers.h"
#include "frameworklib/core/mandate.h"
#include "platform/threads/mutex.h"

/// The belt washer of the VXK family: a drawer that is raised against the belt, with two brushes on one
/// motor, two water valves and a blade. It is made of an I/O module and an inverter, to which it binds
/// `Plotter.washer`. Brushes and water run by themselves while it is up and the machine is not paused.
///
/// - A move of axis 0 to 0 lowers it, to any other position raises it. That is a move of `raise`, whose end
///   and error both axes get; it is refused while another is under way.
/// - A jog of `brushes` turns both brushes.
/// - A move of `blade` cleans the blade.
///
/// A stop ends what moves: the drawer goes back down, the blade stays where it is until the belt moves anew,
/// and brushes that were switched on by hand stand.
///
/// GetInfo answers infoErrorMessage and infoWarningMessage.
class WasherUnit : public CompositeDriver {
 public:
  enum Axis { whole, raise, brushes, blade };

  /// `belt` may be null.
  WasherUnit(std::string_view name, int id, TWFdrvPtr belt);

  /// The I/O module, for the inputs that the washer does not use.
  [[nodiscard]] const TWFdrvPtr& GetControlModule() const { return control_; }

  bool SetConfig(std::string_view name, TWFvalues values) override { return IgnoreKey(name, values); }
  bool GetInfo(std::string_view name, TWFvalues arguments, TWFanswer& answer) override;

  using TWFdrv::Jog, TWFdrv::Move, TWFdrv::IsJogging;
  void Jog(int axis, bool on, int direction, std::int32_t speed, std::int32_t acc, std::int32_t dec) override;
  bool Move(int axis, int mode, std::int32_t target, std::int32_t speed, std::int32_t acc, std::int32_t dec,
            std::int32_t extra) override;
  void Abandon(int axis) override;
  /// Whether the brushes turn, whatever the axis.
  [[nodiscard]] bool IsJogging(int /*axis*/) const override { return motor_->IsJogging(0); }

  void Process() override;

 private:
  enum class RaiseState { idle, wait, run, done };
  /// Open for a part of every minute.
  struct WaterValve {
    void Restart(int openMs);
    void Cycle(int openMs);

    TWFflag isOpen = 0;
    IntervalTimer timer;
  };
  struct ThermalSwitch {
    TWFflag isClosed = 0;
    bool wasRaised = false;
  };

  [[nodiscard]] std::string ErrorMessage() const;
  [[nodiscard]] std::string WarningMessage() const;
  /// Null when both are ready.
  [[nodiscard]] TWFdrv* PartThatIsNotReady() const;
  /// The next request of an idle axis, if it is for that motion. Other requests are refused.
  [[nodiscard]] std::optional<Request> NextOf(Axis axis, TWFmotion motion);

  void WatchDrawer();
  void KeepDownWhatHasSunk();
  void StepRaise();
  void BeginRaise();
  void BeginLowering();
  void WaitForArrival();
  void TurnBack();
  void EndRaise();

  void StepBlade();

  void ControlWater();
  void StopWashing();
  void SetWaterByHand();

  [[nodiscard]] bool AreBrushesCool() const { return front_.isClosed != 0 && rear_.isClosed != 0; }
  void RunBrushes(bool on);
  [[nodiscard]] bool IsBeingLowered() const {
    return !raise_.Is(RaiseState::idle) && raiseRequest_.target == 0;
  }
  /// In an emergency, however short, stops the brushes and forgets what would start them.
  void HaltBrushes();
  void ServeBrushRequests();
  void FollowBrushStop();
  void WatchBrushes();

  const TWFdrvPtr belt_, control_, motor_;
  plat::Mutex moveMutex_;  ///< the requests of `whole` and `raise` come and go together
  plat::Guarded<TWFmandate> raiseMandate_, bladeMandate_;  ///< of whoever has asked for the last move

  // The cycle's own.
  TimedState<RaiseState> raise_{"Washer raise", "IDLE, WAIT, RUN, DONE, ERROR"};
  Request raiseRequest_;
  Ticket wholeTicket_ = 0;     ///< of the request to `whole` that `raiseRequest_` carries out; 0: none
  bool isTurnedBack_ = false;  ///< the drawer, on its way up
  WasherBlade blade_{*this, blade};
  bool isBeltBusy_ = false;
  WaterValve water1_, water2_;
  ThermalSwitch front_, rear_;
  bool isWashing_ = false, hasWaterBegun_ = false;
  bool wantsBrushStart_ = false, wantsBrushStop_ = false;
  bool wereBrushesByHand_ = false;
  TWFmandate brushMandate_;  ///< from when the brushes were switched on by hand
  DelayTimer emergency_;     ///< outlasts the emergency: what sinks in a short one may show it afterwards
  bool isHalted_ = false;    ///< the brushes, by an emergency since which the belt has not stood
  std::uint8_t lastBrushStop_ = 0;
};
