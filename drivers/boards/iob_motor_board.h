#pragma once

#include <cstdint>
#include <span>

#include "drivers/boards/iob_board.h"
#include "drivers/boards/motor_board_layout.h"
#include "drivers/timed_state.h"

/// The base of the drivers for the two motor boards. Such a board moves, jogs and homes its motor by itself;
/// for the program this motor is axis 0. The driver turns each request into bits of the board's command word
/// (an order), and then watches the board's status. Each wait for the board has a time-out. These boards
/// can't turn a motor with a given torque and have no halt, and TWFdrv::Stop ends only a jog.
///
/// The board looks at its commands only every few milliseconds, and tells its status later still. So it gets
/// an order only when it shows that its last error is reset and its last order is over. Otherwise the driver
/// could take the end of the last order for the end of the new one. When a stop comes before the board has
/// begun an order, the order is taken back. Otherwise the board could begin it after the stop.
class IobMotorBoard : public IobBoard {
 public:
  /// Does one cycle's work: begins the next request when the axis is idle, and carries on with the motion
  /// under way.
  void Process() final;

 protected:
  // clang-format off
  /// The states of homings, jogs and moves. The monitors show them by the names in `stateNames`, which has a
  /// name for each state in the same order. Some states are used by only one of the two boards. `jogInit` is
  /// used by none, because a jog begins in `jogStart`. In `homeWaitSdo` and `homeSetParms` the driver waits
  /// until the board has taken the values of the homing. In `moveResetEncoder` it waits until the board has
  /// taken a new value for its encoder, which a rotating axis gets at the end of a move.
  enum class State {
    idle,
    homeInit, homeWaitSdo, homeWaitPower,
    homeSetParms, homeSearchStart, homeSearchWait, homeSearchEnd, homeExecute,
    homeWaitExec, homeWaitEnd, homeEnd,
    jogInit, jogStart, jogWaitEnable, jogWaitExec, jogWaitRelease, jogWaitEnd, jogEnd,
    moveInit, moveWaitPower, moveStart, moveWait, moveEnd, moveResetEncoder,
  };
  // clang-format on
  /// Times in ms. After `settleTime` the board has taken the objects that were written. After a homing the
  /// board has the same time to show that the axis is referenced. A homing or move has to begin within
  /// `beginTimeout`, and a jog has to end within `jogEndTimeout` after its release.
  static constexpr int settleTime = 500, beginTimeout = 1600, jogEndTimeout = 1000;

  IobMotorBoard(const Model& model, std::span<const TWFsdoName> objectNames, std::string_view name, int id,
                std::string_view address);

  // What these functions do differs between the two boards. They are called on the cycle thread. When they
  // write an object, the cycle waits for the board's answer.
  /// Called in every cycle, before the driver does anything else.
  virtual void BeginCycle() {}
  /// Begins a request of the driver's own kind (TWFmotion::own), such as one that sets the encoder. A
  /// driver that has no such requests refuses it.
  virtual void BeginOwnRequest() { Refuse(0, request_); }
  /// Called in every cycle in the state `idle`. Watches a request of the driver's own kind and ends it when
  /// it is done. Returns true while such a request has the axis, so that no other request begins.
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
  /// Returns true when the motor is to lose its power at the end of the motion under way. The driver then
  /// clears the whole command word, and not only the order.
  [[nodiscard]] virtual bool DropsPower() const = 0;
  /// Does the last step of a move. The command word no longer orders a motion then.
  virtual void EndMove() { End(); }
  /// Called once when the board begins to show an error.
  virtual void OnBoardError() {}

  /// To be called by SetUp before it writes the driver's own settings. Writes the dictionary into the board,
  /// if there is one, and puts the axis's configuration word into `configuration_`. The bits of this word are
  /// options, such as the software limits. SetUp then adds the driver's own bits and writes the word. Returns
  /// a TWFinitResult.
  [[nodiscard]] int LoadConfiguration();
  /// Copies the board's status into the words of the axis. `ready` is the input that is on while the motor is
  /// ready.
  void ReadAxis(ACC_FIELD ready);
  /// Returns true when the software limits of the axis are not those that the board has.
  [[nodiscard]] bool HaveLimitsChanged() const;
  /// Gives the board the software limits of the axis, which are the lowest and the highest position that the
  /// axis may go to.
  void WriteLimits();
  /// Tells the board the speed and direction of a jog. `speed` is in the board's own unit.
  void SetSpeed(std::int32_t speed, bool reverse);
  /// Returns true when the board shows no error, so that it can get an order. While it shows one, the driver
  /// tells it to reset the error. If the error stays, the motion fails.
  [[nodiscard]] bool MayOrder();
  /// Orders the board's own homing once the board shows no error. The next state waits until the homing
  /// begins.
  void ExecuteHome();
  /// Takes the last order back. Also takes the motor's power, because the board may have begun the motion
  /// already.
  void TakeOrderBack();
  /// Raises an error and notes that the motion will end with it.
  void Raise(TWFdriverError code, int subCode);
  /// Logs `text`, raises the error and ends the motion.
  void Fail(const char* text, TWFdriverError code, int subCode = 0);
  /// Ends the request under way, with `failure_` as its result, and makes the axis idle again.
  void End();
  /// Returns true while the board shows that it carries out an order.
  [[nodiscard]] bool Executes() const { return status_.IsSet(motor_board::status::execute); }
  /// Returns true when the present state has lasted longer than a motion of this axis may take.
  [[nodiscard]] bool HasTimedOut() { return state_.HasLasted(axes[0].timeout); }

  /// The sub-code of errorHomeTimeout when the board does not end its homing in time. A driver whose homing
  /// has another time-out too, such as that of a search for the home switch, tells the two apart by this
  /// sub-code.
  int homeTimeoutSubCode_ = 0;

  /// The process data, whose fields are in motor_board_layout.h. The board sends the first two and receives
  /// the others.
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
  /// Does the work of the state `idle`. Begins the next request as soon as the board has ended its last order
  /// and shows no error. While there is no request, the motor gets or loses its power as TWFaxis::power says.
  void RunIdle();
  /// Begins the first state of the motion that is requested. Refuses a torque, which these boards don't know.
  /// A request of the driver's own kind, such as one that sets the encoder, goes to BeginOwnRequest.
  void Begin(const Request& request);
  /// Lets the next request wait while the board still carries out its last order or shows an error. After
  /// `jogEndTimeout` the request fails if the board still carries out the order. If only the error is left,
  /// the motion begins all the same.
  void KeepWaiting(const Request& next);
  /// Does the work of the present state of a homing, jog or move.
  void RunState();
  /// Tells the board to reset its error while it shows one.
  void AcknowledgeError();
  /// Called in every cycle. Ends the motion under way when a stop has come before the board has begun it.
  /// Also ends a homing or move when its caller has given it up, or when a newer request of the same kind
  /// takes its place.
  void FollowWithdrawal();

  // The steps of the motions. Each function is the work of one state. Those that wait for something are
  // called in every cycle until the motion goes on to its next state.
  void WaitForHomeBegin();
  void WaitForHomeEnd();
  /// Does the last step of a homing, also of one that has failed. A homing has succeeded only when the board
  /// then shows that the axis is referenced.
  void EndHome();
  /// Does the first step of a jog: gives the motor its power and the board the speed. OrderJog gives the
  /// order to jog some milliseconds later.
  void StartJog();
  /// Orders the jog that StartJog has prepared, as soon as the board shows no error.
  void OrderJog();
  void WaitForJogBegin();
  /// Watches a jog that runs. Tells the board to end the jog when it was released, or when a jog in the other
  /// direction is requested.
  void WaitForJogRelease();
  void WaitForJogEnd();
  /// Does the first step of a move: gives the motor its power, and the board the speed and the target. The
  /// order to move follows in the next cycle, or once the board shows no error.
  void InitMove();
  /// Waits until the board shows that it has begun the move.
  void WaitForMoveBegin();
  /// Waits until the board shows that the move is over.
  void WaitForMoveEnd();

  /// Returns false when the board shows no error. Otherwise logs the error, ends the motion with it and
  /// returns true. `moment` is added to the line in the log, and is " (2)" once the board has begun a homing.
  [[nodiscard]] bool FailOnBoardError(const char* moment = "");
  /// Raises the error and ends the motion. If the board may still carry out its order, the order is taken
  /// back.
  void FailWith(TWFdriverError code, int subCode);
  /// Goes to the last state of the motion under way.
  void GoToEnd();
  /// Clears the order from the command word. If DropsPower says so, the motor also loses its power.
  void ClearCommands();
  /// Sets the command word so that the motor has power and there is no order.
  void SetRunAlone();

  bool hadError_ = false;                             ///< the board showed an error in the last cycle
  std::int64_t loggedStatus_ = 0, loggedInputs_ = 0;  ///< the words that were logged last
};
