#pragma once

#include <cstdint>
#include <span>

#include "drivers/boards/iob_board.h"
#include "drivers/boards/motor_board_layout.h"
#include "drivers/timed_state.h"

/// What the two motor boards share. The board moves, jogs and homes its motor, axis 0, by itself; the driver
/// turns a request into command bits and watches the board's status, each state with a time-out. There is no
/// torque and no halt, and Stop ends only a jog.
///
/// The board looks at its commands every few milliseconds and tells its status later still. So it gets an
/// order only once it shows that its error is reset and the last order is over: else the end of that one
/// would pass for the end of the next. An order that the board has not begun when a stop comes is taken back,
/// as it could begin when the stop is over.
class IobMotorBoard : public IobBoard {
 public:
  void Process() final;

 protected:
  // clang-format off
  enum class State {
    idle,
    homeInit, homeWaitSdo, homeWaitPower,
    homeSetParms, homeSearchStart, homeSearchWait, homeSearchEnd, homeExecute,
    homeWaitExec, homeWaitEnd, homeEnd,
    jogInit, jogStart, jogWaitEnable, jogWaitExec, jogWaitRelease, jogWaitEnd, jogEnd,
    moveInit, moveWaitPower, moveStart, moveWait, moveEnd, moveResetEncoder,
  };
  // clang-format on
  // In ms: until the board has taken its objects, has begun a homing or move, and has ended a jog.
  static constexpr int settleTime = 500, beginTimeout = 1600, jogEndTimeout = 1000;

  IobMotorBoard(const Model& model, std::span<const TWFsdoName> objectNames, std::string_view name, int id,
                std::string_view address);

  // What each board does in its own way, on the cycle.
  /// In every cycle, before the state.
  virtual void BeginCycle() {}
  /// A request of the driver's own kind begins.
  virtual void BeginOwnRequest() { Refuse(0, request_); }
  /// In state `idle`. True: such a request still has the axis.
  [[nodiscard]] virtual bool ServeOwnRequest() { return false; }
  /// While nothing is asked of the axis.
  virtual void Rest() {}
  /// The states that lead to `homeWaitExec`, and any other that only this board has.
  virtual void RunOwnState() = 0;
  /// Before a move or jog.
  virtual void WriteRamps(std::int32_t /*acceleration*/, std::int32_t /*deceleration*/) {}
  /// What the board is told for a move's target.
  [[nodiscard]] virtual std::int64_t TargetFor(const Request& move) { return move.target; }
  /// Whether the whole command word is cleared at the end of the motion under way.
  [[nodiscard]] virtual bool DropsPower() const = 0;
  /// The last step of a move, after its commands were cleared.
  virtual void EndMove() { End(); }
  virtual void OnBoardError() {}

  /// For SetUp: downloads the dictionary, if there is one, and leaves in `configuration_` the word that the
  /// board's own bits are added to. Answers a TWFinitResult.
  [[nodiscard]] int LoadConfiguration();
  /// For ReadProcessData.
  void ReadAxis(ACC_FIELD ready);
  /// Whether the axis has other software limits than the board.
  [[nodiscard]] bool HaveLimitsChanged() const;
  void WriteLimits();
  void SetSpeed(std::int32_t speed, bool reverse);
  /// True when the board shows no error, and so may get an order. The driver resets an error in any case; one
  /// that stays ends the motion.
  [[nodiscard]] bool MayOrder();
  /// Orders the board's homing, and goes on to wait for it.
  void ExecuteHome();
  /// Takes the motor's power as well: the board may have begun the order just now, or not have seen it yet.
  void TakeOrderBack();
  /// Raises the error with which the motion will end.
  void Raise(TWFdriverError code, int subCode);
  /// Logs `text`, raises the error and goes to the last state of the motion.
  void Fail(const char* text, TWFdriverError code, int subCode = 0);
  /// Ends the request, and is idle again.
  void End();
  [[nodiscard]] bool Executes() const { return status_.IsSet(motor_board::status::execute); }
  [[nodiscard]] bool HasTimedOut() { return state_.HasLasted(axes[0].timeout); }

  int homeTimeoutSubCode_ = 0;  ///< of a homing that the board does not end

  ACC_IMAGE status_, inputs_, commands_, outputs_;
  TimedState<State> state_;
  Request request_;           ///< the one under way
  int failure_ = 0;           ///< its error
  bool isTakenBack_ = false;  ///< the last order, which the board may not have seen
  KeptObject configuration_{motor_board::object::configuration};
  KeptObject minimum_{motor_board::object::minimum}, maximum_{motor_board::object::maximum};

 private:
  void LogChangedWords();
  void RunIdle();
  void Begin(const Request& request);
  void KeepWaiting(const Request& next);
  void RunState();
  void AcknowledgeError();
  /// Breaks the motion off when it was abandoned, when a newer one takes its place, or when a stop came
  /// before the board has begun it.
  void FollowWithdrawal();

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

  /// When the board shows an error: logs it, fails with it and answers true. `moment` tells the log more.
  [[nodiscard]] bool FailOnBoardError(const char* moment = "");
  void FailWith(TWFdriverError code, int subCode);
  /// To the last state of the motion.
  void GoToEnd();
  void ClearCommands();
  void SetRunAlone();

  bool hadError_ = false;
  std::int64_t loggedStatus_ = 0, loggedInputs_ = 0;
};
