#include "machine/commands/environment.h"

#include <algorithm>
#include <random>

#include "machine/commands/status.h"
#include "machine/plotter.h"
#include "model/codes/machine_errors.h"
#include "model/inks.h"
#include "model/parameters.h"
#include "model/records/climate_log.h"
#include "model/records/events.h"
#include "model/words/head_state.h"
#include "model/words/job_state.h"
#include "model/words/machine_state.h"
#include "model/words/warnings.h"
#include "platform/clock.h"
#include "platform/number.h"

RoomClimate Room;
std::array<plat::Shared<InkLevel>, inkChannelLimit> InkChannelLevel;
std::array<plat::Shared<float>, inkChannelLimit> InkChannelMeniscus;
std::array<plat::Shared<std::uint32_t>, inkChannelLimit> InkChannelStatus;

namespace {

/// Remembers a value in order to tell its changes.
class LastValue {
 public:
  /// The first value is a change too.
  [[nodiscard]] bool Changes(int value) { return last_.exchange(value) != value; }
  [[nodiscard]] bool Rises(bool value) { return last_.exchange(value) == 0 && value; }
  void Forget() { last_ = none; }

 private:
  static constexpr int none = -1;
  plat::Shared<int> last_ = none;
};

std::array<LastValue, inkChannelLimit> lastReserve, lastEmpty;

// The room

/// The start of the present quarter of an hour, unless its sample was taken already.
[[nodiscard]] std::optional<std::int64_t> ClaimQuarter() {
  constexpr std::int64_t secondsPerQuarter = 900;
  static plat::Shared<std::int64_t> lastQuarter;
  const std::int64_t quarter = plat::now().seconds / secondsPerQuarter * secondsPerQuarter;
  return lastQuarter.exchange(quarter) != quarter ? std::optional(quarter) : std::nullopt;
}

void ReadRoom() {
  // A sensor that is not there reads less.
  constexpr int leastTemperature = 6, leastHumidity = 11;
  const int temperature = Room.temperature =
      plat::clamp_to_integer<int>(Plotter.carriage.temperature.GetValue());
  const int humidity = Room.humidity = plat::clamp_to_integer<int>(Plotter.carriage.humidity.GetValue());
  const bool isValid = Plotter.climate.hasSensor =
      temperature >= leastTemperature && humidity >= leastHumidity;
  if (const auto quarter = isValid ? ClaimQuarter() : std::nullopt)
    AppendEnvLog(*quarter, temperature, humidity);
}

void Simulate() {
  for (auto& level : InkChannelLevel) level = InkLevel::filled;
  for (auto& meniscus : InkChannelMeniscus) meniscus = -5;
  Room.temperature = 23;
  Room.humidity = 55;
  Plotter.climate.hasSensor = true;
  if (const auto quarter = ClaimQuarter()) {
    std::random_device random;
    Room.temperature = std::uniform_int_distribution(20, 25)(random);
    Room.humidity = std::uniform_int_distribution(53, 58)(random);
    AppendEnvLog(*quarter, Room.temperature, Room.humidity);
  }
}

// The inks

void ReadHeadTemperatures() {
  for (int ink = 0; ink < inkChannelLimit; ++ink) {
    for (int row = 0; row < headRowLimit; ++row) {
      HeadTemperature[ink][row] = static_cast<float>(HeadLinkTemperature[ink][row]) / 100;
    }
  }
}

void ReadLevel(int ink) {
  const bool isEmpty = Plotter.inkSupply.mainTankEmpty[ink] != 0;
  const bool isOnReserve = Plotter.inkSupply.mainTankReserve[ink] != 0;
  InkChannelLevel[ink] = isEmpty ? InkLevel::empty : isOnReserve ? InkLevel::reserve : InkLevel::filled;
  if (Plotter.inkSupply.ready == 0) return;
  if (lastReserve[ink].Rises(isOnReserve)) AddEvent(eventInkLow, ink);
  if (lastEmpty[ink].Rises(isEmpty)) AddEvent(eventInkEnd, ink);
}

/// The lowest level of the inks in use; none when no ink is. A second set of heads has no tanks of its own.
[[nodiscard]] std::optional<InkLevel> LowestLevel() {
  std::optional<InkLevel> lowest;
  for (int ink = 0; ink < InkChannelCount; ++ink) {
    if (InkChannelInUse(ink))
      lowest = std::min(lowest.value_or(InkLevel::filled), InkChannelLevel[ink].load());
  }
  return lowest;
}

void ReadLevels() {
  for (int ink = 0; ink < InkChannelCount; ++ink) {
    if (InkChannelInUse(ink)) ReadLevel(ink);
  }
  const std::optional<InkLevel> lowest = LowestLevel();
  const bool isEmpty = lowest == InkLevel::empty;
  SetMachineWarning(warningInkLow, lowest == InkLevel::reserve);
  if (SetMachineWarning(warningInkEmpty, isEmpty) && isEmpty && Plotter.inkSupply.recirculationOnIdle != 0) {
    TWFauto_ReportBusError(errorCarriageUnit, carriageInkEmptyInRecirculation, 0, 0, {});
  }
}

/// mbar in the ink's carriage tank.
[[nodiscard]] double TankPressure(int ink) {
  if (Plotter.inkSupply.hardwareKind == inkSupplyPmuIss) return -ThePlotter->pmu.meniscus.GetValue() / 100;
  const int leader = LeaderOfInk(ink, ThePlotter->ink.channelMode);
  return Plotter.inkUnit.negativePressure[leader] -
         Parm("InkSupply.Color%d.NegPressFeedbackOffset", leader).GetDouble();
}

void ReadMenisci() {
  // A column of ink presses with about 1 mbar for each cm.
  const double column = Parm("Motion.Carriage.InkTanksHeight").GetDouble();
  for (int ink = 0; ink < inkChannelLimit; ++ink) {
    InkChannelMeniscus[ink] = static_cast<float>(TankPressure(ink) + column);
  }
}

void UpdateStatusOf(int ink) {
  constexpr float lowestMeniscus = -30, highestMeniscus = 10, coldTolerance = 2;
  std::uint32_t status = InkChannelStatus[ink];
  const auto set = [&](InkStatusBit bit, bool stands) { status = stands ? status | bit : status & ~bit; };

  set(inkRunningOut, ink < InkChannelCount && InkChannelLevel[ink] != InkLevel::filled);
  // Behind a closed valve the sensor says nothing of the heads.
  if (Plotter.inkSupply.valveA[ink] != 0) {
    set(inkMeniscusTooLow, InkChannelMeniscus[ink] < lowestMeniscus);
    set(inkMeniscusTooHigh, InkChannelMeniscus[ink] > highestMeniscus);
  }

  const double hottest = Parm("InkSupply.MaxTempWarning").GetDouble();
  const double coldest = Parm("InkSupply.Color%d.TargetTemperature", ink).GetDouble() - coldTolerance;
  bool isTooHot = false, isTooCold = false;
  for (int row = 0; row < HeadRowCount; ++row) {
    isTooHot = isTooHot || HeadTemperature[ink][row] > hottest;
    isTooCold = isTooCold || (HeadPositionInUse[ink][row] && HeadTemperature[ink][row] < coldest);
  }
  set(inkHeadTooHot, isTooHot && !HeadSimulation);
  set(inkHeadTooCold, isTooCold && JobIsPrinting());
  InkChannelStatus[ink] = status;
}

/// Switches lamps and beeper only when their signal changes: in between the diagnostics page may switch them.
void SignalInkLevel() {
  const std::optional<InkLevel> lowest = LowestLevel();
  const bool isEmpty = lowest == InkLevel::empty, isOnReserve = lowest == InkLevel::reserve;
  const std::pair<OutputCode, int> signals[] = {
      {OutputCode::redLamp, isEmpty || !lowest},          {OutputCode::yellowLamp, isOnReserve},
      {OutputCode::beeper, isEmpty || isOnReserve},       {OutputCode::beeperOnTime, 1000},
      {OutputCode::beeperOffTime, isEmpty ? 1000 : 5000},
  };
  static std::array<LastValue, std::size(signals)> signalled;
  for (auto last = signalled.begin(); const auto& [output, value] : signals) {
    if (last++->Changes(value)) CTRL_SetOutput(output, value);
  }
}

}  // namespace

bool CTRL_UpdateEnvironment() {
  ReadHeadTemperatures();
  if (ControlSimulation) {
    Simulate();
    return true;
  }
  ReadLevels();
  ReadMenisci();
  ReadRoom();
  return true;
}

void CTRL_UpdateInkStatus() {
  for (int ink = 0; ink < inkChannelLimit; ++ink) {
    if (InkChannelInUse(ink)) UpdateStatusOf(ink);
  }
  SignalInkLevel();
}

void CTRL_ForgetInkLevels() {
  for (LastValue& last : lastReserve) last.Forget();
  for (LastValue& last : lastEmpty) last.Forget();
}
