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

void DryerHeater::Disable() {
  isEnabled_ = false;
  plotter_.dryer.heater = 0;
}

void DryerHeater::RunDutyCycle() {
  constexpr int periodMs = 30000;
  TWFflag& heater = plotter_.dryer.heater;
  if (!Plotter.dryer.request) {
    heater = 0;
    return Enable();
  }
  const int onMs = Plotter.dryer.power * periodMs / 100;
  if (duty_.Tick(heater ? onMs : periodMs - onMs)) heater = !heater && isEnabled_;
}

DryerHeater::Media DryerHeater::WatchBelt() {
  if (!plotter_.YAxis.Axis().Words().ended) {
    standstill_.Reset();
    Enable();
    return Media::moves;
  }
  const std::int64_t delay = Plotter.dryer.stopDelay;
  if (delay == 0 || !standstill_.Tick(delay * 1000)) return Media::stands;
  Disable();
  return Media::hasStoodTooLong;
}

// The VX3

void VX3_DryerTask::Run() {
  if (thermalSwitch_.Rises(Plotter.thermalSwitch))
    TheApp->RaiseErrorArg(errorDryer, dryerThermalProtection, {});
  if (Plotter.thermalSwitch) heater_.Disable();
  holdsTemperature_ ? HoldTemperature() : heater_.RunDutyCycle();
  heater_.WatchBelt();
  if (holdsTemperature_) plotter_.dryer.analogHeater.SetInt(plotter_.dryer.heater);
}

/// The air answers late, so the heater is switched as soon as the temperature turns near the set point.
void VX3_DryerTask::HoldTemperature() {
  constexpr double lowestSound = 2, turn = 0.2, band = 0.4;  // °C
  DryerWords& dryer = plotter_.dryer;
  const double temperature = dryer.temperature.GetValue();
  const std::int32_t setPoint = dryer.setPoint;
  const bool hasSensorFailed = temperature < lowestSound;
  if (sensorFailure_.Rises(hasSensorFailed)) TheApp->RaiseErrorArg(errorDryer, dryerTemperatureSensor, {});

  if (!Plotter.dryer.request) heater_.Enable();
  const bool mayHeat = Plotter.dryer.request && heater_.IsEnabled() && !hasSensorFailed;
  const bool isNewSetPoint = std::exchange(setPoint_, setPoint) != setPoint;
  if (demand_.Changes(mayHeat) || isNewSetPoint || !mayHeat) Switch(mayHeat);
  if (!mayHeat) return;

  peak_ = std::max(peak_, temperature);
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
  if (dryer.fanThermalSwitch || dryer.heaterThermalSwitch) heater_.Disable();

  heater_.RunDutyCycle();
  if (!Plotter.dryer.request) isExternalEnabled_ = true;
  if (const auto media = heater_.WatchBelt(); media != DryerHeater::Media::stands) {
    isExternalEnabled_ = media == DryerHeater::Media::moves;
  }
  dryer.external = Plotter.dryer.request && isExternalEnabled_;

  if (dryer.heater) dryer.fan = 1;
  if (fanRunOn_.TickIfEnabled(!dryer.heater, fanRunOnMs)) dryer.fan = 0;
}

void VX4_DryerIrTask::VX4_IrLampsTask() {
  constexpr int longestNotOkMs = 1000, runOnMs = 15000;
  IrLampsWords& lamps = plotter_.irLamps;
  if (lampsNotOk_.TickIfEnabled(lamps.enable && !lamps.ok, longestNotOkMs)) {
    TheApp->RaiseErrorArg(errorIrLamps, irLampsNotReady, {});
  }
  if (PrintingON.Value() && lamps.request) {
    lamps.power.SetInt(Parm("Settings.Belt.IRpower").GetInt());
    lamps.enable = 1;
    lampsRunOn_.Start();
  } else {
    lamps.power.SetInt(0);
    if (lampsRunOn_.Tick(runOnMs)) lamps.enable = 0;
  }
}
