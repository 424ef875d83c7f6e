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

/// Remembers the last value of something, in order to notice when the value changes. Any thread.
class LastValue {
 public:
  /// Stores the value. Returns true when it differs from the last one, or is the first.
  [[nodiscard]] bool Changes(int value) { return last_.exchange(value) != value; }
  /// Stores the value. Returns true when it has changed from false to true. The first value is no change.
  [[nodiscard]] bool Rises(bool value) { return last_.exchange(value) == 0 && value; }
  /// Forgets the last value, so that the next one counts as the first.
  void Forget() { last_ = none; }

 private:
  static constexpr int none = -1;
  plat::Shared<int> last_ = none;
};

/// `lastReserve` tells whether each ink's main tank was on its reserve when it was last read, and `lastEmpty`
/// whether it was empty.
std::array<LastValue, inkChannelLimit> lastReserve, lastEmpty;

// The room

/// Returns the beginning of the present quarter of an hour, in seconds since 1970. Does so only once in each
/// quarter and returns nothing afterwards, as the climate log gets one sample for each quarter.
[[nodiscard]] std::optional<std::int64_t> ClaimQuarter() {
  constexpr std::int64_t secondsPerQuarter = 900;
  static plat::Shared<std::int64_t> lastQuarter;
  const std::int64_t quarter = plat::now().seconds / secondsPerQuarter * secondsPerQuarter;
  return lastQuarter.exchange(quarter) != quarter ? std::optional(quarter) : std::nullopt;
}

/// Reads the temperature and humidity of the room, and enters them into the climate log once in a quarter of
/// an hour.
void ReadRoom() {
  // A machine without the sensor reads lower values.
  constexpr int leastTemperature = 6, leastHumidity = 11;  // °C and %
  const int temperature = Room.temperature =
      plat::clamp_to_integer<int>(Plotter.carriage.temperature.GetValue());
  const int humidity = Room.humidity = plat::clamp_to_integer<int>(Plotter.carriage.humidity.GetValue());
  const bool isValid = Plotter.climate.hasSensor =
      temperature >= leastTemperature && humidity >= leastHumidity;
  if (const auto quarter = isValid ? ClaimQuarter() : std::nullopt)
    AppendEnvLog(*quarter, temperature, humidity);
}

/// Makes up the readings of a machine whose control is only simulated (ControlSimulation).
void Simulate() {
  for (auto& level : InkChannelLevel) level = InkLevel::filled;
  for (auto& meniscus : InkChannelMeniscus) meniscus = -5;  // mbar
  Room.temperature = 23;
  Room.humidity = 55;
  Plotter.climate.hasSensor = true;
  // For each quarter of an hour the climate log gets a random sample. The room has these values until the
  // next call of this function.
  if (const auto quarter = ClaimQuarter()) {
    std::random_device random;
    Room.temperature = std::uniform_int_distribution(20, 25)(random);
    Room.humidity = std::uniform_int_distribution(53, 58)(random);
    AppendEnvLog(*quarter, Room.temperature, Room.humidity);
  }
}

// The inks

/// Copies the temperatures that the heads' controllers have sent, and converts them from hundredths of a
/// degree into °C.
void ReadHeadTemperatures() {
  for (int ink = 0; ink < inkChannelLimit; ++ink) {
    for (int row = 0; row < headRowLimit; ++row) {
      HeadTemperature[ink][row] = static_cast<float>(HeadLinkTemperature[ink][row]) / 100;
    }
  }
}

/// Reads the level of an ink's main tank. An event goes into the log when the tank begins to use its reserve,
/// and when it is empty.
void ReadLevel(int ink) {
  const bool isEmpty = Plotter.inkSupply.mainTankEmpty[ink] != 0;
  const bool isOnReserve = Plotter.inkSupply.mainTankReserve[ink] != 0;
  InkChannelLevel[ink] = isEmpty ? InkLevel::empty : isOnReserve ? InkLevel::reserve : InkLevel::filled;
  if (Plotter.inkSupply.ready == 0) return;  // no events before the ink supply has started
  if (lastReserve[ink].Rises(isOnReserve)) AddEvent(eventInkLow, ink);
  if (lastEmpty[ink].Rises(isEmpty)) AddEvent(eventInkEnd, ink);
}

/// Returns the lowest level of the main tanks that are in use, or nothing when no ink is in use. The ink
/// channels from `InkChannelCount` on are left out. They belong to a second set of heads, and have no tanks
/// of their own.
[[nodiscard]] std::optional<InkLevel> LowestLevel() {
  std::optional<InkLevel> lowest;
  for (int ink = 0; ink < InkChannelCount; ++ink) {
    if (InkChannelInUse(ink))
      lowest = std::min(lowest.value_or(InkLevel::filled), InkChannelLevel[ink].load());
  }
  return lowest;
}

/// Reads the levels of all main tanks, and sets the machine's warnings accordingly. On a machine that
/// recirculates its ink when idle, a tank that runs empty also raises an error. The error says that ink was
/// discharged during the recirculation, but the tank may also have run empty in a job.
void ReadLevels() {
  for (int ink = 0; ink < InkChannelCount; ++ink) {
    if (InkChannelInUse(ink)) ReadLevel(ink);
  }
  const std::optional<InkLevel> lowest = LowestLevel();
  const bool isEmpty = lowest == InkLevel::empty;
  SetMachineWarning(warningInkLow, lowest == InkLevel::reserve);
  // The error is raised only once, when the warning has just begun.
  const bool hasChanged = SetMachineWarning(warningInkEmpty, isEmpty);
  if (hasChanged && isEmpty && Plotter.inkSupply.recirculationOnIdle != 0) {
    // TWFauto_ReportBusError takes any error that belongs to no driver, not only those of a bus.
    TWFauto_ReportBusError(errorCarriageUnit, carriageInkEmptyInRecirculation, 0, 0, {});
  }
}

/// Returns the pressure in the ink's carriage tank in mbar. Inks that share their pressure have the sensor of
/// the ink that leads them.
[[nodiscard]] double TankPressure(int ink) {
  // The pressure unit tells its vacuum as a positive number, in 1/100 mbar.
  if (Plotter.inkSupply.hardwareKind == inkSupplyPmuIss) return -ThePlotter->pmu.meniscus.GetValue() / 100;
  const int leader = LeaderOfInk(ink, ThePlotter->ink.channelMode);
  return Plotter.inkUnit.negativePressure[leader] -
         Parm("InkSupply.Color%d.NegPressFeedbackOffset", leader).GetDouble();
}

/// Computes the pressure of each ink at the heads.
void ReadMenisci() {
  // The ink that stands above the heads adds about 1 mbar for each cm of its height. So its height in cm is
  // also its pressure in mbar.
  const double columnHeight = Parm("Motion.Carriage.InkTanksHeight").GetDouble();  // cm
  for (int ink = 0; ink < inkChannelLimit; ++ink) {
    InkChannelMeniscus[ink] = static_cast<float>(TankPressure(ink) + columnHeight);
  }
}

/// Finds out what is wrong with an ink and its heads, and notes it in InkChannelStatus.
void UpdateStatusOf(int ink) {
  constexpr float lowestMeniscus = -30, highestMeniscus = 10;  // mbar
  constexpr float coldTolerance = 2;                           // °C
  std::uint32_t status = InkChannelStatus[ink];
  const auto set = [&](InkStatusBit bit, bool stands) { status = stands ? status | bit : status & ~bit; };

  // The ink channels from `InkChannelCount` on have no tanks of their own.
  set(inkRunningOut, ink < InkChannelCount && InkChannelLevel[ink] != InkLevel::filled);
  // While valve A, the inlet of the heads, is closed, the sensor does not tell the pressure at the heads. So
  // the two bits for this pressure stay as they are.
  if (Plotter.inkSupply.valveA[ink] != 0) {
    set(inkMeniscusTooLow, InkChannelMeniscus[ink] < lowestMeniscus);
    set(inkMeniscusTooHigh, InkChannelMeniscus[ink] > highestMeniscus);
  }

  const double hottest = Parm("InkSupply.MaxTempWarning").GetDouble();
  const double coldest = Parm("InkSupply.Color%d.TargetTemperature", ink).GetDouble() - coldTolerance;
  // A place without a head may show 0 °C, which must not count as too cold. And the heads may be cold as long
  // as no job prints.
  bool isTooHot = false, isTooCold = false;
  for (int row = 0; row < HeadRowCount; ++row) {
    isTooHot = isTooHot || HeadTemperature[ink][row] > hottest;
    isTooCold = isTooCold || (HeadPositionInUse[ink][row] && HeadTemperature[ink][row] < coldest);
  }
  // With `HeadSimulation` ("-no_heads") jobs run without heads, so none is too hot. But the missing heads
  // may show 0 °C, and then count as too cold while a job prints. That does not stop the job.
  set(inkHeadTooHot, isTooHot && !HeadSimulation);
  set(inkHeadTooCold, isTooCold && JobIsPrinting());
  InkChannelStatus[ink] = status;
}

/// Shows the lowest ink level by the machine's lamps and its beeper. Switches each of them only when its
/// signal changes, so that the diagnostics page can switch them in between.
void SignalInkLevel() {
  const std::optional<InkLevel> lowest = LowestLevel();
  const bool isEmpty = lowest == InkLevel::empty, isOnReserve = lowest == InkLevel::reserve;
  // An empty tank makes the beeper sound more often than a tank on its reserve. The times are in ms. The red
  // lamp also shines when no ink is in use.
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
