#pragma once

#include <array>
#include <cstdint>

#include "frameworklib/automation/control/flag.h"
#include "frameworklib/automation/control/scaler.h"
#include "frameworklib/automation/control/timers.h"
#include "model/words/ink_channels.h"
#include "platform/threads/shared.h"

/// The first eight are the front or only pumps of the inks, the others the rear ones.
inline constexpr int inkPumpLimit = 2 * inkChannelLimit;

/// Which inks share their meniscus pressure.
enum class InkChannelMode : std::int32_t { single = 0, paired = 1, allFromFirst = 2 };
/// The ink whose target and sensor count for this one.
[[nodiscard]] constexpr int LeaderOfInk(int ink, InkChannelMode mode) {
  return mode == InkChannelMode::allFromFirst ? 0 : mode == InkChannelMode::paired ? ink - ink % 2 : ink;
}
/// The value of `Plotter.inkSupply.hardwareKind` for a PMU+ISS board. Legacy ink-supply units have 1 to 7.
inline constexpr std::uint8_t inkSupplyPmuIss = 9;

/// The loading of one ink into its carriage tank.
struct InkFillUp {
  enum Mode : std::uint8_t { done = 0, loading = 1, waiting = 3 };

  TWFflag request;
  plat::Shared<Mode> mode;
  plat::Shared<std::uint16_t> duration;  ///< s
  plat::Shared<std::int64_t> startTime;  ///< s since 1970
};

/// How long a main tank has been on its reserve. Only the cycle uses this. It outlasts a restart of the
/// machine, which does not refill the tank.
struct MainTankWatch {
  bool firstPass = true;
  IntervalTimer onReserve;
};

/// The words of the ink supply, besides the valves and levels in `Plotter.inkSupply`.
struct InkWords {
  // Set at the start of the machine.
  plat::Shared<InkChannelMode> channelMode;
  TWFflag commonValves;  ///< the three pressure valves of the first ink serve all
  plat::Shared<const char*> hardwareText = "";
  plat::Shared<std::uint8_t> pumpsPerColour = 1;

  std::array<TWFflag, inkPumpLimit> pumpRunning;
  std::array<plat::Shared<std::uint16_t>, inkPumpLimit> pumpSpeed;  ///< outputs
  std::array<TWFflag, inkChannelLimit> forceLoading;
  std::array<MainTankWatch, inkChannelLimit> mainTankWatch;

  std::array<InkFillUp, inkChannelLimit> fillUp;
  plat::Shared<std::uint16_t> fillUpMask;  ///< a bit for each ink that is being loaded
  TWFflag cleaningRunning;

  // The heaters of a UV machine's carriage tanks, °C.
  std::array<OutputScaler, inkChannelLimit> heaterSetPoint;
  std::array<Scaler, inkChannelLimit> heaterTemperature;
};
