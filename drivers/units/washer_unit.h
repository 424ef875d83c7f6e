#pragma once

#include "drivers/timed_state.h"
#include "drivers/units/composite_driver.h"
#include "drivers/units/washer_blade.h"
#include "frameworklib/automation/control/timers.h"
#include "frameworklib/core/mandate.h"
#include "platform/threads/mutex.h"

/// Drives the belt washer of the VXK family: a drawer that is raised against the belt, with two brushes on
/// one motor, two water valves and a blade. The unit consists of an I/O module and an inverter, to which this
/// driver binds `Plotter.washer`. Brushes and water run by themselves while the washer is up. They stop at
/// the end of a feed and in a pause.
///
/// - A move of axis 0 (`whole`) to position 0 lowers the washer, and a move to any other position raises it.
///   The move is passed on to the axis `raise`, and both axes get its end and its error. It is refused while
///   another such move is under way.
/// - A jog of `brushes` turns both brushes.
/// - A move of `blade` cleans the blade.
///
/// A stop ends what moves. A drawer on its way up goes back down. The blade stays where it is, until the belt
/// moves anew or the machine has become ready anew. Brushes that were switched on by hand stop.
///
/// The washer does not touch a belt that runs back: it does not rise then, and goes down when the belt begins
/// to run back. That also holds for a washer that is raised by hand on the page for diagnostics.
///
/// GetInfo answers infoErrorMessage and infoWarningMessage.
class WasherUnit : public CompositeDriver {
 public:
  enum Axis { whole, raise, brushes, blade };

  /// `belt` is the drive of the belt. It may be null.
  WasherUnit(std::string_view name, int id, TWFdrvPtr belt);

  /// Returns the I/O module, so that the machine can bind inputs that the washer does not use.
  [[nodiscard]] const TWFdrvPtr& GetControlModule() const { return control_; }

  bool SetConfig(std::string_view name, TWFvalues values) override { return IgnoreKey(name, values); }
  bool GetInfo(std::string_view name, TWFvalues arguments, TWFanswer& answer) override;

  using TWFdrv::Jog, TWFdrv::Move, TWFdrv::IsJogging;
  void Jog(int axis, bool on, int direction, std::int32_t speed, std::int32_t acc, std::int32_t dec) override;
  bool Move(int axis, int mode, std::int32_t target, std::int32_t speed, std::int32_t acc, std::int32_t dec,
            std::int32_t extra) override;
  void Abandon(int axis) override;
  /// Returns true while the brushes turn, whichever axis is asked for, because only the brushes can jog.
  [[nodiscard]] bool IsJogging(int /*axis*/) const override { return motor_->IsJogging(0); }

  void Process() override;

 private:
  enum class RaiseState { idle, wait, run, done };
  /// A water valve that is open for `openMs` of every minute.
  struct WaterValve {
    /// Begins a new minute, with the valve open unless `openMs` is 0.
    void Restart(int openMs);
    /// Opens or closes the valve when it is time to. To be called in each cycle.
    void Cycle(int openMs);

    TWFflag isOpen = 0;
    IntervalTimer timer;  ///< the time since the valve was opened or closed
  };
  /// The thermal switch of one brush.
  struct ThermalSwitch {
    TWFflag isClosed = 0;    ///< input: the brush is cool
    bool wasRaised = false;  ///< the error for an open switch was raised
  };

  [[nodiscard]] std::string ErrorMessage() const;
  [[nodiscard]] std::string WarningMessage() const;
  /// Returns the I/O module or the inverter, whichever is not ready, or null when both are ready.
  [[nodiscard]] TWFdrv* PartThatIsNotReady() const;
  /// Returns the next request for an idle axis, if it is for this motion. Refuses any other request.
  [[nodiscard]] std::optional<Request> NextOf(Axis axis, TWFmotion motion);

  // One cycle's work. The first of these functions raise and lower the washer.
  /// Lowers the washer and stops its brushes when somebody has pulled the drawer out. But the service can try
  /// the brushes meanwhile: ServeBrushRequests turns them again while they are switched on by hand.
  void WatchDrawer();
  /// Lowers a raised washer when the belt begins to run back.
  void LeaveBeltThatRunsBack();
  /// Keeps a drawer down that has sunk in an emergency.
  void KeepDownWhatHasSunk();
  /// Carries out the moves of the axis `raise`, which lift the washer against the belt and lower it.
  void StepRaise();
  /// Returns true while no stop has ended the mandate of the newest move of the drawer, and the belt does not
  /// run back.
  [[nodiscard]] bool MayRise() const;
  /// Begins to raise the washer. The move ends at once if a stop has come, the belt runs back or the drawer
  /// is out.
  void BeginRaise();
  /// Stops the brushes and begins to lower the washer.
  void BeginLowering();
  /// Called in each cycle until the washer is up or down. A washer on its way up is sent back down when its
  /// caller has given the move up, a stop has come or the belt begins to run back.
  void WaitForArrival();
  /// Sends a drawer that is on its way up back down.
  void TurnBack();
  /// Ends the move of the axis `raise`, and with it the request to the axis `whole`, by which callers wait
  /// for the washer.
  void EndRaise();

  /// Carries out the moves of the axis `blade`, which clean the blade.
  void StepBlade();

  /// Opens the valves while the washer washes, for the part of each minute that the set flow needs.
  void ControlWater();
  /// Ends the washing, and closes the valves that were not opened by hand.
  void StopWashing();
  /// Opens and closes the valves as they are switched by hand.
  void SetWaterByHand();

  /// Returns true while no thermal switch tells that a brush is too hot.
  [[nodiscard]] bool AreBrushesCool() const { return front_.isClosed != 0 && rear_.isClosed != 0; }
  /// Turns the brushes at the set speed, or stops them.
  void RunBrushes(bool on);
  /// Returns true while the washer goes down, or waits to do so.
  [[nodiscard]] bool IsBeingLowered() const {
    return !raise_.Is(RaiseState::idle) && raiseRequest_.target == 0;
  }
  /// Stops the brushes in an emergency, however short it is, and forgets what would start them again.
  void HaltBrushes();
  /// Starts and stops the brushes when they are switched by hand, or when FollowBrushStop wants a start or a
  /// stop.
  void ServeBrushRequests();
  /// Follows the word `brushStop`, which is set at the end of a feed, in a pause and in an emergency. While
  /// this word is set, the brushes turn only when the belt runs. From the next cycle on ServeBrushRequests
  /// sees what this function wants, and carries it out as soon as it may.
  void FollowBrushStop();
  /// Stops brushes that are too hot, and raises an error for them.
  void WatchBrushes();

  const TWFdrvPtr belt_;
  const TWFdrvPtr control_;  ///< the I/O module
  const TWFdrvPtr motor_;    ///< the inverter of the brushes
  /// Guards the requests of `whole` and `raise`, which come and go together.
  plat::Mutex moveMutex_;
  /// The mandates with which the newest move of the drawer and that of the blade were requested.
  plat::Guarded<TWFmandate> raiseMandate_, bladeMandate_;

  // Only the cycle uses these.
  TimedState<RaiseState> raise_{"Washer raise", "IDLE, WAIT, RUN, DONE, ERROR"};
  Request raiseRequest_;       ///< the move of `raise` that is under way
  Ticket wholeTicket_ = 0;     ///< the request to `whole` for which `raise` moves, or 0
  bool isTurnedBack_ = false;  ///< the drawer was sent back down on its way up
  WasherBlade blade_{*this, blade};
  bool isBeltBusy_ = false;
  bool wasDrawerIn_ = false;  ///< the drawer was in its place in the last cycle
  WaterValve water1_, water2_;
  ThermalSwitch front_, rear_;
  bool isWashing_ = false;      ///< the washer has to wash while it is up
  bool hasWaterBegun_ = false;  ///< the valves were opened for the present washing
  // What FollowBrushStop wants of ServeBrushRequests.
  bool wantsBrushStart_ = false, wantsBrushStop_ = false;
  bool wereBrushesByHand_ = false;  ///< the brushes were switched on by hand in the last cycle
  TWFmandate brushMandate_;         ///< was taken when the brushes were switched on by hand
  /// Is on during an emergency and for 2 s after it. An emergency may let drawer and blade sink, and after a
  /// short one their sensors may show that only when the emergency is over.
  DelayTimer emergency_;
  bool isHalted_ = false;  ///< an emergency has stopped the brushes, and the belt has not stood since
  std::uint8_t lastBrushStop_ = 0;  ///< `Plotter.washer.brushStop` in the last cycle
};
