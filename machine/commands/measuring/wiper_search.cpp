#include "machine/commands/measuring/wiper_search.h"

#include "frameworklib/automation/driver/axis_waits.h"
#include "machine/commands/commands.h"
#include "machine/commands/long_functions.h"
#include "machine/commands/status.h"
#include "machine/commands/waits.h"
#include "machine/inside/machine_axis.h"
#include "machine/plotter.h"
#include "model/machine_model.h"
#include "model/parameters.h"

namespace {

/// Homes the wiper and waits until it is done.
bool Home() {
  return CTRL_Execute(CMD_WIPER_HOME | commandWait);
}

/// Jogs the wiper in the direction in which it wipes, until its home sensor has been off and comes on again.
/// Returns true when the sensor has come on.
bool JogToSensor(const MachineAxis& wiper, std::int32_t speed) {
  constexpr int longestSearchMs = 60'000, settleMs = 500;
  bool wasOff = false, isFound = false;
  const auto hasEnded = [&] {
    const bool isOn = CTRL_GetStatus(StatusCode::wiperAtHome) != 0;
    wasOff |= !isOn;
    isFound = wasOff && isOn;
    return isFound || wiper.State() == axisFault;
  };

  wiper.Jog(true, directionReverse, speed);
  std::ignore = PollUntil(hasEnded, 1, longestSearchMs);
  wiper.Jog(false);
  if (isFound) CTRL_Delay(settleMs);
  return isFound;
}

}  // namespace

bool CTRL_FindWiperDownPosition() {
  // The slow jog begins this many steps before the sensor, at a twentieth of the usual speed.
  constexpr int stepsBeforeSensor = 20, slowDivisor = 20;
  const MachineAxis wiper = ThePlotter->WiperDrv.Axis();
  if (!wiper || !ModelIs(models::withWiperDriver)) return false;
  const std::int32_t speed = ThePlotter->wiper.jogSpeed;
  const LongSequence sequence;

  // During the search the wiper's board must not set its encoder back after each turn.
  wiper.driver->SetConfig("EncoderRoundUp", {0});
  // The first turn finds the sensor roughly. The second one approaches it slowly, and so measures exactly.
  if (!Home() || !JogToSensor(wiper, speed)) return false;
  const std::int32_t approach =
      ThePlotter->WiperEncoderPosition + stepsBeforeSensor * ThePlotter->wiper.positionUnit;
  if (!Home()) return false;
  const TWFaxisResult approached =
      TWFauto_Move(plat::forever, wiper.driver, wiper.index, moveAbsolute, approach,
                   Plotter.wiper.toStartSpeed, keepValue, keepValue, keepValue);
  if (approached != axisDone || !JogToSensor(wiper, speed / slowDivisor)) return false;

  const std::int32_t down = ThePlotter->WiperEncoderPosition;
  Parm("Motion.Wiper.DownPos").SetInt(down);
  TWFparm::SaveAll(true);
  CTRL_Delay(1000);  // the wiper rests for a moment before it turns on
  Home();
  // From now on the board takes this way for one turn.
  wiper.driver->SetConfig("EncoderRoundUp", {down});
  return true;
}
