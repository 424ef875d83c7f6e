#pragma once

#include <array>
#include <cstdint>

#include "frameworklib/automation/control/flag.h"
#include "frameworklib/automation/control/scaler.h"
#include "frameworklib/automation/control/timers.h"
#include "model/words/ink_channels.h"
#include "platform/threads/shared.h"

/// The most pumps that fill carriage tanks. The first eight are the front or only pumps of the inks 1 to 8,
/// the others their rear pumps.
inline constexpr int inkPumpLimit = 2 * inkChannelLimit;

/// Tells which inks share their meniscus pressure, the pressure that holds the ink in the nozzles: none, each
/// pair of neighbours, or all.
enum class InkChannelMode : std::int32_t { single = 0, paired = 1, allFromFirst = 2 };
/// Returns the ink whose target pressure and sensor also count for `ink`. Inks count from 0.
[[nodiscard]] constexpr int LeaderOfInk(int ink, InkChannelMode mode) {
  return mode == InkChannelMode::allFromFirst ? 0 : mode == InkChannelMode::paired ? ink - ink % 2 : ink;
}
/// The value of `Plotter.inkSupply.hardwareKind` for a machine with a pressure unit, whose board is called
/// "PMU+ISS". Legacy ink-supply units have the values 1 to 7.
inline constexpr std::uint8_t inkSupplyPmuIss = 9;

/// The fill-up of one ink: how a new ink gets into its carriage tank and the heads.
struct InkFillUp {
  /// In `waiting` the fill-up has not begun yet, because other inks that share the ink's pressure valves are
  /// in the middle of a round, or because the ink itself is being taken back under vacuum (INK_TakeBack).
  enum Mode : std::uint8_t { done = 0, loading = 1, waiting = 3 };

  TWFflag request;  ///< set while somebody wants the fill-up; whoever clears this flag ends the fill-up
  plat::Shared<Mode> mode;
  plat::Shared<std::uint16_t> duration;  ///< how long the tank took to be filled in the last round, in s
  plat::Shared<std::int64_t> startTime;  ///< when the present round began, in s since 1970
};

/// Watches how long a main tank has been on its reserve. Only the automation cycle uses this record. The
/// record outlasts a restart of the machine, because a restart does not refill the tank.
struct MainTankWatch {
  bool firstPass = true;  ///< true until the cycle has looked at this tank once
  IntervalTimer onReserve;
};

/// The words of the ink supply. The valves and levels, which drivers use as well, lie in `Plotter.inkSupply`.
struct InkWords {
  // Set at the start of the machine.
  plat::Shared<InkChannelMode> channelMode;
  TWFflag commonValves;                         ///< set when all inks share the first ink's pressure valves
  plat::Shared<const char*> hardwareText = "";  ///< names the parts of a legacy ink-supply unit
  plat::Shared<std::uint8_t> pumpsPerColour = 1;

  std::array<TWFflag, inkPumpLimit> pumpRunning;
  std::array<plat::Shared<std::uint16_t>, inkPumpLimit> pumpSpeed;  ///< outputs, 0 to 255
  /// Set while a service engineer has the pump of this ink run, whether the carriage tank needs ink or not.
  std::array<TWFflag, inkChannelLimit> forceLoading;
  std::array<MainTankWatch, inkChannelLimit> mainTankWatch;

  std::array<InkFillUp, inkChannelLimit> fillUp;
  plat::Shared<std::uint16_t> fillUpMask;  ///< a bit for each ink whose fill-up has begun and not ended yet
  TWFflag cleaningRunning;                 ///< set while the heads are being cleaned

  // The heaters of a UV machine's carriage tanks, °C.
  std::array<OutputScaler, inkChannelLimit> heaterSetPoint;
  std::array<Scaler, inkChannelLimit> heaterTemperature;
};
