#include "drivers/drives/m200.h"

#include <algorithm>
#include <limits>

#include "drivers/drives/drive_profile.h"
#include "frameworklib/automation/bus/bus.h"
#include "platform/clock.h"

using cia402::Mapped;

namespace {

// The fields of the first received and the first sent object. `word` and `frequency` lie in both.
constexpr ACC_FIELD word = ACC_FIELD::Word(0), frequency = ACC_FIELD::Word(1).Signed();
constexpr ACC_FIELD healthy = ACC_FIELD::Bit(0), atZero = ACC_FIELD::Bit(2);
constexpr ACC_FIELD enable = ACC_FIELD::Bit(0), reverse = ACC_FIELD::Bit(4), run = ACC_FIELD::Bit(5);
constexpr ACC_FIELD automatic = ACC_FIELD::Bit(7), reset = ACC_FIELD::Bit(13);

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

// The inverter's third process-data objects get the default identifiers of the second, so the driver
// exchanges them as its second.
using enum ACC_DEV::PdoCommunication::Kind;
constexpr ACC_DEV::PdoCommunication communication[] = {
    {nodeTransmits, 1, 0x180, 255, -1, 200},
    {nodeReceives, 1, 0x200, 255},
    {nodeTransmits, 3, 0x280, 255, -1, 200},
    {nodeReceives, 3, 0x300, 255},
};
constexpr ACC_DEV::PdoMapping mapping[] = {
    {nodeTransmits, 1, {Mapped(0x200A, 40, 16), Mapped(0x2002, 1, 16)}},
    {nodeReceives, 1, {Mapped(0x2006, 42, 16), Mapped(0x2001, 21, 16)}},
    {nodeTransmits, 3, {Mapped(0x2008, 20, 16), Mapped(0x2007, 1, 16), Mapped(0x2007, 2, 16)}},
    {nodeReceives, 3, {Mapped(0x2012, 31, 16), Mapped(0x2012, 11, 16)}},
};
constexpr ACC_DEV::SdoWrite defaults[] = {{0x2008, 22, 2, 0}, {0x2831, 3, 4, 6042}, {0x2831, 2, 4, 2}};

constexpr DeviceObject softwareVersion{0x100A, 0, 16}, controlWord{0x2006, 42, 2};
constexpr DeviceObject ratedFrequency = DeviceObject{0x2005, 6, 4}.Signed();
constexpr DeviceObject ratedSpeed = DeviceObject{0x2005, 8, 4}.Signed();
/// The inverter tells the object's length, which is 6 bytes at most.
constexpr DeviceObject busModuleSwitch{0x2101, 14, 6};

constexpr DeviceObject nameObjects[] = {{0x200B, 79, 4}, {0x200B, 80, 4}, {0x200B, 81, 4}, {0x200B, 82, 4}};
constexpr DriveDictionary::Kind dictionaryKind{"Unidrive M200", nameObjects, 16,
                                               TWFdrv::Download::differences};

constexpr std::int64_t ratingUnitsPerRpm = 10;

}  // namespace

std::shared_ptr<M200> M200::Create(std::string_view name, int id, std::string_view address) {
  return std::make_shared<M200>(name, id, address);
}

M200::M200(std::string_view name, int id, std::string_view address)
    : InverterDrive(name, id, address, ACC_DEV::heartbeat),
      state_(Name(), "IDLE, JOG_START, JOG_WAIT_RESET, JOG_WAIT_RELEASE, JOG_WAIT_END, JOG_END"),
      dictionary_(*this, dictionaryKind) {
  constexpr int firstAnalogOutput = 0x417F;
  outputs_.Set(ACC_FIELD::Word(1), firstAnalogOutput);
  OfferChannels(digitalIn, inputs_, {.count = 4, .bit = 1});
  OfferChannels(analogIn, inputs_, {.count = 2, .bit = 16});
  OfferChannels(digitalOut, outputs_, {.count = 1});
  OfferChannels(analogOut, outputs_, {.count = 1, .bit = 16});
  DescribeIo(ioRows);
  AddSdoTable(ObjectNames(), "ccr");
}

bool M200::SetConfig(std::string_view name, TWFvalues values) {
  static constexpr ConfigKey keys[] = {
      {"ConfigFile", [](M200& self, std::string_view file) { self.dictionary_.file = file; }},
  };
  return ConfigureOrIgnore(keys, name, values);
}

bool M200::ResetFault() {
  constexpr int pulseMs = 200;
  Write(controlWord, static_cast<std::int64_t>(reset.Mask()));
  plat::sleep_ms(pulseMs);
  Write(controlWord, 0);
  commands_.Store(0);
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
  std::array<std::uint8_t, busModuleSwitch.length> present{};
  const int length = device->ReadSdo(busModuleSwitch.index, busModuleSwitch.subIndex, present);
  if (length > 0) device->WriteSdoValue(busModuleSwitch.index, busModuleSwitch.subIndex, length, 1);
  ResetFault();
  device->SendSdoList(defaults);
}

void M200::ReadVersion() {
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
  TheBus.ClearError();  // it may leave the bus while it saves
  return initReady;
}

void M200::ReadRating() {
  const auto read = [this](DeviceObject object, std::int64_t& rating) {
    if (const std::int64_t value = ReadNumber(object).value_or(0); value > 0) rating = value;
  };
  read(ratedFrequency, maxHz_);
  read(ratedSpeed, maxRpm_);
  Log(logSteps, "Max Hz=%d", static_cast<int>(maxHz_));
  Log(logSteps, "Max rpm=%d", static_cast<int>(maxRpm_));
}

// The cycle

void M200::ReadProcessData() {
  if (device->rxChanged == 0) return;
  using Limits = std::numeric_limits<std::int32_t>;
  const std::int64_t rpm = status_.Get(frequency) * maxRpm_ / (maxHz_ * ratingUnitsPerRpm);
  axes[0].speed = static_cast<std::int32_t>(std::clamp<std::int64_t>(rpm, Limits::min(), Limits::max()));
  axes[0].ready = status_.IsSet(healthy);
  axes[0].fault = !status_.IsSet(healthy);
}

void M200::Process() {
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
  RaiseEmergency();
  LogStatus("StatusWord", static_cast<unsigned>(status_.Get(word)), statusTexts);
  if (!state_.Is(State::idle) || NextJog()) RunJog();
}

void M200::RunJog() {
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
      if (!status_.IsSet(frequency) && status_.IsSet(atZero)) return state_.Go(State::jogEnd);
      if (!state_.HasLasted(longestStopMs)) return;
      commands_.Set(enable, false);
      state_.Go(State::idle);
      return EndJog(errorJogTimeout);
    case State::jogEnd:
      // Idle first: whoever waits for the end must not see the axis jog any more.
      state_.Go(State::idle);
      return EndJog();
  }
}

void M200::StartJog() {
  if (!IsJogHeld()) return state_.Go(State::jogEnd);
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
  // The bit's rise resets the fault, and the inverter looks at its words only every few ms.
  constexpr int halfPulseMs = 100;
  const bool isHeld = IsJogHeld();
  if (!isHeld || status_.IsSet(healthy)) {
    commands_.Set(reset, false);
    return state_.Go(isHeld ? State::jogStart : State::jogEnd);
  }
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
  if (status_.IsSet(healthy)) return;
  commands_.Set(run, false);
  state_.Go(State::jogEnd);
}

void M200::SendJogSpeed() {
  // What lies beyond this limit is too much for the speed word with any rating.
  constexpr std::int64_t limit = std::numeric_limits<std::int64_t>::max() / ratingUnitsPerRpm;
  const std::int64_t product = std::clamp(maxHz_ * axes[0].jogSpeed, -limit, limit);
  commands_.Set(frequency, SpeedWord(product * ratingUnitsPerRpm / maxRpm_));
  commands_.Set(reverse, !IsForward());
}
