#include "drivers/drives/m200.h"

#include <algorithm>
#include <limits>

#include "drivers/drives/drive_profile.h"
#include "frameworklib/automation/bus/bus.h"
#include "platform/clock.h"

using cia402::Mapped;

namespace {

// Where the values lie in the first process-data object that the inverter sends, and in the first that it
// receives. `frequency` lies in both objects: the inverter sends the motor's present frequency, and receives
// the frequency that the motor is to have.
constexpr ACC_FIELD frequency = ACC_FIELD::Word(1).Signed();
// The status word and two of its bits. `healthy` means that the inverter has no fault, and `atZero` that the
// motor stands.
constexpr ACC_FIELD statusWord = ACC_FIELD::Word(0);
constexpr ACC_FIELD healthy = ACC_FIELD::Bit(0), atZero = ACC_FIELD::Bit(2);
// Bits of the control word. The motor turns only while `enable`, `automatic` and `run` are set.
constexpr ACC_FIELD enable = ACC_FIELD::Bit(0), reverse = ACC_FIELD::Bit(4), run = ACC_FIELD::Bit(5);
constexpr ACC_FIELD automatic = ACC_FIELD::Bit(7), reset = ACC_FIELD::Bit(13);

/// The process data as the monitors show them, bit by bit.
constexpr io::Row ioRows[] = {
    io::Title("Status and inputs"),
    io::Received(1),
    io::Bit("Drive Healthy"),
    io::Bit("Active"),
    io::Bit("Zero"),
    io::Bit("Below min"),
    io::Bit("Below set"),
    io::Bit("At frequency"),
    io::Bit("Above Set"),
    io::Bit("Rated Load"),
    io::Bit("Current limit"),
    io::Bit("Regenerating"),
    io::Bit("Braking IGBT"),
    io::Bit("Brk res Alarm"),
    io::Bit("Reverse cmd"),
    io::Bit("Reverse run"),
    io::Bit("Supply loss"),
    io::Skip(1),
    io::Signed(16, "speed"),
    io::Received(2),
    io::Skip(1),
    io::Run(4, io::Bit("D.IN:{}")),
    io::Skip(11),
    io::Run(2, io::Unsigned(16, "A.IN:{}")),
    io::Title("Cmds and outputs"),
    io::Sent(1),
    io::Bit("enable"),
    io::Bit("run fwd"),
    io::Bit("jog fwd"),
    io::Bit("run rev"),
    io::Bit("fwd/rev"),
    io::Bit("run"),
    io::Bit("not stop"),
    io::Bit("auto/manual"),
    io::Bit("anal/preset"),
    io::Bit("Jog rev"),
    io::Skip(2),
    io::Bit("trip"),
    io::Bit("reset"),
    io::Bit("whatchdog"),
    io::Skip(1),
    io::Signed(16, "Speed"),
    io::Sent(2),
    io::Bit("D.OUT:1"),
    io::Skip(15),
    io::Unsigned(16, "A.OUT:1"),
};

using enum ACC_DEV::PdoCommunication::Kind;
constexpr int onChange = 255;  // the type of transmission for objects that are sent when they change
constexpr int asItIs = -1;     // in place of a time: the inverter keeps the time that it has
/// How the inverter exchanges its objects of process data. A row has the object's kind and number, its CAN
/// identifier without the node's number, and the type of transmission. For what the inverter sends, the row
/// also has the least time between two messages, and the longest time without one, in ms. The driver knows
/// the objects by their identifiers. The inverter's third object of each direction gets the identifier that
/// usually belongs to the second, so for the driver it is the second.
constexpr ACC_DEV::PdoCommunication communication[] = {
    {nodeTransmits, 1, 0x180, onChange, asItIs, 200},
    {nodeReceives, 1, 0x200, onChange},
    {nodeTransmits, 3, 0x280, onChange, asItIs, 200},
    {nodeReceives, 3, 0x300, onChange},
};
/// The values that each object of process data carries.
constexpr ACC_DEV::PdoMapping mapping[] = {
    // Status word, frequency.
    {nodeTransmits, 1, {Mapped(0x200A, 40, 16), Mapped(0x2002, 1, 16)}},
    // Control word, frequency.
    {nodeReceives, 1, {Mapped(0x2006, 42, 16), Mapped(0x2001, 21, 16)}},
    // Digital inputs, the two analog inputs.
    {nodeTransmits, 3, {Mapped(0x2008, 20, 16), Mapped(0x2007, 1, 16), Mapped(0x2007, 2, 16)}},
    // Digital output, analog output.
    {nodeReceives, 3, {Mapped(0x2012, 31, 16), Mapped(0x2012, 11, 16)}},
};
/// Settings that each start writes into the inverter: index, sub-index, length in bytes and value. The first
/// is parameter 08.022, which says what the inverter's digital channel 2 is connected with. The others belong
/// to the inverter's bus module.
constexpr ACC_DEV::SdoWrite defaults[] = {{0x2008, 22, 2, 0}, {0x2831, 3, 4, 6042}, {0x2831, 2, 4, 2}};

constexpr DeviceObject softwareVersion{0x100A, 0, 16}, controlWord{0x2006, 42, 2};
constexpr DeviceObject ratedFrequency = DeviceObject{0x2005, 6, 4}.Signed();
constexpr DeviceObject ratedSpeed = DeviceObject{0x2005, 8, 4}.Signed();
/// A setting of the inverter's bus module, which each start sets to 1. The write has to name the setting's
/// length in bytes. So the start reads the setting first, which tells this length: 6 at most.
constexpr DeviceObject busModuleSwitch{0x2101, 14, 6};

/// The objects of the inverter that hold the name of its dictionary.
constexpr DeviceObject nameObjects[] = {{0x200B, 79, 4}, {0x200B, 80, 4}, {0x200B, 81, 4}, {0x200B, 82, 4}};
constexpr DriveDictionary::Kind dictionaryKind{.device = "Unidrive M200",
                                               .nameObjects = nameObjects,
                                               .nameLength = 16,
                                               .download = TWFdrv::Download::differences};

/// The rated speed is in tenths of a revolution per minute.
constexpr std::int64_t ratingUnitsPerRpm = 10;

}  // namespace

std::shared_ptr<M200> M200::Create(std::string_view name, int id, std::string_view address) {
  return std::make_shared<M200>(name, id, address);
}

M200::M200(std::string_view name, int id, std::string_view address)
    : InverterDrive(name, id, address, ACC_DEV::heartbeat),
      state_(Name(), "IDLE, JOG_START, JOG_WAIT_RESET, JOG_WAIT_RELEASE, JOG_WAIT_END, JOG_END"),
      dictionary_(*this, dictionaryKind) {
  // The analog output keeps this value, which is in the inverter's own unit, because no machine binds a
  // variable to the output.
  constexpr int initialAnalogOutput = 0x417F;
  outputs_.Set(ACC_FIELD::Word(1), initialAnalogOutput);
  OfferChannels(digitalIn, inputs_, {.count = 4, .bit = 1});  // bit 0 is none of the four inputs
  OfferChannels(analogIn, inputs_, {.count = 2, .bit = 16});
  OfferChannels(digitalOut, outputs_, {.count = 1});
  OfferChannels(analogOut, outputs_, {.count = 1, .bit = 16});
  DescribeIo(ioRows);
  AddSdoTable(ObjectNames(), "ccr");  // "ccr" is the extension of the file for a dump
}

bool M200::SetConfig(std::string_view name, TWFvalues values) {
  static constexpr ConfigKey keys[] = {
      {"ConfigFile", [](M200& self, std::string_view file) { self.dictionary_.file = file; }},
  };
  return ConfigureOrIgnore(keys, name, values);
}

bool M200::ResetFault() {
  constexpr int pulseMs = 200;
  // The control word is written as an object and not with the process data, because the cycle may not run
  // yet.
  Write(controlWord, static_cast<std::int64_t>(reset.Mask()));
  plat::sleep_ms(pulseMs);
  Write(controlWord, 0);
  commands_.Store(0);  // so the process data agree with what the inverter has now
  return true;
}

bool M200::IsJogging(int /*axis*/) const {
  return TWFdrv::IsJogging(0) || !state_.Is(State::idle);
}

// The start

int M200::InitDevice() {
  SetUpObjects();
  if (!device->ConfigurePDOs(communication, mapping)) return initFailed;
  ReadVersion();
  if (const int result = UpdateDictionary(); result != initReady) return result;
  ReadRating();
  return initReady;
}

void M200::SetUpObjects() {
  // `busModuleSwitch` is a setting of the inverter's bus module. It has to be written with the length that it
  // has in this inverter, which only a read tells. `busModuleSwitch.length` is the most that it can be.
  std::array<std::uint8_t, busModuleSwitch.length> present{};
  const int length = device->ReadSdo(busModuleSwitch.index, busModuleSwitch.subIndex, present);
  if (length > 0) device->WriteSdoValue(busModuleSwitch.index, busModuleSwitch.subIndex, length, 1);
  ResetFault();  // the inverter may still have a fault from before this start
  device->SendSdoList(defaults);
}

void M200::ReadVersion() {
  // The text goes on behind the version, as in "V01.04.02.06 CAN". So it is cut at the first character that
  // is neither a digit nor a point. The first 8 characters are kept in any case, among them the letter at the
  // beginning.
  constexpr std::size_t alwaysKept = 8;
  const std::string text = ReadText(softwareVersion).value_or("");
  version.set("M200 " + text.substr(0, text.find_first_not_of("0123456789.", alwaysKept)));
}

int M200::UpdateDictionary() {
  constexpr int savingMs = 200;
  if (!dictionary_.IsOutdated()) return initReady;
  if (const int result = dictionary_.Download(); result != initReady) return result;
  Write(cia402::object::storeParameters, cia402::saveSignature);
  plat::sleep_ms(savingMs);
  TheBus.ClearError();  // the inverter may leave the bus while it saves, which is no fault
  return initReady;
}

void M200::ReadRating() {
  const auto read = [this](DeviceObject object, std::int64_t& rating) {
    if (const std::int64_t value = ReadNumber(object).value_or(0); value > 0) rating = value;
  };
  read(ratedFrequency, ratedFrequency_);
  read(ratedSpeed, ratedSpeed_);
  // The log shows the values as they are stored: in 0.01 Hz and in tenths of a revolution per minute.
  Log(logSteps, "Max Hz=%d", static_cast<int>(ratedFrequency_));
  Log(logSteps, "Max rpm=%d", static_cast<int>(ratedSpeed_));
}

// The cycle

void M200::ReadProcessData() {
  // Without new process data there is nothing to read.
  if (device->rxChanged == 0) return;
  using Limits = std::numeric_limits<std::int32_t>;
  // At `ratedFrequency_` the motor has the speed `ratedSpeed_`, which is in tenths of a revolution per
  // minute.
  const std::int64_t rpm = status_.Get(frequency) * ratedSpeed_ / (ratedFrequency_ * ratingUnitsPerRpm);
  axes[0].speed = static_cast<std::int32_t>(std::clamp<std::int64_t>(rpm, Limits::min(), Limits::max()));
  axes[0].ready = status_.IsSet(healthy);
  axes[0].fault = !status_.IsSet(healthy);
}

void M200::Process() {
  // Each row has what the log says while the bit is set. The second text, if there is one, is for a clear
  // bit.
  static constexpr BitTexts statusTexts[] = {
      {"Healthy ", "Not_Healthy "},
      {"Active ", "Not_Active "},
      {"Zero ", "Not_Zero "},
      {"Below_min "},
      {"Below_set "},
      {"At_frequency ", "speed_not_reached "},
      {"Above_set "},
      {"Rated_load "},
      {"Current_limit"},
      {"Regenerating"},
      {"Brake_IGBT "},
      {"Brake_resist_Alarm "},
      {"Reverse_cmd ", "Forward_cmd "},
      {"Reverse_run ", "Forward_run "},
      {"Supply_loss "},
  };
  RaiseEmergency();  // raises an error only when the inverter has sent a new emergency message
  LogStatus("StatusWord", static_cast<unsigned>(status_.Get(statusWord)), statusTexts);
  // A jog also begins while the inverter has a fault, because the jog then resets the inverter first.
  if (!state_.Is(State::idle) || NextJog()) RunJog();
}

void M200::RunJog() {
  // The motor turns only while these two bits and the bit `run` are set. A jog begins and ends by `run`
  // alone. But ResetFault clears all bits, and a motor that takes too long to stop loses `enable`. So the two
  // are set again here.
  commands_.Set(enable, true);
  commands_.Set(automatic, true);
  switch (state_.Get()) {
    case State::idle:
      state_.Go(State::jogStart);
      return StartJog();
    case State::jogStart:
      return StartJog();
    case State::jogWaitReset:
      return WaitForReset();
    case State::jogWaitRelease:
      return WaitForRelease();
    case State::jogWaitEnd:
      // The jog ends when the motor stands: when its frequency is 0 and the inverter shows `atZero`. A motor
      // that takes too long to stop loses its power.
      if (!status_.IsSet(frequency) && status_.IsSet(atZero)) return state_.Go(State::jogEnd);
      if (!state_.HasLasted(longestStopMs)) return;
      commands_.Set(enable, false);
      state_.Go(State::idle);
      return EndJog(errorJogTimeout);
    case State::jogEnd:
      // The state changes first, because IsJogging looks at it: whoever has waited for the end must no longer
      // see a jog.
      state_.Go(State::idle);
      return EndJog();
  }
}

void M200::StartJog() {
  if (!IsJogHeld()) return state_.Go(State::jogEnd);
  // An inverter with a fault is reset first. WaitForReset then comes back to this state.
  if (!status_.IsSet(healthy)) {
    commands_.Set(reset, true);
    return state_.Go(State::jogWaitReset);
  }
  SendJogSpeed();
  LogJogRequest(static_cast<int>(commands_.Get(frequency)));
  commands_.Set(run, true);
  state_.Go(State::jogWaitRelease);
}

void M200::WaitForReset() {
  // The inverter resets its fault when the bit `reset` goes on. So the bit goes on and off until the inverter
  // is healthy. Each half of this pulse is long enough to be seen, as the inverter looks at its control word
  // only every few ms.
  constexpr int halfPulseMs = 100;
  const bool isHeld = IsJogHeld();
  if (!isHeld || status_.IsSet(healthy)) {
    commands_.Set(reset, false);
    return state_.Go(isHeld ? State::jogStart : State::jogEnd);
  }
  // `After` returns true each time that another half is over.
  if (state_.After(halfPulseMs)) commands_.Set(reset, !commands_.IsSet(reset));
}

void M200::WaitForRelease() {
  if (IsJogHeld()) {
    SendJogSpeed();
  } else {
    commands_.Set(run, false);
    Log(logWords, "Jog Released");
    state_.Go(State::jogWaitEnd);
  }
  // An inverter that fails ends the jog, whether or not the jog was released. The jog then does not wait
  // until the motor stands. The error itself is raised by RaiseEmergency. If that has happened by the time
  // the jog ends, the error is the jog's result.
  if (status_.IsSet(healthy)) return;
  commands_.Set(run, false);
  state_.Go(State::jogEnd);
}

void M200::SendJogSpeed() {
  // The inverter gets its speed as a frequency, which is `ratedFrequency_` at the speed `ratedSpeed_`. The
  // jog speed is in revolutions per minute, and `ratedSpeed_` in tenths of that, so `ratingUnitsPerRpm` (10)
  // converts them. The limit keeps this multiplication from running over. A product beyond the limit is too
  // much for the speed word anyway.
  constexpr std::int64_t limit = std::numeric_limits<std::int64_t>::max() / ratingUnitsPerRpm;
  const std::int64_t product = std::clamp(ratedFrequency_ * axes[0].jogSpeed, -limit, limit);
  commands_.Set(frequency, SpeedWord(product * ratingUnitsPerRpm / ratedSpeed_));
  // This bit alone tells the direction. The jog speed has no sign here, because the washer, whose brushes
  // this motor turns, asks for no speed below 0.
  commands_.Set(reverse, !IsForward());
}
