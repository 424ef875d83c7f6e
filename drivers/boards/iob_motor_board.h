#pragma once

#include <cstdint>
#include <span>

#include "drivers/boards/iob_board.h"
#include "drivers/boards/motor_board_layout.h"
#include "drivers/timed_state.h"

/// The base of the drivers for the two motor boards. Such a board moves, jogs and homes its motor by itself;
/// for the program this motor is axis 0. The driver turns each request into bits of the board's command word
/// (an order), and then watches the board's status. Each wait for the board has a time-out. These boards have
/// no torque and no halt, and TWFdrv::Stop ends only a jog.
///
/// The board looks at its commands only every few milliseconds, and tells its status later still. So it gets
/// an order only when it shows that its last error is reset and its last order is over. Otherwise the driver
/// could take the end of the last order for the end of the new one. When a stop comes before the board has
/// begun an order, the order is taken back. Otherwise the board could begin it after the stop.
class IobMotorBoard : public IobBoard {
 public:
  void Process() final;

 protected:
  // clang-format off
  /// The states of homings, jogs and moves. Some are used by only one of the two boards, and `jogInit` by
  /// none. In `homeWaitSdo` and `homeSetParms` the driver waits until the board has taken the values of the
  /// homing.
  enum class State {
    idle,
    homeInit, homeWaitSdo, homeWaitPower,
    homeSetParms, homeSearchStart, homeSearchWait, homeSearchEnd, homeExecute,
    homeWaitExec, homeWaitEnd, homeEnd,
    jogInit, jogStart, jogWaitEnable, jogWaitExec, jogWaitRelease, jogWaitEnd, jogEnd,
    moveInit, moveWaitPower, moveStart, moveWait, moveEnd, moveResetEncoder,
  };
  // clang-format on
  /// Times in ms. After `settleTime` the board has taken the objects that were written. A homing or move has
  /// to begin within `beginTimeout`, and a jog has to end within `jogEndTimeout` after its release.
  static constexpr int settleTime = 500, beginTimeout = 1600, jogEndTimeout = 1000;

  IobMotorBoard(const Model& model, std::span<const TWFsdoName> objectNames, std::string_view name, int id,
                std::string_view address);

  // Each board does these in its own way. They are called on the cycle thread.
  /// Called in every cycle, before all else.
  virtual void BeginCycle() {}
  /// Begins a request of the driver's own kind (TWFmotion::own).
  virtual void BeginOwnRequest() { Refuse(0, request_); }
  /// Called in every cycle in the state `idle`. Returns true while a request of the driver's own kind has the
  /// axis, so that no other request begins.
  [[nodiscard]] virtual bool ServeOwnRequest() { return false; }
  /// Called in every cycle in which nothing is asked of the axis.
  virtual void WorkAtRest() {}
  /// Does the work of the states that only this board uses. They include the first states of a homing, up to
  /// the order to the board (ExecuteHome).
  virtual void RunOwnState() = 0;
  /// Gives the board the ramps of a move or jog before it begins. Does nothing for a board that keeps its own
  /// ramps.
  virtual void WriteRamps(std::int32_t /*acceleration*/, std::int32_t /*deceleration*/) {}
  /// Returns the target that the board is told for a move.
  [[nodiscard]] virtual std::int64_t TargetFor(const Request& move) { return move.target; }
  /// Returns true when the motor is to lose its power at the end of the motion under way. All bits of the
  /// command word then go off, and not only the order.
  [[nodiscard]] virtual bool DropsPower() const = 0;
  /// Does the last step of a move. The order has gone off before.
  virtual void EndMove() { End(); }
  /// Called once when the board begins to show an error.
  virtual void OnBoardError() {}

  /// The first step of SetUp. Writes the dictionary into the board, if there is one, and sets the value of
  /// `configuration_`. The driver adds its own bits to this configuration word. Returns a TWFinitResult.
  [[nodiscard]] int LoadConfiguration();
  /// Copies the board's status into the words of the axis. `ready` is the input that is on while the motor is
  /// ready.
  void ReadAxis(ACC_FIELD ready);
  /// Returns true when the software limits of the axis are not those that the board has.
  [[nodiscard]] bool HaveLimitsChanged() const;
  /// Gives the board the software limits of the axis.
  void WriteLimits();
  void SetSpeed(std::int32_t speed, bool reverse);
  /// Returns true when the board shows no error, so that it can get an order. While it shows one, the driver
  /// tells it to reset the error. If the error stays, the motion fails.
  [[nodiscard]] bool MayOrder();
  /// Orders the board's homing, and goes on to wait for it.
  void ExecuteHome();
  /// Takes the last order back, and the motor's power as well. The board may have begun the order just now,
  /// or may not have seen yet that it is taken back.
  void TakeOrderBack();
  /// Raises an error and notes that the motion will end with it.
  void Raise(TWFdriverError code, int subCode);
  /// Logs `text`, raises the error and ends the motion.
  void Fail(const char* text, TWFdriverError code, int subCode = 0);
  /// Ends the request, and makes the axis idle again.
  void End();
  /// Returns true while the board shows that it carries out an order.
  [[nodiscard]] bool Executes() const { return status_.IsSet(motor_board::status::execute); }
  /// Returns true when the present state has lasted longer than a motion of this axis may take.
  [[nodiscard]] bool HasTimedOut() { return state_.HasLasted(axes[0].timeout); }

  int homeTimeoutSubCode_ = 0;  ///< of errorHomeTimeout, when the board does not end its homing

  ACC_IMAGE status_, inputs_, commands_, outputs_;
  TimedState<State> state_;
  Request request_;           ///< the request that the driver carries out
  int failure_ = 0;           ///< the error with which this request ends; 0 while there is none
  bool isTakenBack_ = false;  ///< the last order was taken back, which the board may not have seen yet
  // These hold what was written into the board last: configuration word and software limits.
  KeptObject configuration_{motor_board::object::configuration};
  KeptObject minimum_{motor_board::object::minimum}, maximum_{motor_board::object::maximum};

 private:
  /// Writes the status word and the inputs into the log when they have changed.
  void LogChangedWords();
  /// Begins the next request, or looks after an axis of which nothing is asked.
  void RunIdle();
  void Begin(const Request& request);
  /// Lets the next request wait while the board still shows its last order or an error, but not for ever.
  void KeepWaiting(const Request& next);
  void RunState();
  /// Tells the board to reset its error while it shows one.
  void AcknowledgeError();
  /// Ends the motion under way when a stop has come before the board has begun it. Also ends a homing or move
  /// that was abandoned, or whose place a newer request of its kind takes.
  void FollowWithdrawal();

  // The steps of the motions. Each function is the work of one state, in which the driver gives the board an
  // order or waits for what the board shows.
  void WaitForHomeBegin();
  void WaitForHomeEnd();
  void EndHome();
  void StartJog();
  void OrderJog();
  void WaitForJogBegin();
  void WaitForJogRelease();
  void WaitForJogEnd();
  void InitMove();
  void WaitForMoveBegin();
  void WaitForMoveEnd();

  /// Returns false when the board shows no error. Otherwise logs the error, ends the motion with it and
  /// returns true. `moment` is added to the line in the log.
  [[nodiscard]] bool FailOnBoardError(const char* moment = "");
  /// Raises the error and ends the motion. If the board may still carry out its order, the order is taken
  /// back.
  void FailWith(TWFdriverError code, int subCode);
  /// Goes to the last state of the motion under way.
  void GoToEnd();
  /// Takes the order off, and the motor's power too if DropsPower says so.
  void ClearCommands();
  /// Sets the command word so that the motor has power and there is no order.
  void SetRunAlone();

  bool hadError_ = false;                             ///< the board showed an error in the last cycle
  std::int64_t loggedStatus_ = 0, loggedInputs_ = 0;  ///< the words that were logged last
};
