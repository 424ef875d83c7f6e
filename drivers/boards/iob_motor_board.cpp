#include "drivers/boards/iob_motor_board.h"

#include <algorithm>
#include <span>
#include <tuple>
#include <utility>

using namespace motor_board;

namespace {

/// Times in ms. `defaultTimeout` is how long a homing or move may stay in one state, unless the machine's
/// configuration sets another time. A jog is ordered `jogEnableTime` after the motor has got its power, and
/// has to begin within `jogBeginTimeout`.
constexpr int defaultTimeout = 45'000, jogEnableTime = 5, jogBeginTimeout = 250;
/// The longest time in ms until the board has seen a command and shows what follows from it.
constexpr int longestReaction = 100;
/// The longest time in ms for which the board still shows "Execute" after the end of an order.
constexpr int longestEnding = 250;

constexpr std::string_view stateNames =
    "IDLE,"
    "HOME_INIT,HOME_WAIT_SDO,HOME_WAIT_POWER,"
    "HOME_SET_PARMS,HOME_SEARCH_START,HOME_SEARCH_WAIT,HOME_SEARCH_END,HOME_EXECUTE,"
    "HOME_WAIT_EXEC,HOME_WAIT_END,HOME_END,"
    "JOG_INIT,JOG_START,JOG_WAIT_ENABLE,JOG_WAIT_EXEC,JOG_WAIT_RELEASE,JOG_WAIT_END,JOG_END,"
    "MOVE_INIT,MOVE_WAIT_POWER,MOVE_START,MOVE_WAIT,MOVE_END,MOVE_RESET_ENCODER";

/// Returns the error for a motion that has not begun.
[[nodiscard]] constexpr TWFdriverError NotStarted(TWFmotion motion) {
  if (motion == TWFmotion::home) return errorHomeNotStarted;
  return motion == TWFmotion::jog ? errorJogNotStarted : errorMoveNotStarted;
}
/// Returns the name of a motion in the log.
[[nodiscard]] constexpr const char* NameOf(TWFmotion motion) {
  if (motion == TWFmotion::home) return "Home";
  return motion == TWFmotion::jog ? "Jog" : "Move";
}
/// Returns true when a stop has come since the request was made. A request of the driver's own kind sets the
/// encoder, which turns nothing, so no stop ends it.
[[nodiscard]] bool HasBeenStopped(const TWFrequest& request) {
  return request.motion != TWFmotion::own && !request.mandate.Holds();
}

constexpr int invalidParameter = 8;
/// The errors that the board can show. The sub-codes are the board's own numbers, and "$u" stands for the
/// driver's name. At a limit of the axis the error's box has a button with which the operator can go on.
constexpr TWFerrorRow errorRows[] = {
    {1, "$u|<Limit switch reached>", errorContinueButton},
    {2, "$u|<Limit switch reached>", errorContinueButton},
    {5, "$u|<Emergency input>"},
    {6, "$u|<Operation timeout>"},
    {7, "$u|<Configuration missing>"},
    {invalidParameter, "$u|<Invalid parameter>"},
    {9, "$u|<Communication not init>"},
    {10, "$u|<Encoder failure>"},
    {11, "$u|<Position limit reached>", errorContinueButton},
    {12, "$u|<Position limit reached>", errorContinueButton},
    {15, "$u|<Driver not ready>"},
    {17, "$u|<Position limit reached>", errorContinueButton},
    {18, "$u|<Position limit reached>", errorContinueButton},
    {21, "$u|<Home not executed>"},
    {22, "$u|<Axis out of position>"},
    {24, "$u|<Target not reached or encoder failure>"},
    {72, "$u|<Axis positioning error>"},
};

/// The names of the bits in the log, from bit 0 on. A bit without a name is not logged. The first bit of the
/// inputs is "Ready" only on an IOB183 with old firmware. With newer firmware it is "Aux In".
constexpr std::string_view statusNames[] = {
    "RUN ",   "", "ERROR ", "SND_POS ", "NO_PARMS ",   "POS_1 ",   "POS_2 ",
    "POS_3 ", "", "",       "",         "NO_ENV_SENS", "REF_DONE", "EMERGENCY"};
constexpr std::string_view inputNames[] = {"READY ", "HOME ", "LIMIT_H ", "LIMIT_L ", "DO_OK"};

}  // namespace

IobMotorBoard::IobMotorBoard(const Model& model, std::span<const TWFsdoName> objectNames,
                             std::string_view name, int id, std::string_view address)
    : IobBoard(model, name, id, address), state_(Name(), stateNames) {
  UseAxis(0);
  axes[0].timeout = defaultTimeout;
  device->AddRxPDO(&status_);
  device->AddRxPDO(&inputs_);
  // The board also sends a third object, which no driver reads. It is received all the same, so the log of
  // the process data can show it.
  device->AddRxPDO(nullptr, 0, ACC_RXPDO::latestValue);
  device->AddTxPDO(&commands_);
  device->AddTxPDO(&outputs_);
  OfferChannels(digitalIn, inputs_);
  OfferChannels(digitalOut, outputs_);
  // "ccr" is the extension of the file into which these objects can be dumped.
  AddSdoTable(objectNames, "ccr");
  RegisterErrors("$u|<Driver error>", errorRows);
}

int IobMotorBoard::LoadConfiguration() {
  // The configuration word when there is no dictionary. What its two bits set is up to the board's firmware.
  constexpr int withoutDictionary = 0x2800;
  if (const int result = DownloadConfigFile(); result != initReady) return result;
  const auto word = configFile_.empty() ? withoutDictionary : ReadNumber(object::configuration);
  configuration_.value = word.value_or(0);
  return word ? initReady : initConfigurationDataInvalid;
}

// The cycle

void IobMotorBoard::ReadAxis(ACC_FIELD ready) {
  TWFaxis& axis = axes[0];
  axis.position = static_cast<std::int32_t>(status_.Get(status::encoder));
  axis.refDone = status_.IsSet(status::refDone);
  axis.emergency = status_.IsSet(status::hasNoPower);  // `emergency` means that the motor has no power
  axis.ready = inputs_.IsSet(ready);
  // A motor that is not ready counts as halted. On the VX3 and VX4 families the carriage's board tells in
  // this way that a cover is open (`Plotter.carriageHalt`).
  axis.haltInput = !inputs_.IsSet(ready);
  axis.homeInput = inputs_.IsSet(input::home);
}

void IobMotorBoard::Process() {
  BeginCycle();
  if (Logs(logWords)) LogChangedWords();
  commands_.Set(command::unlockBrake, axes[0].unlockBrake != 0);
  // A request that only sets the encoder leaves the axis in the state `idle`. ServeOwnRequest returns true
  // while the board carries out such a request, and no other request may begin then.
  if (state_.Is(State::idle) && !ServeOwnRequest()) RunIdle();
  // FollowWithdrawal comes before RunState, so that a motion that is called off gives no further order.
  FollowWithdrawal();
  RunState();
  // RunState may have cleared the whole command word, and with it the bit that resets the board's error. So
  // this bit is set last.
  AcknowledgeError();
}

void IobMotorBoard::LogChangedWords() {
  const std::int64_t statusWord = status_.Get(status::word), inputWord = inputs_.Get(input::word);
  if (std::exchange(loggedStatus_, statusWord) != statusWord) {
    LogBits(logWords, "status: ", statusWord, statusNames);
  }
  if (std::exchange(loggedInputs_, inputWord) != inputWord) {
    LogBits(logWords, "m_inputs: ", inputWord, inputNames);
  }
}

void IobMotorBoard::RunIdle() {
  // `state_` measures how long the board has had to end its last order or, if the axis stood already, how
  // long the next request has been waiting. For this, ResetTimer starts the time anew in each cycle in which
  // the axis stands and there is no request.

  // The board may not have seen yet that its last order was taken back, and could still begin it. So the axis
  // counts as standing only after the board has had the time to see that.
  if (isTakenBack_ && state_.HasLasted(longestReaction)) isTakenBack_ = false;
  const bool stands = !isTakenBack_ && !Executes();
  // A board that still shows "Execute" after `longestEnding` may go on with an order whose request has ended,
  // for example with an error. Nobody else would stop the motor then, so the motor loses its power.
  if (Executes() && state_.HasLasted(longestEnding)) commands_.Set(command::run, false);

  const std::optional<Request> next = NextRequest(0);
  // A request that was made before the last stop does not begin. It fails, but without an error box.
  if (next && HasBeenStopped(*next)) return Finish(0, next->ticket, NotStarted(next->motion));
  if (next) return stands && !status_.IsSet(status::error) ? Begin(*next) : KeepWaiting(*next);

  if (stands) state_.ResetTimer();
  WorkAtRest();
  const bool power = axes[0].power != 0;
  // An axis that may still turn does not get its power back yet.
  if (stands || !power) commands_.Set(command::run, power);
}

void IobMotorBoard::KeepWaiting(const Request& next) {
  // The board gets as much time as for the end of a jog, whatever its last order was. In this time it has to
  // end the order and to reset its last error.
  if (!state_.HasLasted(jogEndTimeout)) return;
  // If the board carries out no order any more, only its error is left. The new motion begins all the same.
  // It fails with this error before its first order (MayOrder), so the operator is told what is wrong.
  if (!Executes()) return Begin(next);
  Log(logFaults, "The board does not end its last motion");
  // SetError raises the error and also stores it for the axis. Finish takes the stored error as the result of
  // the request.
  SetError(NotStarted(next.motion));
  Finish(0, next.ticket);
}

void IobMotorBoard::Begin(const Request& request) {
  request_ = request;
  failure_ = 0;
  isTakenBack_ = false;
  switch (request_.motion) {
    case TWFmotion::home:
      return state_.Go(State::homeInit);
    case TWFmotion::move:
      return state_.Go(State::moveInit);
    case TWFmotion::jog:
      return state_.Go(State::jogStart);
    case TWFmotion::torque:
      return Refuse(0, request_);
    case TWFmotion::own:
      return BeginOwnRequest();
  }
}

void IobMotorBoard::RunState() {
  switch (state_.Get()) {
    case State::idle:
      return;

    case State::homeWaitExec:
      return WaitForHomeBegin();
    case State::homeWaitEnd:
      return WaitForHomeEnd();
    case State::homeEnd:
      return EndHome();

    case State::jogStart:
      return StartJog();
    case State::jogWaitEnable:
      if (state_.HasLasted(jogEnableTime)) OrderJog();
      return;
    case State::jogWaitExec:
      return WaitForJogBegin();
    case State::jogWaitRelease:
      return WaitForJogRelease();
    case State::jogWaitEnd:
      return WaitForJogEnd();
    case State::jogEnd:
      Log(logProgress, "Jog Execution done");
      ClearCommands();
      return End();

    case State::moveInit:
      return InitMove();
    case State::moveWaitPower:
      // InitMove has given the motor its power in an earlier cycle. The order follows now, unless the board
      // still shows an error.
      if (!MayOrder()) return;
      commands_.Set(request_.mode == moveAbsolute ? command::absolute : command::relative, true);
      return state_.Go(State::moveStart);
    case State::moveStart:
      return WaitForMoveBegin();
    case State::moveWait:
      return WaitForMoveEnd();
    case State::moveEnd:
      ClearCommands();
      return EndMove();

    default:
      return RunOwnState();
  }
}

void IobMotorBoard::FollowWithdrawal() {
  using enum State;
  // In these states there is nothing left to break off.
  constexpr State endings[] = {idle, homeEnd, jogEnd, moveEnd, moveResetEncoder};
  // In these states the board has begun the motion, and machine control decides whether a stop halts this
  // axis. If so, machine control releases a jog, and gives up a homing or move (TWFdrv::Abandon), which this
  // function then ends.
  constexpr State underWay[] = {homeWaitEnd, jogWaitRelease, jogWaitEnd, moveWait};
  const auto isOneOf = [&](std::span<const State> states) {
    return std::ranges::count(states, state_.Get()) != 0;
  };
  if (isOneOf(endings)) return;
  const Request newest = CurrentRequest(0, request_.motion);
  const bool isStillAsked = newest.on && newest.ticket == request_.ticket;
  // In all other states a stop ends the motion here, also while the IOB183 turns the axis to search for the
  // home switch. `failure_` becomes the result of the request. Unlike in FailWith, it is not raised as an
  // error.
  if (!isOneOf(underWay) && HasBeenStopped(request_)) {
    failure_ = NotStarted(request_.motion);
  } else if (request_.motion == TWFmotion::jog || isStillAsked) {
    return;  // the motion goes on; the states of a jog notice themselves when its request ends
  } else if (newest.on) {
    // A newer homing or move takes the place of this one, and begins from the state `idle`. The older request
    // gets no result of its own: whoever waits for it shares the result of the newer request.
    TakeOrderBack();
    return state_.Go(State::idle);
  } else {
    // Whoever waited for the motion has given it up (TWFdrv::Abandon). Such a request always ends with the
    // error of a time-out, whatever the reason was.
    failure_ = request_.motion == TWFmotion::home ? errorHomeTimeout : errorMoveTimeout;
  }
  TakeOrderBack();
  GoToEnd();
}

void IobMotorBoard::AcknowledgeError() {
  const bool hasError = status_.IsSet(status::error);
  if (!std::exchange(hadError_, hasError) && hasError) OnBoardError();
  commands_.Set(command::resetError, hasError);
}

// Software limits

bool IobMotorBoard::HaveLimitsChanged() const {
  return axes[0].minPosition != minimum_.value || axes[0].maxPosition != maximum_.value;
}

void IobMotorBoard::WriteLimits() {
  WriteIfChanged(minimum_, axes[0].minPosition);
  WriteIfChanged(maximum_, axes[0].maxPosition);
  // Equal limits mean that there are none, so the board is told to ignore them.
  const std::int64_t others = configuration_.value & ~configureLimits;
  WriteIfChanged(configuration_, others | (minimum_.value != maximum_.value ? configureLimits : 0));
}

// Home

void IobMotorBoard::ExecuteHome() {
  if (!MayOrder()) return;
  // This also clears "Stop Jog". That order is still on when the driver has first jogged the axis to its home
  // switch (IOB183).
  commands_.Set(command::motions, 0);
  commands_.Set(command::home, true);
  state_.Go(State::homeWaitExec);
}

void IobMotorBoard::WaitForHomeBegin() {
  if (FailOnBoardError()) return;
  if (Executes()) return state_.Go(State::homeWaitEnd);
  if (state_.HasLasted(beginTimeout)) Fail("Home Execution Begin Timeout", errorHomeNotStarted);
}

void IobMotorBoard::WaitForHomeEnd() {
  if (FailOnBoardError(" (2)")) return;
  if (!Executes()) return state_.Go(State::homeEnd);
  if (HasTimedOut()) Fail("Home Execution Timeout", errorHomeTimeout, homeTimeoutSubCode_);
}

void IobMotorBoard::EndHome() {
  if (failure_ == 0 && !status_.IsSet(status::refDone)) {
    // The board may show up to `settleTime` after the homing that the axis is referenced. The text " (2)"
    // tells in the log that the board had already begun the homing when it showed an error.
    if (FailOnBoardError(" (2)") || !state_.HasLasted(settleTime)) return;
    // With `failure_` set, the next call of this function ends the homing.
    return Fail("Home Execution ended without a reference", errorHomeNotExecuted);
  }
  // This line is also logged after a failed homing.
  Log(logProgress, "Home Execution Done");
  ClearCommands();
  End();
}

// Jog

void IobMotorBoard::StartJog() {
  const TWFaxis& axis = axes[0];
  const bool isReverse = axis.jogDirection == directionReverse;
  WriteRamps(axis.jogAcc, axis.jogDec);
  // A jog lasts until it is released. So whoever has asked for it is let go now, even before the board has
  // begun the jog.
  LetWaitersGo(0, request_.ticket);
  Log(logProgress, "%s Jog Request Speed=%d", isReverse ? "Negative" : "Positive", axis.jogSpeed.load());
  // A jog needs a motor with power. So the motor gets its power now, and the order to jog follows at least
  // `jogEnableTime` later (OrderJog).
  SetRunAlone();
  SetSpeed(axis.jogSpeed, isReverse);

  // A jog that would lead further out of the software limits ends at once. It is no error. Equal limits mean
  // that there are none.
  const bool isBeyond = isReverse ? axis.position < minimum_.value : axis.position > maximum_.value;
  if (minimum_.value == maximum_.value || !isBeyond) return state_.Go(State::jogWaitEnable);
  Log(logFaults, isReverse ? "Jog Software Negative Limit" : "Jog Software Positive Limit");
  state_.Go(State::jogEnd);
}

void IobMotorBoard::OrderJog() {
  if (!MayOrder()) {
    // The board still shows its old error, and may take up to `longestReaction` to reset it. A jog that is
    // released during this wait ends before it has begun.
    if (!CurrentRequest(0, TWFmotion::jog).on) state_.Go(State::jogEnd);
    return;
  }
  // If the board shows no error, the order follows StartJog after a few milliseconds. A jog that was released
  // in this short time is ordered all the same, so even a very short touch moves the axis a little.
  // WaitForJogRelease then ends the jog.
  commands_.Set(command::startJog, true);
  state_.Go(State::jogWaitExec);
}

void IobMotorBoard::WaitForJogBegin() {
  if (FailOnBoardError()) return;
  if (Executes()) return state_.Go(State::jogWaitRelease);
  if (state_.HasLasted(jogBeginTimeout)) Fail("Jog Execution Begin Timeout!", errorJogNotStarted);
}

void IobMotorBoard::WaitForJogRelease() {
  // After an error in a running jog the whole command word is cleared, so the motor loses its power at once.
  if (FailOnBoardError()) return commands_.Set(command::word, 0);
  const Request current = CurrentRequest(0, TWFmotion::jog);
  // The board cannot turn round in a jog. So a newer request for the other direction ends this jog, and then
  // begins as the next one. The bit `reverse` still has the direction of the running jog.
  const bool isTurned = current.ticket != request_.ticket &&
                        (axes[0].jogDirection == directionReverse) != commands_.IsSet(command::reverse);
  if (current.on && !isTurned) {
    // A newer request for the same direction takes over the running jog, which keeps its speed. Whoever waits
    // for the newer request is let go, because its jog runs already.
    if (std::exchange(request_, current).ticket != current.ticket) LetWaitersGo(0, current.ticket);
    return;
  }
  // The motor keeps its power while the board ends the jog.
  SetRunAlone();
  commands_.Set(command::stopJog, true);
  state_.Go(State::jogWaitEnd);
}

void IobMotorBoard::WaitForJogEnd() {
  if (!Executes()) return state_.Go(State::jogEnd);
  if (state_.HasLasted(jogEndTimeout)) Fail("Jog Execution End Timeout!", errorJogTimeout);
}

// Move

void IobMotorBoard::InitMove() {
  const TWFaxis& axis = axes[0];
  const bool isAbsolute = request_.mode == moveAbsolute;
  Log(logProgress, "%s Move Request Position=%d Speed=%d Encoder=%d", isAbsolute ? "Absolute" : "Relative",
      request_.target, axis.moveSpeed.load(), axis.position.load());
  // The positions of an axis mean nothing before its first homing.
  if (isAbsolute && axis.refDone == 0) return FailWith(errorHomeNotExecuted, 0);
  WriteRamps(axis.moveAcc, axis.moveDec);
  commands_.Set(command::run, true);
  // This also clears the bit `reverse`, which is a part of the speed word and only for jogs.
  commands_.Set(command::speedWord, axis.moveSpeed);
  commands_.Set(command::target, TargetFor(request_));
  state_.Go(State::moveWaitPower);
}

void IobMotorBoard::WaitForMoveBegin() {
  if (FailOnBoardError()) return;
  if (Executes()) {
    // The board has begun the move, so the driver clears the order. The move itself runs on to its target.
    commands_.Set(command::motions, 0);
    return state_.Go(State::moveWait);
  }
  // Only "Execute" tells the driver that a move has begun. So a move that was over before the driver has seen
  // this bit fails here, too.
  if (state_.HasLasted(beginTimeout)) Fail("Move Execution Begin Timeout!", errorMoveNotStarted);
}

void IobMotorBoard::WaitForMoveEnd() {
  if (FailOnBoardError()) return;
  if (!Executes()) {
    Log(logProgress, "Move Target Reached");
    return state_.Go(State::moveEnd);
  }
  if (HasTimedOut()) Fail("Move Timeout!", errorMoveTimeout);
}

// Commands and endings

void IobMotorBoard::SetSpeed(std::int32_t speed, bool reverse) {
  commands_.Set(command::speed, speed);
  commands_.Set(command::reverse, reverse);
}

void IobMotorBoard::SetRunAlone() {
  commands_.Set(command::word, static_cast<std::int64_t>(command::run.Mask()));
}

bool IobMotorBoard::MayOrder() {
  if (!status_.IsSet(status::error)) return true;
  // The driver tells the board to reset the error in every cycle (AcknowledgeError). An error that stays ends
  // the motion.
  if (state_.HasLasted(longestReaction)) std::ignore = FailOnBoardError();
  return false;
}

bool IobMotorBoard::FailOnBoardError(const char* moment) {
  if (!status_.IsSet(status::error)) return false;
  const int code = static_cast<int>(status_.Get(status::errorCode));
  Log(logFaults, "%s Execution Error%s %d", NameOf(request_.motion), moment, code);
  if (request_.motion == TWFmotion::move && code == invalidParameter) {
    Log(logFaults, "Move Execution Parameter %d invalid",
        static_cast<int>(status_.Get(status::wrongParameter)));
  }
  FailWith(errorDriver, code);
  return true;
}

void IobMotorBoard::Fail(const char* text, TWFdriverError code, int subCode) {
  Log(logFaults, "%s", text);
  FailWith(code, subCode);
}

void IobMotorBoard::Raise(TWFdriverError code, int subCode) {
  failure_ = code;
  SetError(code, subCode);
}

void IobMotorBoard::FailWith(TWFdriverError code, int subCode) {
  Raise(code, subCode);
  const bool isOrdered = Executes() || commands_.Get(command::motions) != 0;
  // After an error that the driver has found itself, such as a time-out, the board may go on with its order.
  // So TakeOrderBack also takes the motor's power, and the next request waits until the board has had the
  // time to see that. After an error that the board reports (errorDriver) it is enough to clear the order:
  // the board has already ended the motion, and is not told to move again before it has reset its error.
  if (code != errorDriver && isOrdered) TakeOrderBack();
  commands_.Set(command::motions, 0);
  GoToEnd();
}

void IobMotorBoard::GoToEnd() {
  if (request_.motion == TWFmotion::home) state_.Go(State::homeEnd);
  if (request_.motion == TWFmotion::jog) state_.Go(State::jogEnd);
  if (request_.motion == TWFmotion::move) state_.Go(State::moveEnd);
}

void IobMotorBoard::TakeOrderBack() {
  isTakenBack_ = true;
  commands_.Set(command::run, false);
  commands_.Set(command::motions, 0);
}

void IobMotorBoard::ClearCommands() {
  commands_.Set(DropsPower() ? command::word : command::motions, 0);
}

void IobMotorBoard::End() {
  state_.Go(State::idle);
  Finish(0, request_.ticket, failure_);
}
