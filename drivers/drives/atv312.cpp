#include "drivers/drives/atv312.h"

#include <fmt/format.h>

#include "drivers/drives/drive_profile.h"
#include "frameworklib/core/upward.h"

using namespace cia402;

namespace {

constexpr ACC_FIELD statusWord = ACC_FIELD::Word(0), actualSpeed = ACC_FIELD::Word(2).Signed();
constexpr ACC_FIELD controlWord = ACC_FIELD::Word(0), targetSpeed = ACC_FIELD::Word(1).Signed();
constexpr ACC_FIELD terminalsCommand = ACC_FIELD::Bit(11);

// The inverter's sixth process-data objects get the default identifiers of the second, so the driver
// exchanges them as its second.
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
constexpr ACC_DEV::PdoCommunication communication[] = {
    {nodeTransmits, 1, 0x180, -1, 0, 10'000},
    {nodeTransmits, 6, 0x280, 255, 0, 60'000},
    {nodeReceives, 6, 0x300, 255, 0, 0},
};
constexpr std::uint32_t logicWord = Mapped(0x2016, 0x29, 16);
constexpr ACC_DEV::PdoMapping mapping[] = {
    {nodeTransmits, 6, {Mapped(0x6041, 0, 16), logicWord, Mapped(0x6044, 0, 16), Mapped(0x2016, 0x2B, 16)}},
    {nodeReceives, 6, {Mapped(0x6040, 0, 16), Mapped(0x6042, 0, 16), logicWord, Mapped(0x2016, 0x3E, 16)}},
};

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
  AddSdoTable(ObjectNames(), "ccr");
}

int ATV312::InitDevice() {
  PulseReset();  // it has not told yet whether it has a fault
  if (!device->ConfigurePDOs(communication, mapping)) return initFailed;
  if (const int result = DownloadConfigFile(); result != initReady) return result;
  const std::int64_t digits = ReadNumber(softwareVersion).value_or(0);
  const auto digit = [&](int n) { return digits >> 4 * n & 0xF; };
  version.set(fmt::format("ATV312 V{}.{} IE{}{}", digit(3), digit(2), digit(1), digit(0)));
  commands_.Set(targetSpeed, 0);
  return initReady;
}

int ATV312::DownloadConfigFile() {
  constexpr int saveParameters = 2;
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
  plat::Event never;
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
  if (on) commands_.Set(targetSpeed, SpeedWord(axes[0].jogSpeed));
}

// The cycle

void ATV312::ReadProcessData() {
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
  // A reset leaves the inverter with another control word than the process data, which only go out when they
  // change: so they are sent again. Not in a jog, which the inverter would then start again after a fault has
  // stopped it.
  const bool mayResend = isAtTerminals || state_.Is(State::idle);
  if (mayResend && wasControlBypassed_ && wasControlBypassed_.exchange(false)) device->txPdos[1].due = true;
  if (isAtTerminals) {
    // The state stands still, but nobody is kept waiting for a released jog or another motion.
    (void)NextJog();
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
      commands_.Set(targetSpeed, 0);  // the terminals may have had another since the release
      if (!status_.IsSet(actualSpeed)) {
        state_.Go(State::end);
      } else if (state_.HasLasted(longestStopMs)) {
        commands_.Set(controlWord, control::off);
        EndJog(errorJogTimeout);
        state_.Go(State::idle);
      }
      return;
    case State::end:
      EndJog();
      commands_.Set(controlWord, control::switchedOn);
      return state_.Go(State::idle);
  }
}

void ATV312::PowerUp() {
  const std::int64_t word = status_.Get(statusWord);
  if ((word & status::disabled) != 0) return commands_.Set(controlWord, control::shutDown);
  if ((word & status::ready) == 0) return;
  if ((word & status::switchedOn) == 0) return commands_.Set(controlWord, control::switchedOn);
  SendJogSpeed();
  LogJogRequest(static_cast<int>(commands_.Get(targetSpeed)));
  commands_.Set(controlWord, control::enabled);
  state_.Go(State::power);
  state_.Go(State::waitRelease);
}

void ATV312::SendJogSpeed() {
  const std::int64_t speed = axes[0].jogSpeed;
  commands_.Set(targetSpeed, SpeedWord(IsForward() ? speed : -speed));
}
