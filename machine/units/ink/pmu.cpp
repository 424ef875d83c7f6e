#include "machine/units/ink/pmu.h"

#include <algorithm>

#include "frameworklib/core/app.h"
#include "machine/inside/machine_axis.h"
#include "machine/log_channels.h"
#include "machine/plotter.h"
#include "machine/units/ink/ink_valves.h"
#include "model/parameters.h"
#include "model/words/machine_state.h"
#include "platform/clock.h"

namespace {

constexpr int boardCheckMs = 5000;  ///< belongs to the check of the board in Initialize
constexpr int ventingMs = 5000;   ///< how long the tanks are vented before the meniscus sensor's zero is read
constexpr int pumpRunUpMs = 200;  ///< how long the pump runs before a tank's valve opens
constexpr int longestFillingMs = 150'000;
constexpr int longestWithoutProgressMs = 20'000;  ///< how long a tank's reading may stand while it is filled
constexpr int airArmingMs = 2000;  ///< the time in which air from outside comes back after an emergency
/// How long air from outside may be missing until an error is raised, and the time from one such error to the
/// next.
constexpr int airAlarmMs = 10'000;

/// The raw values between which the standard sensor of the meniscus has its zero.
constexpr int lowestZeroRaw = 900, highestZeroRaw = 1100;
constexpr int leastExternalAir = 4500;  ///< the least pressure of air from outside, in mbar
constexpr int inkColumnMargin = 2;      ///< vacuum in mbar beyond what the ink above the heads needs

constexpr int standardSensorChannel = 2;  ///< the board's input for the standard sensor of the meniscus

bool MachineIsBooting() {
  return MachineState == MachineStateCode::booting;
}

/// Closes the inlets and outlets of all heads.
void CloseInkValves() {
  for (TWFflag& valve : Plotter.inkSupply.valveA) valve = 0;
  for (TWFflag& valve : Plotter.inkSupply.valveB) valve = 0;
}

/// Cuts the carriage tanks off from vacuum, pressure and air. The first ink's valves serve all inks.
void ClosePressureValves() {
  auto& supply = Plotter.inkSupply;
  supply.positiveValve[0] = supply.negativeValve[0] = supply.atmosphericValve[0] = 0;
}

const char* NameOf(PmuCalibrationSource source) {
  constexpr const char* names[] = {"NONE", "PARAMETERS", "EEPROM"};
  return names[static_cast<int>(source)];
}

bool HasPrecisionSensor(TWFdrv& board) {
  TWFanswer answer;
  return board.GetInfo("HighPrecisionSensor", {}, answer) && answer.Integer(0).value_or(0) != 0;
}

}  // namespace

bool PMU_HasPrecisionSensor() {
  const TWFdrvPtr board = ThePlotter->PmuIssDrv.Get();
  return board && HasPrecisionSensor(*board);
}

int PMU_CycleTask::Tank::Reading() const {
  return plat::clamp_to_integer<int>(sensor.GetValue());
}

void PMU_CycleTask::Tank::SetValve(bool open) const {
  valve = open;
  operations.fetch_add(1);
}

PMU_CycleTask::PMU_CycleTask()
    : pmu_(ThePlotter->pmu),
      negative_{.sensor = pmu_.negativeTank,
                .low = pmu_.negativeLow,
                .high = pmu_.negativeHigh,
                .valve = pmu_.negativeTankValve,
                .operations = pmu_.negativeValveOperations,
                .lastCycle = pmu_.lastNegativeCycle,
                .leastRise = 5,
                .id = pmuNegativeTank,
                .timeout = pmuNegativeCycleTimeout,
                .filling = State::runNegative},
      positive_{.sensor = pmu_.positiveTank,
                .low = pmu_.positiveLow,
                .high = pmu_.positiveHigh,
                .valve = pmu_.positiveTankValve,
                .operations = pmu_.positiveValveOperations,
                .lastCycle = pmu_.lastPositiveCycle,
                .leastRise = 50,
                .id = pmuPositiveTank,
                .timeout = pmuPositiveCycleTimeout,
                .filling = State::runPositive} {}

void PMU_CycleTask::Run() {
  if (MachineIsBooting()) state_.Go(State::config);
  ReadMeniscus();
  WatchDegasserTrap();

  switch (state_.Get()) {  // clang-format off
    case State::config: Configure(); break;
    case State::init: Initialize(); break;
    case State::calibrating: CalibrateZero(); break;
    case State::idle: Idle(); break;
    case State::start: Start(); break;
    case State::runNegative: RunNegative(); break;
    case State::runPositive: RunPositive(); break;
    case State::fault: ShutDown(); break;
    case State::waitReset: WaitForReset(); break;
  }  // clang-format on

  // The controller of the meniscus runs from `idle` on, because the unit is set up in the states before.
  // `fault` and `waitReset` come after `idle` too, but during a fault the controller corrects nothing.
  if (!meniscus_.Run(state_.Get() >= State::idle)) Fail(pmuNegativePressureLost);
  // During a calibration by hand the page writes the status.
  if (!pmu_.calibrationHold) ShowStatus();
}

// The start

void PMU_CycleTask::Configure() {
  StopTankCycle();
  if (MachineIsBooting()) return;  // the board's answers are known only after the start
  TWFlogger::Printf(AutomatLog(), "PMU configuration");
  CloseInkValves();

  const TWFdrvPtr board = ThePlotter->PmuIssDrv.Get();
  hasPrecisionSensor_ = board && HasPrecisionSensor(*board);
  if (hasPrecisionSensor_) {
    UsePrecisionSensor(board.get());
  } else {
    UseStandardSensor(board.get());
  }
  ReadMeniscus();  // once more, because only now it is known which sensor the board has
  state_.Go(State::init);
}

void PMU_CycleTask::UsePrecisionSensor(TWFdrv* board) {
  // Nobody reads the standard sensor's input on this board, so a high threshold would save needless reports.
  // But this setting comes too late to have an effect: the driver writes the thresholds only while it
  // initialises the board, at the start of the machine.
  board->SetConfig("AI Threshold", {standardSensorChannel, /*counts=*/100});
  // Each scale is a line through two points, and each point is a raw value with its vacuum. The first scale
  // is in 1/100 mbar. A negative vacuum is a pressure, so -10000 means a pressure of 100 mbar. The second
  // scale is for what the pressure regulator itself reads, in 1/10 mbar.
  pmu_.meniscus.Calibrate(14745, -10000, 2110, 9520);
  pmu_.analogInput3.Calibrate(903, 0, 1268, 304);
  pmu_.calibrationSource = PmuCalibrationSource::none;
  TWFlogger::Printf(AutomatLog(), "PMU version 2 (HPS)");
}

void PMU_CycleTask::UseStandardSensor(TWFdrv* board) {
  // The driver has the threshold 0 from the start, and this call keeps it so. With 0 the driver writes no
  // threshold for the sensor's input, and the board keeps its own.
  if (board) board->SetConfig("AI Threshold", {standardSensorChannel, 0});
  // This scale is used until CalibrateZero has measured the sensor's zero: 0 and 100 mbar at these raw
  // values.
  pmu_.meniscus.Calibrate(992, 0, 1400, 10000);
  TWFlogger::Printf(AutomatLog(), "PMU version 1 (CKD)");

  // A calibration is a raw value of the sensor with the vacuum in mbar that belongs to it. The board can have
  // the calibration in its EEPROM. Otherwise the parameters have it. Before the two values, the board's
  // answer has a 1, which says that they follow.
  if (TWFanswer stored; board && board->GetInfo("CalibrationData", {}, stored)) {
    pmu_.calibrationRaw = static_cast<std::int32_t>(stored.Integer(1).value_or(0));
    pmu_.calibrationMbar = static_cast<std::int32_t>(stored.Integer(2).value_or(0));
    pmu_.calibrationSource = PmuCalibrationSource::eeprom;
  } else {
    pmu_.calibrationRaw = Parm("InkSupply.PMU.Calib_ReadRawValue").GetInt();
    pmu_.calibrationMbar = Parm("InkSupply.PMU.Calib_InputMbarValue").GetInt();
    pmu_.calibrationSource =
        pmu_.calibrationMbar != 0 ? PmuCalibrationSource::parameters : PmuCalibrationSource::none;
  }
  TWFlogger::Printf(AutomatLog(), "PMU calibration: DataSource=%s InputMbarValue=%d, ReadRawValue=%d",
                    NameOf(pmu_.calibrationSource), pmu_.calibrationMbar.load(), pmu_.calibrationRaw.load());
}

void PMU_CycleTask::Initialize() {
  pmu_.fault = 0;
  CloseInkValves();
  StopTankCycle();
  // As it stands, this check of the board never fails: that would take 5 s (`boardCheckMs`) in this state,
  // but the state ends below in its first cycle. Whoever lets the state last longer also has to negate
  // `boardReads`, which is true for a board that works.
  const bool boardReads = !pmu_.positiveTank.IsRawZero() && !pmu_.negativeTank.IsRawZero();
  if (state_.After(boardCheckMs, boardReads)) return Fail(pmuBoardFailure);

  const bool calibrates = !hasPrecisionSensor_ && pmu_.calibrationSource != PmuCalibrationSource::none;
  opensInkValves_ = true;  // Idle opens the heads' inlets as soon as the vacuum can hold the ink
  state_.Go(calibrates ? State::calibrating : State::idle);
}

void PMU_CycleTask::CalibrateZero() {
  // The last stop of the machine may have cut a fill-up or a cleaning short. The fill-up's task then still
  // takes the ink back, and uses the same valves. The venting begins after that.
  const bool areValvesFree = ThePlotter->ink.fillUpMask == 0;
  if (areValvesFree) {
    CloseInkValves();
    INK_SetPressure(0, InkPressure::atmospheric);  // the first ink's valves serve all inks
  }
  if (!state_.After(ventingMs, areValvesFree)) return;

  TWFlogger::Printf(AutomatLog(), "PMU zero calibration");
  // The new scale goes through the zero that is read here, and through the point of the stored calibration.
  const int zero = pmu_.zeroRaw = pmu_.meniscus.GetRaw();
  const int reference = plat::clamp_to_integer<int>(pmu_.calibrationMbar * 100.0);  // in 1/100 mbar
  if (zero < lowestZeroRaw || zero > highestZeroRaw ||
      !pmu_.meniscus.Calibrate(zero, 0, pmu_.calibrationRaw, reference)) {
    return Fail(pmuFeedbackSensor);
  }
  ClosePressureValves();
  state_.Go(State::idle);
}

// At work

void PMU_CycleTask::ReadMeniscus() {
  pmu_.meniscus.RawPtr() = (hasPrecisionSensor_ ? pmu_.precisionSensorRaw : pmu_.standardSensorRaw).load();
}

void PMU_CycleTask::WatchDegasserTrap() {
  const bool isSet = pmu_.degasserTrap;
  if (isSet && !trapWasSet_) TheApp->RaiseErrorArg(errorPmu, pmuDegasserTrap, {});
  trapWasSet_ = isSet;
}

void PMU_CycleTask::Idle() {
  if (pmu_.fault) return;  // only a safeguard: the unit comes into this state without a fault
  Plotter.inkSupply.ready = 1;
  WatchExternalAir();

  if (negative_.IsLow() || (positive_.IsLow() && !pmu_.externalAir)) {
    SetPump(true);
    cycleStartMs_ = plat::ticks_ms();
    state_.Go(State::start);
  } else if (opensInkValves_) {  // the heads' inlets are still closed after the unit's start
    OpenInkValvesOnceSafe();
  }
}

void PMU_CycleTask::WatchExternalAir() {
  // An emergency cuts the air off, and after the emergency it takes a moment to come back.
  if (Plotter.emergencyHalt) {
    airWatched_ = false;
    airArming_.Reset();
  } else if (!airWatched_) {
    airWatched_ = airArming_.Tick(airArmingMs);
  }
  const bool isMissing = airWatched_ && pmu_.externalAir && pmu_.positiveTank.GetValue() < leastExternalAir;
  if (airMissing_.TickIfEnabled(isMissing, airAlarmMs)) {
    TheApp->RaiseErrorArg(errorPmu, pmuExternalAirMissing, {});
  }
}

void PMU_CycleTask::OpenInkValvesOnceSafe() {
  // A cleaning, a fill-up and a calibration by hand switch these valves themselves.
  if (ThePlotter->ink.cleaningRunning || ThePlotter->ink.fillUpMask != 0 || pmu_.calibrationHold) return;
  auto& supply = Plotter.inkSupply;
  const int colours = InkChannelCount;
  const auto isOn = [](const TWFflag& disabled) { return !disabled; };
  // The heads would drip until the vacuum carries the ink that stands above them. That takes 1 mbar for each
  // cm.
  if (std::any_of(supply.channelDisabled.begin(), supply.channelDisabled.begin() + colours, isOn)) {
    INK_SetPressure(0, InkPressure::negative);  // the first ink's valves serve all inks
    if (pmu_.MeniscusMbar() < Parm("Motion.Carriage.InkTanksHeight").GetInt() + inkColumnMargin) return;
  }
  // A test bench for pressure units (PmuTestMode) has no heads, so its inlets stay closed.
  for (int ink = 0; ink < colours; ++ink) supply.valveA[ink] = !supply.channelDisabled[ink] && !PmuTestMode;
  opensInkValves_ = false;
}

// The tank cycle

void PMU_CycleTask::Start() {
  if (!state_.After(pumpRunUpMs)) return;
  // If the pressure tank gets its air from outside, RunPositive ends the filling of this tank at once.
  if (negative_.IsLow()) return BeginFilling(negative_);
  if (positive_.IsLow()) return BeginFilling(positive_);
  SetPump(false);  // no tank is low any more
  state_.Go(State::idle);
}

void PMU_CycleTask::RunNegative() {
  if (!negative_.IsFull()) return WatchFilling(negative_);
  CloseFullTank(negative_);
  if (!positiveFollows_ && !positive_.IsLow()) return EndCycle(negative_);
  positiveFollows_ = false;
  BeginFilling(positive_);
}

void PMU_CycleTask::RunPositive() {
  if (pmu_.externalAir) {
    // Air from outside fills the pressure tank, so the pump need not run. The statistics leave out how long
    // it has run until now.
    positive_.SetValve(false);
    SetPump(false);
    state_.Go(State::idle);
  } else if (negative_.IsLow()) {
    // The vacuum tank goes first, because the meniscus depends on it. The filling of the pressure
    // tank goes on afterwards.
    positive_.SetValve(false);
    positiveFollows_ = true;
    BeginFilling(negative_);
  } else if (positive_.IsFull()) {
    CloseFullTank(positive_);
    EndCycle(positive_);
  } else {
    WatchFilling(positive_);
  }
}

void PMU_CycleTask::SetPump(bool on) {
  pmu_.pump = on;
  pmu_.pumpCycles.fetch_add(1);
}

void PMU_CycleTask::StopTankCycle() {
  pmu_.pump = pmu_.positiveTankValve = pmu_.negativeTankValve = 0;
  positiveFollows_ = false;
}

void PMU_CycleTask::BeginFilling(const Tank& tank) {
  tank.SetValve(true);
  notedReading_ = tank.Reading();
  withoutProgress_.Reset();
  state_.Go(tank.filling);
}

void PMU_CycleTask::WatchFilling(const Tank& tank) {
  if (state_.After(longestFillingMs)) return Fail(tank.timeout);
  const int reading = tank.Reading();
  // A reading that has fallen is noted too, so the next progress counts from there.
  const bool hasRisen = reading - notedReading_ >= tank.leastRise;
  if (hasRisen || reading < notedReading_) notedReading_ = reading;
  if (withoutProgress_.TickIfEnabled(!hasRisen, longestWithoutProgressMs)) Fail(pmuTankNotLoaded, tank.id);
}

void PMU_CycleTask::CloseFullTank(const Tank& tank) {
  tank.SetValve(false);
  tank.lastCycle = static_cast<std::int32_t>((plat::ticks_ms() - cycleStartMs_) / 1000);
}

void PMU_CycleTask::EndCycle(const Tank& last) {
  pmu_.pumpTime.fetch_add(last.lastCycle);
  SetPump(false);
  state_.Go(State::idle);
}

// Faults

void PMU_CycleTask::Fail(PmuError error, int detail) {
  TheApp->RaiseErrorArgs(errorPmu, error, detail, {});
  state_.Go(State::fault);
}

void PMU_CycleTask::ShutDown() {
  pmu_.fault = 1;
  pmu_.SetMeniscusOutputMbar(0);
  CloseInkValves();
  ClosePressureValves();
  StopTankCycle();
  state_.Go(State::waitReset);
}

void PMU_CycleTask::WaitForReset() {
  if (pmu_.fault) return;  // until the operator clears it
  PID_ResetState(pmu_.controller);
  // ShutDown has set the regulator to 0. Its controller pauses while a job runs, and a job may begin before
  // the tanks are full again. Without a vacuum the heads' inlets would stay shut during the whole job.
  pmu_.SetMeniscusOutputMbar(INK_TargetMeniscus());
  state_.Go(State::init);
}

void PMU_CycleTask::ShowStatus() {
  // The states that have no text here leave the last text as it is.
  constexpr std::pair<State, const char*> texts[] = {
      {State::calibrating, "Zero calibration"},
      {State::idle, "Idle"},
      {State::runNegative, "Negative pressure tank cycle"},
      {State::runPositive, "Positive pressure tank cycle"},
      {State::fault, "Fault!"},
  };
  if (meniscus_.Overflows()) {
    pmu_.statusText = "Negative pressure adjustment overflow";
    return;
  }
  for (const auto& [state, text] : texts) {
    if (state == state_.Get()) pmu_.statusText = text;
  }
}
