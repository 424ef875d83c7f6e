#include "machine/commands/measuring/wiper_search.h"

#include "frameworklib/automation/driver/axis_waits.h"
#include "machine/commands/commands.h"
#include "machine/commands/long_functions.h"
#include "machine/commands/right_of_way.h"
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

/// Jogs the wiper in the direction in which it wipes, until it comes to its home sensor. The wiper may begin
/// at the sensor, so the sensor first has to go off. Returns true when the wiper has come to the sensor.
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
  std::ignore = PollUntil(hasEnded, /*stepMs=*/1, longestSearchMs);
  // A wiper that is still slowing down would not take the order to home.
  TWFauto_Jog(plat::forever, wiper.driver, wiper.index, false, keepValue, keepValue, keepValue, keepValue);
  if (isFound) CTRL_Delay(settleMs);
  return isFound;
}

}  // namespace

bool CTRL_FindWiperDownPosition() {
  // The slow jog begins 20 steps before the sensor, at a twentieth of the usual speed. A step is
  // `positionUnit` encoder counts. The wiper wipes towards lower positions, so a place before the sensor has
  // a higher position.
  constexpr int stepsBeforeSensor = 20, slowDivisor = 20;
  const MachineAxis wiper = ThePlotter->WiperDrv.Axis();
  if (!wiper || !ModelIs(models::withWiperDriver)) return false;
  const std::int32_t speed = ThePlotter->wiper.jogSpeed;
  // While this object lives, any other command that moves carriage, heads or wiper first calls the search
  // off.
  const LongSequence sequence;
  // Somebody may have begun to lower the heads just before, which does not call the search off. So the search
  // waits for them here, and keeps the right of way to its end. The first homing finds out whether the heads
  // are too low for the wiper now.
  const RightOfWay way("Search for the wiper's place", Lane::wiper);
  if (!way) return false;

  // During the search the wiper's board must not set its encoder back after each turn. If the search fails,
  // the board gets the old length of a turn back from the next CTRL_ApplyInkChannels, which carries this
  // setting along with those of the inks.
  wiper.driver->SetConfig("EncoderRoundUp", {0});
  // Each homing sets the wiper's position to 0 at the sensor. So the position at which the wiper comes back
  // to the sensor tells the counts of one turn. It is below 0, because the wiper turns in reverse. The first
  // turn finds this position roughly. The second turn approaches the sensor slowly, and so measures exactly.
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
  // Saves the new position at once, together with all other parameters that have changed.
  TWFparm::SaveAll(/*checkBound=*/true);
  CTRL_Delay(1000);  // the wiper rests for a moment before it turns again
  Home();            // the position is stored already, so the search counts as successful even if this fails
  // From now on the board takes this way for one turn.
  wiper.driver->SetConfig("EncoderRoundUp", {down});
  return true;
}
