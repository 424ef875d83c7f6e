#include "drivers/boards/iob196.h"

#include <utility>

#include "platform/clock.h"

using namespace motor_board;

namespace {

/// Bits of the command word that only this board has.
constexpr ACC_FIELD setEncoder = ACC_FIELD::Bit(10), overrideBrake = ACC_FIELD::Bit(13);

/// What the board sends, for the monitors. These rows follow `statusRows`, which this board has in common
/// with the IOB183.
constexpr io::Row inputRows[] = {
    io::Bit("Emergency"),
    io::Skip(2),
    io::Unsigned(8, "Error"),
    io::Unsigned(8, "Parm error"),
    io::Signed(32, "Encoder"),
    io::Received(2),
    io::Run(3, io::Bit("D.IN:{}")),
    io::Skip(14),
    io::Bit("Home"),
    io::Skip(2),
    io::Bit("Dout Failure"),
    io::Bit("Ready"),
    io::Title("Cmds and outputs"),
};
/// What the board receives, for the monitors. These rows follow `commandRows`.
constexpr io::Row outputRows[] = {
    io::Bit("Req encoder"), io::Bit("Set encoder"),        io::Skip(5), io::Unsigned(15, "Speed"),
    io::Bit("Reverse"),     io::Signed(32, "Target Pos."), io::Sent(2), io::Run(2, io::Bit("D.OUT:{}")),
};

/// The names of the command word's bits in the log.
constexpr std::string_view commandNames[] = {"RELPOS ", "ABSPOS ",       "START_JOG ", "STOP_JOG ",
                                             "HOME ",   "UNLOCK BRAKE ", "MOTOR_RUN ", "RESET ",
                                             "ABORT ",  "REQ_ENCODER",   "SET_ENCODER"};

constexpr auto objectNames = ObjectNames("Invert home switch");
constexpr DeviceObject invertHomeSwitch{axisIndex, 40, 1};
constexpr int firstVersionThatInverts = 106;
/// Bits of the configuration word.
constexpr int configureBrake = 1 << 3, configureReverse = 1 << 14;

/// Values that each start writes into the board. Each row has an object's index, sub-index and length, and
/// its value in the board's own unit.
constexpr ACC_DEV::SdoWrite defaults[] = {
    {axisIndex, 5, 2, 10'000},  // positioning speed
    {axisIndex, 7, 2, 2000},    // acceleration
    {axisIndex, 8, 2, 2000},    // deceleration
};

/// With `Packages::different` the board is also updated by a package that is older than its firmware.
constexpr IobBoard::Model model{
    .letters = "IOB196", .deviceName = "IO196", .code = 8, .packages = ACC_DEV::Packages::different};

}  // namespace

std::shared_ptr<IOB196> IOB196::Create(std::string_view name, int id, std::string_view address) {
  return std::make_shared<IOB196>(name, id, address);
}

IOB196::IOB196(std::string_view name, int id, std::string_view address)
    : IobMotorBoard(model, objectNames, name, id, address) {
  // The base class has offered the channels already.
  DescribeIo(statusRows);
  DescribeIo(inputRows);
  DescribeIo(commandRows);
  DescribeIo(outputRows);
}

bool IOB196::SetConfig(std::string_view name, TWFvalues values) {
  static constexpr ConfigKey keys[] = {
      {"ConfigFile", Member<&IOB196::configFile_>},
      {"PowerTimeout", Member<&IOB196::powerTimeout_>},
      {"InvertHomeSwitch", Member<&IOB196::invertsHomeSwitch_>},
      {"Brake", Member<&IOB196::hasBrake_>},
      {"BrakeOverride", Member<&IOB196::brakeOverride_>},
      {"EncoderRoundUp", Member<&IOB196::revolution_>},
      {"ReverseDirection", Member<&IOB196::isReversed_>},
      {"Encoder", Member<&IOB196::SetEncoder>},
  };
  return ConfigureOrIgnore(keys, name, values);
}

bool IOB196::GetInfo(std::string_view name, TWFvalues arguments, TWFanswer& answer) {
  // Both answers are always an empty text, which stands for no error and no warning. The operator learns of
  // an error of this board when a motion fails with it.
  static constexpr InfoKey keys[] = {
      {infoErrorMessage, [](IOB196&) { return ""; }},
      {infoWarningMessage, [](IOB196&) { return ""; }},
  };
  return Answer(keys, name, arguments, answer).value_or(false);
}

int IOB196::SetUp() {
  const TWFaxis& axis = axes[0];
  // StartNode lets a board on the computer's own CAN bus exchange process data. The board still takes
  // settings after that.
  device->StartNode();
  // The defaults are written before the dictionary (LoadConfiguration), so the dictionary can replace them.
  device->SendSdoList(defaults);
  if (const int result = LoadConfiguration(); result != initReady) return result;
  // Without a dictionary the driver itself tells the board the speeds of a homing and, if the firmware knows
  // this setting, whether the home switch is inverted. The board's speed 1 is the fast speed, which is
  // `homeValue2` of the axis.
  if (configFile_.empty()) {
    Write(homeSpeed1_, axis.homeValue2);
    Write(homeSpeed2_, axis.homeValue1);
    if (FirmwareVersion() >= firstVersionThatInverts) Write(invertHomeSwitch, invertsHomeSwitch_);
  }

  // LoadConfiguration has put the axis's configuration word into `configuration_`. The driver adds the bits
  // for its settings and for the software limits.
  std::int64_t configuration = configuration_.value;
  if (hasBrake_) configuration |= configureBrake;
  if (isReversed_) configuration |= configureReverse;
  // Equal software limits mean that there are none.
  if (axis.minPosition != axis.maxPosition) {
    configuration |= configureLimits;
    Write(minimum_, axis.minPosition);
    Write(maximum_, axis.maxPosition);
  }
  Write(configuration_, configuration);
  return initReady;
}

// The cycle

void IOB196::ReadProcessData() {
  ReadAxis(input::ready);
}

void IOB196::BeginCycle() {
  const std::int64_t word = commands_.Get(command::word);
  if (Logs(logWords) && std::exchange(loggedCommands_, word) != word) {
    LogBits(logWords, "cmds: ", word, commandNames);
  }
  // A motion can clear the whole command word, so this bit is set anew in each cycle.
  commands_.Set(overrideBrake, brakeOverride_);
  if (HaveLimitsChanged()) WriteLimits();
}

void IOB196::OnBoardError() {
  Log(logFaults, "Error code: %d ", static_cast<int>(status_.Get(status::errorCode)));
}

void IOB196::RunOwnState() {
  switch (state_.Get()) {
    case State::homeInit:
      return InitHome();
    case State::homeWaitSdo:
      // The board needs this time to take the speeds that InitHome has written.
      if (state_.HasLasted(settleTime)) state_.Go(State::homeWaitPower);
      return;
    case State::homeWaitPower:
      // InitHome has switched the motor on, and `settleTime` has passed since then. So no wait for the power
      // is left here, and the board's homing is ordered.
      return ExecuteHome();
    case State::moveResetEncoder:
      return WaitForEncoderReset();
    default:
      return;
  }
}

void IOB196::InitHome() {
  // The board's speed 1 is the fast speed of a homing, which is `homeValue2` of the axis.
  WriteIfChanged(homeSpeed1_, axes[0].homeValue2);
  WriteIfChanged(homeSpeed2_, axes[0].homeValue1);
  commands_.Set(command::run, true);
  Log(logProgress, "Home request");
  state_.Go(State::homeWaitSdo);
}

// A rotating axis

std::int64_t IOB196::TargetFor(const Request& move) {
  // A rotating axis makes all its moves in one direction. So a target that lies behind the axis is moved on
  // by one revolution. `revolution` is below 0 for an axis that turns in reverse, and 0 for one that does not
  // rotate. The target of a relative move is a distance and does not fit this comparison. But the only axis
  // with this board is the wiper, and the program moves the wiper only to absolute positions.
  const std::int32_t revolution = revolution_, encoder = axes[0].position;
  const bool isBehind =
      (revolution > 0 && move.target < encoder) || (revolution < 0 && move.target > encoder);
  if (!isBehind) return move.target;
  const std::int64_t target = std::int64_t{move.target} + revolution;
  // In the log `cur_pos` is the target that was requested, and `encoder` is where the axis stands.
  Log(logProgress, "Roundup adjustment: encoder=%d cur_pos=%d new_pos=%d", encoder, move.target,
      static_cast<int>(target));
  return target;
}

void IOB196::EndMove() {
  const std::int32_t revolution = revolution_;
  // An axis that does not rotate keeps its encoder's value. So does one whose move has failed, because it is
  // not at its target.
  if (revolution == 0 || failure_ != 0) return End();
  // TargetFor adds at most one revolution to a target. That is enough only while the encoder's value is
  // within one revolution, so each successful move ends by setting the encoder back to such a value.
  //
  // After an absolute move the encoder gets the value of the target, even if the axis has stopped just past
  // the target. Otherwise a second move to the same target would make a whole revolution. The target of a
  // relative move is only a distance, so the encoder's own value is used then. An axis that turns in reverse
  // has positions below 0, and the remainder keeps this sign.
  const bool isAbsolute = request_.mode == moveAbsolute;
  OrderEncoder((isAbsolute ? commands_.Get(command::target) : axes[0].position.load()) % revolution);
  state_.Go(State::moveResetEncoder);
}

void IOB196::WaitForEncoderReset() {
  // The board shows "Execute" when it has taken the value. If that does not happen in time, SetError makes
  // the move fail, and the order is taken back. The board may not see this at once, so the next motion has to
  // wait a moment (isTakenBack_).
  if (!Executes()) {
    if (!HasTimedOut()) return;
    isTakenBack_ = true;
    SetError(errorResetEncoderTimeout);
  }
  commands_.Set(setEncoder, false);
  End();
}

// Setting the encoder

bool IOB196::SetEncoder(std::int32_t value) {
  // The board still shows "Execute" for a moment after the order has ended. This pause lets the moment pass
  // before the caller goes on.
  constexpr int restMs = 200;
  // Setting the encoder turns nothing. So the request gets a new mandate, and works even after a stop that
  // has ended the caller's.
  const TWFmandate::Scope scope{TWFmandate()};
  wantedEncoder_ = value;
  const TWFaxisResult result = RunOwnRequest(0, axes[0].timeout);
  plat::sleep_ms(restMs);
  return result == axisDone;
}

void IOB196::OrderEncoder(std::int64_t value) {
  commands_.Set(command::target, value);
  commands_.Set(setEncoder, true);
}

void IOB196::BeginOwnRequest() {
  OrderEncoder(wantedEncoder_);
}

bool IOB196::ServeOwnRequest() {
  // A move of a rotating axis also sets the bit `setEncoder` at its end (EndMove), and clears it before the
  // axis is idle. This function is called only while the axis is idle. So here the bit belongs to a request
  // of SetEncoder.
  if (!commands_.IsSet(setEncoder)) return false;
  // The request ends when the board shows "Execute", which means that it has taken the value. The request
  // also ends when its caller has given up waiting.
  if (Executes() || !IsRequested(0, TWFmotion::own)) {
    // If the board has not shown "Execute", the order is taken back. The board may not see this at once, so
    // the next motion has to wait a moment.
    isTakenBack_ = !Executes();
    commands_.Set(setEncoder, false);
    End();
  }
  return true;
}
