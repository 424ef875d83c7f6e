#include "drivers/drives/atv312.h"

#include <fmt/format.h>

#include "drivers/drives/drive_profile.h"
#include "frameworklib/core/upward.h"

using namespace cia402;

namespace {

// Where the values lie in the process data. The inverter sends its status word and the motor's speed.
constexpr ACC_FIELD statusWord = ACC_FIELD::Word(0), actualSpeed = ACC_FIELD::Word(2).Signed();
// The inverter receives its control word and the speed that the motor is to have.
constexpr ACC_FIELD controlWord = ACC_FIELD::Word(0), targetSpeed = ACC_FIELD::Word(1).Signed();
// While this bit of the control word is set, the inverter's own terminals start and stop the motor. The
// monitors show the bit as "Reverse".
constexpr ACC_FIELD terminalsCommand = ACC_FIELD::Bit(11);

/// The process data as the monitors show them, bit by bit. The inverter exchanges them in its sixth objects.
/// These get the identifiers that the second objects have by default, so they are the second ones for the
/// driver. The monitors show them as number 6.
constexpr io::Row ioRows[] = {
    io::Title("Status and inputs"),
    io::Received(2, "6"),
    io::Bit("Ready"),
    io::Bit("On"),
    io::Bit("Enable"),
    io::Bit("Fault"),
    io::Bit("Vset"),
    io::Bit("QuickStop"),
    io::Bit("Disabled"),
    io::Bit("Warning"),
    io::Skip(1),
    io::Bit("Remote"),
    io::Bit("Ref. Speed"),
    io::Bit("LFRD"),
    io::Skip(2),
    io::Bit("Stop key"),
    io::Bit("Reverse"),
    io::Run(6, io::Bit("D.IN:{}")),
    io::Skip(10),
    io::Signed(16, "Actual speed"),
    io::Unsigned(16, "A.IN:1"),
    io::Title("Cmds and outputs"),
    io::Sent(2, "6"),
    io::Bit("On"),
    io::Bit("Power"),
    io::Bit("QuickStop"),
    io::Bit("Enable"),
    io::Skip(3),
    io::Bit("Reset faults"),
    io::Skip(3),
    io::Bit("Reverse"),
    io::Bit("Stop"),
    io::Bit("Inj. stop"),
    io::Bit("Fast stop"),
    io::Skip(1),
    io::Unsigned(16, "Speed"),
    io::Skip(8),
    io::Run(3, io::Bit("Relay:{}")),
    io::Skip(5),
    io::Unsigned(16, "A.OUT:1"),
};

using enum ACC_DEV::PdoCommunication::Kind;
constexpr int onChange = 255;  // a type of transmission
constexpr int asItIs = -1;     // leaves the inverter's setting
/// How the inverter exchanges its objects. A row has the object's kind and number, its identifier without the
/// node's number, and the type of transmission. After these come the least time between two messages, in
/// 100 µs, and the longest time without one, in ms. The driver uses nothing of object 1.
constexpr ACC_DEV::PdoCommunication communication[] = {
    {nodeTransmits, 1, 0x180, asItIs, 0, 10'000},
    {nodeTransmits, 6, 0x280, onChange, 0, 60'000},
    {nodeReceives, 6, 0x300, onChange, 0, 0},
};
/// The word with the digital inputs, and with the relays.
constexpr std::uint32_t logicWord = Mapped(0x2016, 0x29, 16);
/// What the objects consist of.
constexpr ACC_DEV::PdoMapping mapping[] = {
    // Status word, digital inputs, speed, analog input.
    {nodeTransmits, 6, {Mapped(0x6041, 0, 16), logicWord, Mapped(0x6044, 0, 16), Mapped(0x2016, 0x2B, 16)}},
    // Control word, speed, relays, analog output.
    {nodeReceives, 6, {Mapped(0x6040, 0, 16), Mapped(0x6042, 0, 16), logicWord, Mapped(0x2016, 0x3E, 16)}},
};

/// `extendedControl` takes orders to the inverter, such as that to save its parameters.
constexpr DeviceObject softwareVersion{0x2003, 3, 2}, extendedControl{0x2037, 5, 2};

}  // namespace

std::shared_ptr<ATV312> ATV312::Create(std::string_view name, int id, std::string_view address) {
  return std::make_shared<ATV312>(name, id, address);
}

ATV312::ATV312(std::string_view name, int id, std::string_view address)
    : InverterDrive(name, id, address, ACC_DEV::nodeGuarding | ACC_DEV::resetAtConnect),
      state_(Name() + "::Jog", "IDLE,POWER,WAIT EXEC,WAIT RELEASE,WAIT END,END") {
  OfferChannels(digitalIn, status_, {.count = 16, .bit = 16});
  OfferChannels(analogIn, status_, {.bit = 48});
  OfferChannels(digitalOut, commands_, {.count = 8, .bit = 40});
  OfferChannels(analogOut, commands_, {.bit = 48});
  DescribeIo(ioRows);
  AddSdoTable(ObjectNames(), "ccr");  // the extension of a dump
}

int ATV312::InitDevice() {
  // The inverter has not told yet whether it has a fault, so it is reset without looking for one.
  PulseReset();
  if (!device->ConfigurePDOs(communication, mapping)) return initFailed;
  if (const int result = DownloadConfigFile(); result != initReady) return result;
  // Each half byte of this number is a digit of the version: 0x5154 means "V5.1 IE54".
  const std::int64_t digits = ReadNumber(softwareVersion).value_or(0);
  const auto digit = [&](int n) { return digits >> 4 * n & 0xF; };
  version.set(fmt::format("ATV312 V{}.{} IE{}{}", digit(3), digit(2), digit(1), digit(0)));
  commands_.Set(targetSpeed, 0);
  return initReady;
}

int ATV312::DownloadConfigFile() {
  constexpr int saveParameters = 2;  // an order for `extendedControl`
  if (configFile_.empty()) return initReady;
  bool hasChanged = false;
  const int result = DownloadDictionary(configFile_, Download::differences, &hasChanged);
  if (result == initReady && hasChanged) Write(extendedControl, saveParameters);
  return result;
}

bool ATV312::ResetFault() {
  if (axes[0].fault != 0) PulseReset();
  return true;
}

void ATV312::PulseReset() {
  constexpr int stepMs = 500;
  plat::Event never;  // is never set, so each wait lasts for its full time
  Write(object::controlWord, control::off);
  Upward.Wait(never, stepMs);
  Write(object::controlWord, control::resetFault);
  Upward.Wait(never, stepMs);
  Write(object::controlWord, control::off);
  wasControlBypassed_ = true;
}

bool ATV312::SetConfig(std::string_view name, TWFvalues values) {
  static constexpr ConfigKey keys[] = {
      {"ConfigFile", Member<&ATV312::configFile_>},
      {"Terminal Control", Member<&ATV312::SetTerminalControl>},
  };
  return ConfigureOrIgnore(keys, name, values);
}

void ATV312::SetTerminalControl(bool on) {
  hasTerminalControl_ = on;
  // The terminals only start and stop the motor. Its speed still comes with the process data.
  if (on) commands_.Set(targetSpeed, SpeedWord(axes[0].jogSpeed));
}

// The cycle

void ATV312::ReadProcessData() {
  // Without new process data there is nothing to read.
  if (device->rxChanged == 0) return;
  const std::int64_t word = status_.Get(statusWord);
  axes[0].speed = static_cast<std::int32_t>(status_.Get(actualSpeed));
  axes[0].ready = (word & status::ready) != 0;
  axes[0].fault = (word & status::fault) != 0;
}

void ATV312::Process() {
  static constexpr BitTexts statusTexts[] = {
      {"READY "},    {"ON "},    {"ENABLE "}, {"FAULT "},     {"VSET "}, {"", "QSTOP "},
      {"DISABLED "}, {"ALARM "}, {"BIT8"},    {"", "FLO "},   {"REF "},  {"LFRD "},
      {"BIT12"},     {"BIT13"},  {"STOP "},   {"REV", "FWD"},
  };
  RaiseEmergency();
  const bool isAtTerminals = hasTerminalControl_;
  commands_.Set(terminalsCommand, isAtTerminals);
  // A reset leaves the inverter with another control word than that of the process data. These are only sent
  // when they change, so they have to be sent again. That waits until no jog is under way: after a fault has
  // stopped the motor, the control word of the jog would start it again.
  const bool mayResend = isAtTerminals || state_.Is(State::idle);
  if (mayResend && wasControlBypassed_ && wasControlBypassed_.exchange(false)) device->txPdos[1].due = true;
  if (isAtTerminals) {
    // The driver carries out no jog now: also a jog that was under way has to wait. NextJog ends released
    // jogs and refuses other motions, so that nobody waits for them in vain.
    (void)NextJog();
    // A released jog whose motor has yet to stop gets its full time for that when the terminals give control
    // back.
    state_.ResetTimer();
  } else {
    RunJog();
  }
  LogStatus("etad", static_cast<unsigned>(status_.Get(statusWord)), statusTexts);
}

void ATV312::RunJog() {
  switch (state_.Get()) {
    case State::idle:
      if (NextJog()) PowerUp();
      return;
    case State::power:
    case State::waitExec:
    case State::waitRelease:
      // Only the last of these three states is ever found here.
      if (IsJogHeld()) return SendJogSpeed();
      commands_.Set(targetSpeed, 0);
      Log(logWords, "Jog Released");
      return state_.Go(State::waitEnd);
    case State::waitEnd:
      if (IsJogHeld()) {
        SendJogSpeed();
        state_.Go(State::waitRelease);
        return;
      }
      commands_.Set(targetSpeed, 0);  // since the release, "Terminal Control" may have set another speed
      if (!status_.IsSet(actualSpeed)) {
        state_.Go(State::end);
      } else if (state_.HasLasted(longestStopMs)) {
        // The motor has taken too long to stop, so it loses its power.
        commands_.Set(controlWord, control::off);
        EndJog(errorJogTimeout);
        state_.Go(State::idle);
      }
      return;
    case State::end:
      EndJog();
      // The motor loses its power, but the inverter stays ready for the next jog.
      commands_.Set(controlWord, control::switchedOn);
      return state_.Go(State::idle);
  }
}

void ATV312::PowerUp() {
  const std::int64_t word = status_.Get(statusWord);
  // The inverter goes from "disabled" to "ready", to "switched on" and to "enabled". It gets the order for a
  // step when it shows the step before.
  if ((word & status::disabled) != 0) return commands_.Set(controlWord, control::shutDown);
  if ((word & status::ready) == 0) return;
  if ((word & status::switchedOn) == 0) return commands_.Set(controlWord, control::switchedOn);
  SendJogSpeed();
  LogJogRequest(static_cast<int>(commands_.Get(targetSpeed)));
  commands_.Set(controlWord, control::enabled);
  // The state `power` is over at once. It is entered all the same, so that the log of the states names it.
  state_.Go(State::power);
  state_.Go(State::waitRelease);
}

void ATV312::SendJogSpeed() {
  const std::int64_t speed = axes[0].jogSpeed;
  commands_.Set(targetSpeed, SpeedWord(IsForward() ? speed : -speed));
}
