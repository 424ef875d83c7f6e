#include "machine/units/dryers.h"

#include <algorithm>
#include <utility>

#include "frameworklib/core/app.h"
#include "machine/inside/machine_axis.h"
#include "machine/log_channels.h"
#include "machine/plotter.h"
#include "model/codes/machine_errors.h"
#include "model/parameters.h"
#include "model/words/shared_variables.h"

MediaStandstill::State MediaStandstill::Watch() {
  if (!plotter_.YAxis.Axis().Words().ended) {  // `ended` is set while no motion of the belt is under way
    timer_.Reset();
    return State::moves;
  }
  const std::int64_t delay = Plotter.dryer.stopDelay;  // in seconds
  return delay != 0 && timer_.Tick(delay * 1000) ? State::hasStoodTooLong : State::stands;
}

void DryerHeater::Disable() {
  isEnabled_ = false;
  plotter_.dryer.heater = 0;
}

void DryerHeater::RunDutyCycle() {
  constexpr int periodMs = 30000;
  TWFflag& heater = plotter_.dryer.heater;
  if (!Plotter.dryer.request) {  // nobody asks for the dryer
    heater = 0;
    return Enable();
  }
  // In each period the heater is on for `onMs`, and off for the rest. It changes when either time is over.
  const int onMs = Plotter.dryer.power * periodMs / 100;
  if (duty_.Tick(heater ? onMs : periodMs - onMs)) heater = !heater && isEnabled_;
}

MediaStandstill::State DryerHeater::WatchMedia() {
  const MediaStandstill::State media = standstill_.Watch();
  if (media == MediaStandstill::State::moves) Enable();
  if (media == MediaStandstill::State::hasStoodTooLong) Disable();
  return media;
}

// The VX3

void VX3_DryerTask::Run() {
  if (thermalSwitch_.Rises(Plotter.thermalSwitch))
    TheApp->RaiseErrorArg(errorDryer, dryerThermalProtection, {});
  // While the switch is tripped, WatchMedia may enable the heater at the end of each cycle. The heater could
  // then go on in the next cycle, so it is disabled here first.
  if (Plotter.thermalSwitch) heater_.Disable();
  // The machine's settings tell whether the dryer holds a set temperature or runs at a share of its power.
  holdsTemperature_ ? HoldTemperature() : heater_.RunDutyCycle();
  heater_.WatchMedia();
  // The heater of a dryer that holds a temperature is switched by an analog output, which gets 0 or 1.
  if (holdsTemperature_) plotter_.dryer.analogHeater.SetInt(plotter_.dryer.heater);
}

void VX3_DryerTask::HoldTemperature() {
  // These three values are in °C.
  constexpr double lowestReading = 2;  // a lower reading means that the sensor has failed
  constexpr double turn = 0.2;         // the temperature has turned when it is this far from its last extreme
  constexpr double band = 0.4;         // how far from the set point the heater may already be switched
  DryerWords& dryer = plotter_.dryer;
  const double temperature = dryer.temperature.GetValue();
  const std::int32_t setPoint = dryer.setPoint;
  const bool hasSensorFailed = temperature < lowestReading;
  if (sensorFailure_.Rises(hasSensorFailed)) TheApp->RaiseErrorArg(errorDryer, dryerTemperatureSensor, {});

  // While nobody asks for the dryer, its heater is enabled again, so that it can go on with the next request.
  if (!Plotter.dryer.request) heater_.Enable();
  const bool mayHeat = Plotter.dryer.request && heater_.IsEnabled() && !hasSensorFailed;
  const bool isNewSetPoint = std::exchange(setPoint_, setPoint) != setPoint;
  // The heater goes on at once when heating begins and for a new set point. If the air is already too warm,
  // the rule below switches the heater off again once the air has become warmer by `turn`. While the heater
  // may not heat, it is switched off in each cycle.
  if (demand_.Changes(mayHeat) || isNewSetPoint || !mayHeat) Switch(mayHeat);
  if (!mayHeat) return;

  // The heater goes on when the air is cooling down, and is less than `band` above the set point. It goes off
  // when the air is warming up, and is less than `band` below the set point. So the heater can be switched a
  // little before the air has the temperature of the set point.
  peak_ = std::max(peak_, temperature);  // since the heater was last switched
  trough_ = std::min(trough_, temperature);
  if (!dryer.heater && temperature < peak_ - turn && temperature < setPoint + band) {
    TWFlogger::Printf(AutomatLog(), "Dryer ON %.2f°)", temperature);
    Switch(true);
  } else if (dryer.heater && temperature > trough_ + turn && temperature > setPoint - band) {
    TWFlogger::Printf(AutomatLog(), "Dryer OFF %.2f°", temperature);
    Switch(false);
  }
}

void VX3_DryerTask::Switch(bool on) {
  plotter_.dryer.heater = on;
  // The sensor reads 0 to 100 °C, so the next reading replaces both values.
  peak_ = 0;
  trough_ = 100;
}

// The VX4 family

void VX4_DryerIrTask::Run() {
  if (Parm("Options.EnableDryer").IsOn()) VX4_DryerTask();
  if (Parm("Options.EnableIRlamps").IsOn()) VX4_IrLampsTask();
}

void VX4_DryerIrTask::VX4_DryerTask() {
  constexpr int fanRunOnMs = 30000;
  DryerWords& dryer = plotter_.dryer;
  if (fanSwitch_.Rises(dryer.fanThermalSwitch))
    TheApp->RaiseErrorArg(errorDryer, dryerFanThermalProtection, {});
  if (heaterSwitch_.Rises(dryer.heaterThermalSwitch)) {
    TheApp->RaiseErrorArg(errorDryer, dryerHeaterThermalProtection, {});
  }
  // WatchMedia may enable the heater again below. So it is disabled in each cycle in which a switch is
  // tripped, before the heater could go on.
  if (dryer.fanThermalSwitch || dryer.heaterThermalSwitch) heater_.Disable();

  heater_.RunDutyCycle();
  // The external dryer is on while somebody asks for the dryer. But like the heater it goes off when the
  // media has stood for the stop delay. It may go on again when the belt moves, or with the next request.
  if (!Plotter.dryer.request) isExternalEnabled_ = true;
  // In most cycles in which the media stands, WatchMedia returns `stands`, which changes nothing for the
  // external dryer.
  if (const auto media = heater_.WatchMedia(); media != MediaStandstill::State::stands) {
    isExternalEnabled_ = media == MediaStandstill::State::moves;
  }
  dryer.external = Plotter.dryer.request && isExternalEnabled_;

  // The fan runs with the heater, and for `fanRunOnMs` after the heater has gone off.
  if (dryer.heater) dryer.fan = 1;
  if (fanRunOn_.TickIfEnabled(!dryer.heater, fanRunOnMs)) dryer.fan = 0;
}

void VX4_DryerIrTask::VX4_IrLampsTask() {
  constexpr int longestNotOkMs = 1000;  // an error comes whenever enabled lamps were not ready for so long
  // After a print the lamps have no power, but stay enabled for this time. So a print that begins meanwhile
  // finds them enabled.
  constexpr int runOnMs = 15000;
  IrLampsWords& lamps = plotter_.irLamps;
  if (lampsNotOk_.TickIfEnabled(lamps.enable && !lamps.ok, longestNotOkMs)) {
    TheApp->RaiseErrorArg(errorIrLamps, irLampsNotReady, {});
  }
  // A print can leave the media where it is, or wait long for its next swathe. The lamps would then burn one
  // piece of media. So they lose their power like the dryer when the media has stood for the stop delay, and
  // get it back as soon as the media moves.
  const bool isPrinting = PrintingON.Value();
  if (!isPrinting) {
    lampsStandstill_.Reset();  // the time counts from the beginning of the print
    mayLampsShine_ = true;
  } else if (const auto media = lampsStandstill_.Watch(); media != MediaStandstill::State::stands) {
    mayLampsShine_ = media == MediaStandstill::State::moves;
  }

  if (isPrinting && lamps.request && mayLampsShine_) {
    lamps.power.SetInt(Parm("Settings.Belt.IRpower").GetInt());
    lamps.enable = 1;
    lampsRunOn_.Start();  // the time begins anew in each cycle of the print
  } else {
    lamps.power.SetInt(0);
    if (lampsRunOn_.Tick(runOnMs)) lamps.enable = 0;
  }
}
