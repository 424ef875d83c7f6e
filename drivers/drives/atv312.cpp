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
// monitors call the bit "Reverse", but the motor's direction is the sign of its speed.
constexpr ACC_FIELD terminalsCommand = ACC_FIELD::Bit(11);

/// The process data as the monitors show them, bit by bit. The inverter has them in its sixth object of each
/// direction, so the monitors show the number 6. On the bus these objects get the identifiers that usually
/// belong to the second objects. That makes them the second objects for the driver.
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
constexpr int onChange = 255;  // the type of transmission for objects that are sent when they change
constexpr int asItIs = -1;     // leaves the type of transmission as the inverter has it
/// How the inverter exchanges its objects of process data. A row has the object's kind and number, its
/// identifier without the node's number, and the type of transmission. After these come the least time
/// between two messages, in 100 µs, and the longest time without one, in ms. The inverter sends object 1 as
/// well, but the driver uses nothing of it.
constexpr ACC_DEV::PdoCommunication communication[] = {
    {nodeTransmits, 1, 0x180, asItIs, 0, 10'000},
    {nodeTransmits, 6, 0x280, onChange, 0, 60'000},
    {nodeReceives, 6, 0x300, onChange, 0, 0},
};
/// A word of the inverter with a bit for each digital signal. The inverter sends its digital inputs in this
/// word, and receives the states of its relays.
constexpr std::uint32_t logicWord = Mapped(0x2016, 0x29, 16);
/// The values that each object of process data carries.
constexpr ACC_DEV::PdoMapping mapping[] = {
    // Status word, digital inputs, speed, analog input.
    {nodeTransmits, 6, {Mapped(0x6041, 0, 16), logicWord, Mapped(0x6044, 0, 16), Mapped(0x2016, 0x2B, 16)}},
    // Control word, speed, relays, analog output.
    {nodeReceives, 6, {Mapped(0x6040, 0, 16), Mapped(0x6042, 0, 16), logicWord, Mapped(0x2016, 0x3E, 16)}},
};

/// `extendedControl` takes orders to the inverter, such as the order to save its parameters.
constexpr DeviceObject softwareVersion{0x2003, 3, 2}, extendedControl{0x2037, 5, 2};

}  // namespace

std::shared_ptr<ATV312> ATV312::Create(std::string_view name, int id, std::string_view address) {
  return std::make_shared<ATV312>(name, id, address);
}

ATV312::ATV312(std::string_view name, int id, std::string_view address)
    : InverterDrive(name, id, address, ACC_DEV::nodeGuarding | ACC_DEV::resetAtConnect),
      state_(Name() + "::Jog", "IDLE,POWER,WAIT EXEC,WAIT RELEASE,WAIT END,END") {
  // The process data have room for 16 digital inputs and 8 outputs, of which the inverter uses the first 6
  // and 3. An offer without `count` reaches to the end of its image, which is one analog channel here.
  OfferChannels(digitalIn, status_, {.count = 16, .bit = 16});
  OfferChannels(analogIn, status_, {.bit = 48});
  OfferChannels(digitalOut, commands_, {.count = 8, .bit = 40});
  OfferChannels(analogOut, commands_, {.bit = 48});
  DescribeIo(ioRows);
  AddSdoTable(ObjectNames(), "ccr");  // "ccr" is the extension of the file for a dump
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
  commands_.Set(targetSpeed, 0);  // until the cycle gives the motor a speed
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
  constexpr int stepMs = 500;  // the first two control words stay for this time each
  // This event is never set, so each wait lasts for its full time. Unlike a plain sleep, Upward.Wait keeps
  // the panel's windows repainted when it is the panel's thread that waits.
  plat::Event never;
  // The fault is reset when the bit `resetFault` goes on, so the bit has to be off before.
  Write(object::controlWord, control::off);
  Upward.Wait(never, stepMs);
  Write(object::controlWord, control::resetFault);
  Upward.Wait(never, stepMs);
  Write(object::controlWord, control::off);
  // The inverter no longer has the control word of the process data. Because of this flag, Process sends that
  // control word again.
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
  RaiseEmergency();  // raises an error if the inverter has reported a fault of its own
  // With terminal control, switches at the inverter's own terminals start and stop the motor.
  const bool isAtTerminals = hasTerminalControl_;
  commands_.Set(terminalsCommand, isAtTerminals);
  // A reset writes a control word of its own into the inverter. Afterwards `commands_`, which holds this
  // driver's control word, has to be sent again. That happens by itself only when a value has changed, so
  // here the object is marked as due. During a jog this has to wait: the driver's control word then gives the
  // motor power, and would start a motor again that a fault has stopped. With terminal control it need not
  // wait, because then no control word starts the motor.
  const bool mayResend = isAtTerminals || state_.Is(State::idle);
  if (mayResend && wasControlBypassed_ && wasControlBypassed_.exchange(false)) device->txPdos[1].due = true;
  if (isAtTerminals) {
    // The driver carries out no jog now, and also a jog that was under way has to wait. NextJog is only
    // called because it ends released jogs and refuses other motions, so that nobody waits for them in vain.
    (void)NextJog();
    // A released jog whose motor has yet to stop gets its full time for that when the terminals give control
    // back.
    state_.ResetTimer();
  } else {
    RunJog();
  }
  // "etad" stands for the status word in the log.
  LogStatus("etad", static_cast<unsigned>(status_.Get(statusWord)), statusTexts);
}

void ATV312::RunJog() {
  switch (state_.Get()) {
    case State::idle:
      // The power-up takes several cycles, all in the state `idle`. NextJog returns true in each of them
      // while the jog is requested. The last call of PowerUp starts the jog, and enters `waitRelease`.
      if (NextJog()) PowerUp();
      return;
    case State::power:
    case State::waitExec:
    case State::waitRelease:
      // A cycle finds only `waitRelease` here. The other two states are there for the list of names that the
      // monitors and the log use (State).
      if (IsJogHeld()) return SendJogSpeed();
      commands_.Set(targetSpeed, 0);
      Log(logWords, "Jog Released");
      return state_.Go(State::waitEnd);
    case State::waitEnd:
      // The motor slows down after the release. If the jog is requested again meanwhile, it simply goes on.
      if (IsJogHeld()) {
        SendJogSpeed();
        state_.Go(State::waitRelease);
        return;
      }
      // The setting "Terminal Control" leaves the motor to switches at the inverter for a while, and sets a
      // speed for that. This may have happened since the release, so the speed is set to 0 once more.
      commands_.Set(targetSpeed, 0);
      if (!status_.IsSet(actualSpeed)) {
        state_.Go(State::end);
      } else if (state_.HasLasted(longestStopMs)) {
        // The motor has taken too long to stop. So the inverter is switched off altogether, and does not stay
        // ready for the next jog.
        commands_.Set(controlWord, control::off);
        EndJog(errorJogTimeout);
        state_.Go(State::idle);
      }
      return;
    case State::end:
      EndJog();
      // The motor loses its power, but the inverter stays switched on for the next jog.
      commands_.Set(controlWord, control::switchedOn);
      return state_.Go(State::idle);
  }
}

void ATV312::PowerUp() {
  const std::int64_t word = status_.Get(statusWord);
  // The inverter goes from "disabled" to "ready", to "switched on" and to "enabled". It gets the order for a
  // step when it shows the step before. The order that leads to "ready" is called `shutDown`. While the
  // inverter shows neither "disabled" nor "ready", for example because of a fault, this function only waits.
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
