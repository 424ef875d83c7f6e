#include "drivers/boards/iob183.h"

#include "platform/text.h"

using namespace motor_board;

namespace {

// Fields of `inputs_`. In old firmware the input "Ready" is where newer firmware has "Aux In".
constexpr ACC_FIELD auxIn = ACC_FIELD::Bit(16), limitHigh = ACC_FIELD::Bit(18), limitLow = ACC_FIELD::Bit(19);
constexpr ACC_FIELD oldReady = auxIn;
constexpr ACC_FIELD temperature = ACC_FIELD::Byte(4), humidity = ACC_FIELD::Byte(5);

/// An input of the axis, with the name under which it can be bound.
struct NamedInput {
  std::string_view name;
  ACC_FIELD field;
};
constexpr NamedInput axisInputs[] = {
    {"Aux In", auxIn},
    {"Home", input::home},
    {"Limit H", limitHigh},
    {"Limit L", limitLow},
};

// clang-format off
/// What the board sends, for the monitors. These rows follow `statusRows`, which this board has in common
/// with the IOB196. Object 2 stands here twice, because its first 16 bits, the level sensors, have a heading
/// of their own.
constexpr io::Row inputRows[] = {
    io::Bit("STO"),
    io::Skip(2),
    io::Unsigned(8, "Error"),
    io::Unsigned(8, "Parm error"),
    io::Unsigned(32, "Encoder"),
    io::Received(2),
    io::Skip(16),
    io::Bit("Aux In"),
    io::Bit("Home"),
    io::Bit("Limit H"),
    io::Bit("Limit L"),
    io::Bit("Dout Failure"),
    io::Bit("Ready"),
    io::Skip(1),
    io::Bit("Mot.Pwr.Supply"),
    io::Skip(8),
    io::Unsigned(8, "Temperature"),
    io::Unsigned(8, "Humidity"),
    io::Unsigned(16, "PTC"),
    io::Title("Level sensors"),
    io::Received(2),
    io::Bit("Min Level 1"), io::Bit("Max Level 1"),
    io::Bit("Min Level 2"), io::Bit("Max Level 2"),
    io::Bit("Min Level 3"), io::Bit("Max Level 3"),
    io::Bit("Min Level 4"), io::Bit("Max Level 4"),
    io::Bit("Min Level 5"), io::Bit("Max Level 5"),
    io::Bit("Min Level 6"), io::Bit("Max Level 6"),
    io::Bit("Min Level 7"), io::Bit("Max Level 7"),
    io::Bit("Min Level 8"), io::Bit("Max Level 8"),
    io::Title("Cmds and parms"),
};
/// What the board receives, for the monitors. These rows follow `commandRows`.
constexpr io::Row outputRows[] = {
    io::Bit("Encoder req"),
    io::Skip(6),
    io::Unsigned(15, "Speed"),
    io::Bit("Reverse"),
    io::Unsigned(32, "Target Pos."),
    io::Title("Valves"),
    io::Sent(2),
    io::Bit("Vi 1"), io::Bit("Vi 2"), io::Bit("Vi 3"), io::Bit("Vi 4"),
    io::Bit("Vr 1"), io::Bit("Vr 2"), io::Bit("Vr 3"), io::Bit("Vr 4"),
    io::Bit("Vi 5"), io::Bit("Vi 6"), io::Bit("Vi 7"), io::Bit("Vi 8"),
    io::Bit("Vr 5"), io::Bit("Vr 6"), io::Bit("Vr 7"), io::Bit("Vr 8"),
};
// clang-format on

constexpr auto objectNames = ObjectNames("Spare");  // "Spare" names the axis's object with sub-index 40
constexpr DeviceObject analogThreshold{0x2011, 16, 2};
/// These bits of the configuration word are set when the machine's configuration has left TWFaxis::option at
/// 0. What they do is up to the board's firmware.
constexpr int configureWithoutOption = 0b11;

/// Values that each start writes into the board. Each row has an object's index, sub-index and length, and
/// its value in the board's own unit.
constexpr ACC_DEV::SdoWrite defaults[] = {
    {axisIndex, 4, 2, 1},     // operation mode
    {axisIndex, 5, 2, 1250},  // positioning speed
    {axisIndex, 11, 4, 100},  // positioning error window
    {axisIndex, 28, 1, 55},   // KVal hold, which scales the voltage of a motor at rest
};

/// The sub-codes of errorHomeTimeout, which tell the two time-outs of a homing apart.
enum HomeTimeout { switchNotFound = 1, homingNotEnded = 2 };

constexpr IobBoard::Model model{.letters = "IOB183", .deviceName = "IO183", .code = 6};

}  // namespace

std::shared_ptr<IOB183> IOB183::Create(std::string_view name, int id, std::string_view address) {
  return std::make_shared<IOB183>(name, id, address);
}

IOB183::IOB183(std::string_view name, int id, std::string_view address)
    : IobMotorBoard(model, objectNames, name, id, address) {
  // When the board does not end its own homing, the base class raises errorHomeTimeout with the sub-code
  // `homingNotEnded`. When the home switch is not found, SearchHomeSwitch raises the error with the sub-code
  // `switchNotFound`.
  homeTimeoutSubCode_ = homingNotEnded;
  // The two analog channels are the temperature and the humidity that the board measures. The base class has
  // offered the digital channels already.
  OfferChannels(analogIn, environment_, {.count = 2});
  DescribeIo(statusRows);
  DescribeIo(inputRows);
  DescribeIo(commandRows);
  DescribeIo(outputRows);
}

bool IOB183::SetConfig(std::string_view name, TWFvalues values) {
  static constexpr ConfigKey keys[] = {
      {"ConfigFile", Member<&IOB183::configFile_>},
      {"AI Threshold", Member<&IOB183::analogThreshold_>},
      // The driver has no use for this setting. Without the row the log would call the setting unknown.
      {"PowerTimeout", [](IOB183&) {}},
  };
  return ConfigureOrIgnore(keys, name, values);
}

bool IOB183::GetInfo(std::string_view name, TWFvalues arguments, TWFanswer& answer) {
  static constexpr InfoKey keys[] = {
      // This answer is always an empty text, which stands for no error. The operator learns of an error of
      // this board when a motion fails with it.
      {infoErrorMessage, [](IOB183&) { return ""; }},
      {infoWarningMessage, Member<&IOB183::Warning>},
      {"D.IN PDO Address", [](IOB183& self) { return self.Inputs().Load(); }},
      {"D.OUT PDO Address", [](IOB183& self) { return self.Outputs().Load(); }},
      {"ENV Status Address", [](IOB183& self) { return self.Environment().Load(); }},
  };
  return Answer(keys, name, arguments, answer).value_or(false);
}

const char* IOB183::Warning() const {
  if (status_.IsSet(status::hasNoPower)) return "Driver power missing";
  return inputs_.IsSet(ReadyInput()) ? "" : "Motor disabled";
}

void IOB183::BindAxisInput(int axis, std::string_view name, TWFflag& variable) {
  for (const NamedInput& row : axisInputs) {
    if (plat::equal_ignoring_case(row.name, name)) return AddInputBit(variable, inputs_, row.field.offset);
  }
  TWFdrv::BindAxisInput(axis, name, variable);
}

// The start

bool IOB183::HasOldFirmware() const {
  return FirmwareVersion() < 104 || FirmwareVersion() == 9999;
}

ACC_FIELD IOB183::ReadyInput() const {
  return hasOldReadyInput_ ? oldReady : input::ready;
}

int IOB183::SetUp() {
  // With old firmware the input that tells that the motor is ready lies in another place (ReadyInput).
  hasOldReadyInput_ = HasOldFirmware();
  // StartNode lets a board on the computer's own CAN bus exchange process data. The board still takes
  // settings after that.
  device->StartNode();
  // The defaults are written before the dictionary (LoadConfiguration), so the dictionary can replace them.
  device->SendSdoList(defaults);
  if (const int result = LoadConfiguration(); result != initReady) return result;
  // LoadConfiguration has put the axis's configuration word into `configuration_`. On machines that do not
  // use this board's motor, TWFaxis::option is 0, and the driver sets two more bits of this word. What these
  // bits do is up to the board's firmware.
  Write(configuration_, configuration_.value | (axes[0].option == 0 ? configureWithoutOption : 0));
  // With a threshold of 0 the board keeps the one that it has.
  if (analogThreshold_ != 0) Write(analogThreshold, analogThreshold_);
  TakeRampsOfTheBoard();
  return initReady;
}

void IOB183::TakeRampsOfTheBoard() {
  const auto take = [&](KeptObject& ramp, std::initializer_list<plat::Shared<std::int32_t>*> words) {
    ramp.value = ReadNumber(ramp.object).value_or(0);
    for (plat::Shared<std::int32_t>* const word : words) {
      // 0 means that the machine's configuration has given no ramp for this motion.
      if (*word == 0) *word = static_cast<std::int32_t>(ramp.value);
    }
  };
  TWFaxis& axis = axes[0];
  take(acceleration_, {&axis.jogAcc, &axis.moveAcc, &axis.homeAcc});
  take(deceleration_, {&axis.jogDec, &axis.moveDec, &axis.homeDec});
}

// The cycle

void IOB183::ReadProcessData() {
  // The board sends temperature and humidity as one byte each, but an analog channel is a word. So the driver
  // copies them into `environment_`, whose first two words are the board's analog channels.
  environment_.Set(ACC_FIELD::Word(0), inputs_.Get(temperature));
  environment_.Set(ACC_FIELD::Word(1), inputs_.Get(humidity));
  ReadAxis(ReadyInput());
  axes[0].posLimit = inputs_.IsSet(limitHigh);
  axes[0].negLimit = inputs_.IsSet(limitLow);
}

void IOB183::WorkAtRest() {
  // Limits are positions, and these mean nothing before the axis has been homed.
  if (axes[0].refDone != 0 && HaveLimitsChanged()) WriteLimits();
}

void IOB183::WriteRamps(std::int32_t acceleration, std::int32_t deceleration) {
  WriteIfChanged(acceleration_, acceleration);
  WriteIfChanged(deceleration_, deceleration);
}

// The search for the home switch

void IOB183::RunOwnState() {
  switch (state_.Get()) {
    case State::homeInit:
      return InitHome();
    case State::homeSetParms:
      // The board needs this time to take the values that InitHome has written.
      if (!state_.HasLasted(settleTime)) return;
      // When the axis is on its home switch already, no search is needed.
      return state_.Go(axes[0].homeInput != 0 ? State::homeExecute : State::homeSearchStart);
    case State::homeSearchStart:
      if (!MayOrder()) return;  // the order waits while the board shows an error
      // The search is a jog towards the switch, in reverse and at the fast speed of a homing.
      commands_.Set(command::startJog, true);
      SetSpeed(axes[0].homeValue2, /*reverse=*/true);
      return state_.Go(State::homeSearchWait);
    case State::homeSearchWait:
      return SearchHomeSwitch();
    case State::homeSearchEnd:
      return EndSearch();
    case State::homeExecute:
      return ExecuteHome();
    default:
      return;
  }
}

void IOB183::InitHome() {
  const TWFaxis& axis = axes[0];
  // `homeValue1` is the slow speed of a homing, and `homeValue2` the fast one. The board numbers its two
  // speeds the other way round.
  Write(object::homeSpeed1, axis.homeValue2);
  Write(object::homeSpeed2, axis.homeValue1);
  WriteRamps(axis.homeAcc, axis.homeDec);
  commands_.Set(command::run, true);
  // The board now gets speed and direction for a jog towards the home switch. RunOwnState orders this jog
  // after a pause, if the axis is not on the switch then.
  SetSpeed(axis.homeValue2, /*reverse=*/true);
  Log(logProgress, "Home");
  state_.Go(State::homeSetParms);
}

void IOB183::SearchHomeSwitch() {
  if (Executes()) {
    // The board has begun the jog, so the driver clears the order. The jog itself runs on until "Stop Jog".
    commands_.Set(command::startJog, false);
  } else if (state_.HasLasted(beginTimeout)) {
    // The time to begin the jog is over, and no jog runs. Either the jog has never begun, or the board has
    // ended it, for example because of an error. The homing fails in both cases.
    return Fail("Home Execution Begin Timeout (search phase)", errorHomeNotStarted);
  } else if (commands_.IsSet(command::startJog)) {
    return;  // the jog has not begun yet
  }
  // The jog has begun by now. Even if it has ended again within `beginTimeout`, it may have brought the axis
  // onto the switch.
  if (axes[0].homeInput != 0) return StopSearch();
  if (!HasTimedOut()) return;
  // The axis has not reached the switch within its time-out (TWFaxis::timeout). The error is raised now, and
  // the homing ends with it once the jog has stopped.
  Log(logFaults, "Home Execution Timeout (Sensor not found)");
  Raise(errorHomeTimeout, switchNotFound);
  StopSearch();
}

void IOB183::StopSearch() {
  commands_.Set(command::startJog, false);
  commands_.Set(command::stopJog, true);
  state_.Go(State::homeSearchEnd);
}

void IOB183::EndSearch() {
  // "Stop Jog" stays on for at least this time in ms. The board looks at its commands every few milliseconds,
  // so it sees the order.
  constexpr int stopTime = 20;
  if (!Executes()) {
    if (failure_ != 0) return state_.Go(State::homeEnd);  // the search has failed
    if (state_.HasLasted(stopTime)) state_.Go(State::homeExecute);
  } else if (state_.HasLasted(jogEndTimeout)) {
    // The board has not ended the jog in time.
    if (failure_ == 0) return Fail("Jog Execution End Timeout!", errorJogTimeout);
    // The search had failed before, and its error is raised already. Fail would raise another one. So the
    // driver only takes back the jog's order and the motor's power, and ends the homing.
    TakeOrderBack();
    state_.Go(State::homeEnd);
  }
}
