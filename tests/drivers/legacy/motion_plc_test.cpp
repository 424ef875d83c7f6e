/*
 * Tests the motion driver's exchange with a simulated unit: parameter blocks and commands going
 * out, status and errors coming in, and the sequences for pressure roll, moving roll, wiper,
 * beeper and washer. A test prepares the unit and the shared Plotter words, calls StartAs, and
 * then lets the rig run with Step, Settle or RunFor. Words set in Plotter must appear as outputs
 * of the unit, and inputs set on the unit must appear in Plotter. TWFmandate::EndAll stands for a
 * stop, and many tests ask what may go on, or begin again, after one. Durations are measured on
 * the rig's clock.
 */
#include <gmock/gmock.h>

#include "../objects.h"
#include "drivers/legacy/legacy_washer_unit.h"
#include "frameworklib/core/mandate.h"
#include "frameworklib/core/upward.h"
#include "model/words/shared_variables.h"
#include "units.h"

using testing::ElementsAre;
using testing::IsEmpty;
using Demand = sim::MotionUnit::Demand;
using Input = sim::MotionUnit::Input;
using Output = sim::MotionUnit::Output;
using Wiper = sim::MotionUnit::Wiper;

namespace {

// The unit is attached with the fixture, but the driver is null until StartAs. This lets a test
// set the version, refusals or words that the start itself must find.
struct LegacyMotion : LegacyRig {
  void StartAs(std::string_view kind = "Motion") {
    driver = AddMotion(automation, kind);
    StartAndSettle();
  }
  /// How long it takes until the output is so.
  std::int64_t TimeUntil(Output output, bool on) {
    // If the output is already so, the result is close to 0. A wait that fails is recorded as a
    // test failure and the time is still returned.
    const std::int64_t begin = Now();
    EXPECT_TRUE(RunUntil([&] { return unit->output(output) == on; }));
    return Now() - begin;
  }
  /// As a command does it.
  bool Wipe(TWFflag& request) {
    // The event is reset before the request is set, since a signal left from an earlier wipe would
    // end the wait at once. True says only that the waiter was let go and the request cleared, not
    // that the wiper has arrived; callers check its place and the errors.
    WiperEvent()->reset();
    request = 1;
    return WiperEvent()->wait(100'000) && request == 0;
  }

  const std::shared_ptr<sim::MotionUnit> unit = Attach(motionAddress, std::make_shared<sim::MotionUnit>(103));
  std::shared_ptr<Legacy_Motion_PLC> driver;
};

// One expected value in a parameter block, with its offset and size in bytes.
struct Field {
  std::size_t offset, size;
  int value;
};

}  // namespace

TEST_F(LegacyMotion, SendsEachParameterInItsPlace) {
  unit->set_version(105);
  StartAs("Motion3");
  EXPECT_EQ(driver->version.get(), "IOB801 V1.05");
  // The start sends both blocks. The update after it finds nothing changed and writes nothing.
  EXPECT_EQ(unit->take_writes().size(), 2);
  EXPECT_TRUE(driver->UpdateOutputs());
  EXPECT_THAT(unit->take_writes(), IsEmpty());

  // The values mostly differ from each other, so that two fields that change places are noticed.
  Plotter.fold.pauseThreshold = 1001;
  Plotter.fold.abortThreshold = 1002;
  Plotter.fold.sensitivity = 3;
  Plotter.electrostaticBars.timeout = 4;
  Plotter.electrostaticBars.power = 50;
  Plotter.motionUnit.zWipingTolerance = 3499;
  Plotter.motionUnit.extractionFactor = 0.9F;
  Plotter.dryer.stopDelay = 1007;
  Plotter.dryer.power = 8;
  Plotter.belt.heaterPower = 100;
  Plotter.unwinder.speed = 9;
  Plotter.winder.speed = 10;
  TWFaxis &x = driver->axes[0], &y = driver->axes[1];
  x.minPosition = -70'000;
  x.maxPosition = 420'000;
  x.jogSpeed = 311;
  x.homeValue1 = 312;
  x.homeValue2 = 313;
  y.moveSpeed = 314;
  y.jogSpeed = 315;
  y.moveAcc = 1666;
  // This and the range limits do not fit into 16 bits, and one limit is negative, so they check
  // that the four-byte fields keep their upper half and their sign.
  y.moveExtra = 70'016;
  for (const int axis : {0, 1, 2}) {
    driver->SetConfig("approach", {axis, 320 + axis});
    driver->SetConfig("MinThreshold", {axis, 30 + axis});
    // For axis 1 the second value comes first in the block: 351 lies at offset 52 and 341 at 54.
    // The home values of x are turned round in the same way, 313 at 64 and 312 at 66.
    driver->SetConfig("KeepPosition", {axis, 340 + axis, 350 + axis});
  }
  Parm("Status.Extraction").SetInt(1);
  Parm("Motion.PressureRoll.MaxRange").SetInt(90'000);
  Parm("Motion.PressureRoll.MinRange").SetInt(-80'000);
  Parm("Motion.PressureRoll.StopMargin").SetInt(700);
  Parm("Motion.PressureRoll.ReturnSpeedDec").SetInt(11);
  // The factor is sent in hundredths and cut, not rounded: 1.257 becomes 125 at offset 20 of the
  // second block.
  Parm("Motion.PressureRoll.Kspeed").SetDouble(1.257, false);
  EXPECT_TRUE(driver->UpdateOutputs());

  // clang-format off
  constexpr Field first[] = {
      {0, 2, 1001}, {2, 2, 1002}, {4, 1, 4}, {5, 1, 62}, {6, 1, 6}, {20, 4, 70'016}, {28, 4, 420'000},
      {32, 4, -70'000}, {36, 4, 900}, {40, 2, 320}, {42, 2, 321}, {46, 2, 65'535}, {50, 2, 314}, {52, 2, 351},
      {54, 2, 341}, {56, 2, 311}, {58, 2, 315}, {62, 2, 60}, {64, 2, 313}, {66, 2, 312}, {70, 2, 60},
      {72, 2, 0}, {74, 2, 1007}, {77, 1, 30}, {78, 1, 31}, {80, 1, 100}, {81, 1, 8}, {82, 1, 9}, {83, 1, 10},
      {84, 1, 3}, {85, 1, 1}};
  constexpr Field second[] = {
      {4, 4, 90'000}, {8, 4, -80'000}, {12, 4, 700}, {16, 4, 1000}, {20, 4, 125}, {24, 4, 100}, {28, 4, 50},
      {40, 2, 10}, {42, 2, 11}, {44, 2, 100}};
  // clang-format on
  for (const auto& [offset, size, value] : first)
    EXPECT_EQ(unit->parameter(1, offset, size), value) << offset;
  for (const auto& [offset, size, value] : second)
    EXPECT_EQ(unit->parameter(2, offset, size), value) << offset;

  (void)unit->take_writes();
  // The flow is sent as one byte at offset 7. Four flows give four different bytes and so four
  // writes; the second block has not changed and must not be sent along.
  for (const auto& [flow, steps] : {std::pair{0, 0x01}, {55, 0x05}, {75, 0x25}, {200, 0x55}}) {
    Plotter.washer.waterFlow = flow;
    EXPECT_TRUE(driver->UpdateOutputs());
    EXPECT_EQ(unit->parameter(1, 7, 1), steps);
  }
  EXPECT_EQ(unit->take_writes().size(), 4) << "only the first block";
}

// Each round refuses one object only and lifts the refusal before the next, so the two pairs of
// errors can be told apart: 428 for the start that failed, with 413 for the status or 414 for the
// parameters.
TEST_F(LegacyMotion, DoesNotStartWithoutItsStatusOrItsParameters) {
  for (const std::uint16_t object : {statusObject, parameterObject}) {
    unit->refuse(object, 0);
    AddMotion(automation);
    EXPECT_FALSE(Start());
    unit->refuse(object, 0, false);
  }
  EXPECT_THAT(Errors(), ElementsAre("428", "413/4/103", "428", "414/4/103"));
  StartAs();
  // The plain kind has no second parameter block, unlike Motion3.
  EXPECT_FALSE(unit->parameter(2, 0, 1));
  EXPECT_EQ(automation.cyclePeriod * automation.overrunThreshold, 100);
}

TEST_F(LegacyMotion, AFailedExchangeIsReportedOnceAndIsNoSuccess) {
  StartAs();
  (void)unit->take_writes();
  unit->refuse(parameterObject, 0);
  Plotter.dryer.power = 33;
  const std::int64_t begin = Now();
  EXPECT_FALSE(driver->UpdateOutputs());
  // The call tries again before it gives up, which takes between 150 and 200 ms.
  EXPECT_NEAR(Now() - begin, 175, 25);
  RunFor(500);
  // Four attempts are recorded even after 500 ms more, so the cycle does not go on sending a block
  // that has failed.
  EXPECT_EQ(unit->take_writes().size(), 4);
  EXPECT_EQ(app.logged("TransmitUnitParameters(1) failed").back(), "SDO TransmitUnitParameters(1) failed=4");

  // Another abort code is reported as a new error, 414/1/103, while a repetition of the same one
  // would stay silent.
  unit->refuse_with(parameterObject, 0, sim::Abort::timed_out);
  EXPECT_FALSE(driver->UpdateOutputs());
  unit->refuse(parameterObject, 0, false);
  // The value 33 still counts as unsent after two failures, so this update delivers it without a
  // further change.
  EXPECT_TRUE(driver->UpdateOutputs());
  EXPECT_EQ(unit->parameter(1, 81, 1), 33);

  EXPECT_TRUE(driver->ReadStatus());
  unit->refuse(statusObject, 0);
  EXPECT_TRUE(driver->ReadStatus()) << "the last is still fresh";
  // After 50 ms the last status is too old to stand in for a new one, and the refusal shows.
  RunFor(50);
  EXPECT_FALSE(driver->ReadStatus());

  EXPECT_TRUE(driver->WriteCommands());
  // The encoder handshake has two halves. Without an answer to the request the error is 500/100/2,
  // and without the release it is 500/100/3.
  unit->ignore(Demand::encoder_request);
  EXPECT_FALSE(driver->WriteCommands());
  unit->ignore(Demand::encoder_request, false);
  unit->ignore(Demand::encoder_release);
  // Lets the cycle bring the handshake back to rest, so that the second failure does not come from
  // the first.
  Settle();
  EXPECT_FALSE(driver->WriteCommands());
  EXPECT_THAT(Errors(), ElementsAre("414", "414/1/103", "413/4/103", "500/100/2", "500/100/3"));
  EXPECT_EQ(app.events().back().text, "<Motion unit>|<Acknowledge timeout>|<Encoder ready steady on>");
}

// Two threads send the first block at once: one changes a pair of words in it, the other changes
// the belt speed through moves. An unequal pair at offsets 0 and 74 would mean that a block went
// out with old and new values mixed.
TEST_F(LegacyMotion, BlocksStayWholeAndNoChangeIsLostWhileTheCycleSendsThem) {
  StartAs();
  auto updates = std::async(std::launch::async, [&] {
    for (int i = 1; i <= 100; ++i) {
      Plotter.fold.pauseThreshold = Plotter.dryer.stopDelay = i;
      // The rig's time may run away from this thread.
      while (!driver->UpdateOutputs()) continue;
      EXPECT_EQ(unit->parameter(1, 0, 2), i);
    }
  });
  // The future is polled without waiting, because this thread must go on stepping the rig while
  // the other one sends. The speed runs from 1 to 100 and changes at each step, so the cycle keeps
  // having something to send.
  for (int speed = 0; updates.wait_for(std::chrono::seconds(0)) != std::future_status::ready; Step()) {
    driver->Move(1, moveRelative, 1, 1 + ++speed % 100, 0, 0, 0);
    EXPECT_EQ(unit->parameter(1, 74, 2), unit->parameter(1, 0, 2));
  }
}

// Switches one signal at a time and compares the whole table after each, so a crossed wire shows
// both at the word that is missing and at the one that is wrongly set.
TEST_F(LegacyMotion, EachWireReachesItsOwnWord) {
  const std::pair<Input, TWFflag&> inputs[] = {
      {Input::emergency, Plotter.emergencyHalt},
      {Input::safety_devices_off, Plotter.motionUnit.safetyDevicesOff},
      {Input::thermal_switch, Plotter.thermalSwitch},
      {Input::external_unit_runs, Plotter.media.externalUnitRuns},
      {Input::fabric_present, Plotter.media.present},
      {Input::rear_door_open, Plotter.media.halt},
      {Input::fold_detected, Plotter.fold.detected},
      {Input::fold_abort, Plotter.fold.abortLatch},
      {Input::fold_pause, Plotter.fold.pauseLatch},
      {Input::pressure_roll_down, Plotter.introduction.rollDown},
      {Input::capping_down, Plotter.motionUnit.cappingDown},
      {Input::capping_up, Plotter.motionUnit.cappingUp},
      {Input::capping_up_sensor, Plotter.motionUnit.cappingUpSensor},
      {Input::extraction_sensor, Plotter.motionUnit.extractionSensor},
      {Input::extraction_stop, Plotter.motionUnit.extractionStop},
      {Input::speed_minus_button, Plotter.buttons.speedMinus},
      {Input::speed_plus_button, Plotter.buttons.speedPlus},
      {Input::pressure_roll_button, Plotter.motionUnit.pressureRollButton},
      {Input::belt_forward_button, Plotter.buttons.mediaForward},
      {Input::belt_reverse_button, Plotter.buttons.mediaReverse},
      {Input::rear_pause, Plotter.buttons.pause},
  };
  const std::tuple<Output, TWFflag&, const char*> outputs[] = {
      {Output::x_enable, Plotter.x.power, "X Enable"},
      {Output::y_enable, Plotter.y.power, "Y Enable"},
      {Output::z_enable, Plotter.z.power, "Z Enable"},
      {Output::keep_x_position, Plotter.motionUnit.keepXPosition, "Keep X position"},
      {Output::y_keep_position, Plotter.motionUnit.keepYPosition, "Y Keep Position"},
      {Output::reset_drivers, Plotter.motionUnit.resetDrivers, "Reset drivers"},
      {Output::capping_enable, Plotter.motionUnit.cappingEnable, "Capping Enable"},
      {Output::capping_open, Plotter.motionUnit.cappingOpen, "Capping Pos"},
      {Output::capping_unlock, Plotter.motionUnit.cappingUnlock, "Capping unlock"},
      {Output::widener, Plotter.introduction.widener, "Widener"},
      {Output::pressure_roll, Plotter.introduction.pressureRoll, "Pressure roll"},
      {Output::dryer, Plotter.dryer.request, "Dryer"},
      {Output::belt_heater, Plotter.belt.heater, "Belt heater"},
      {Output::exhauster, Plotter.belt.exhauster, nullptr},
      {Output::extraction, Plotter.motionUnit.extraction, "Extraction"},
      {Output::washer, Plotter.motionUnit.raiseWasher, "Washer"},
      {Output::washer_water_1, Plotter.washer.water1, "Washer water 1"},
      {Output::washer_water_2, Plotter.washer.water2, "Washer water 2"},
      {Output::stop_brush, Plotter.washer.brushStop, "Stop brush"},
      {Output::antifoam, Plotter.washer.antiFoamPump, "Antifoam"},
      {Output::wiper_jog, Plotter.wiper.jog, "Wiper Jog"},
      {Output::wiper_water, Plotter.motionUnit.wiperWater, "Wiper Water"},
      {Output::heads_power, Plotter.headsPower, "Heads power"},
      {Output::paper_vacuum, Plotter.vacuum.request, "Paper vacuum"},
      {Output::red_lamp, Plotter.beacon.red, "Red lamp"},
      {Output::yellow_lamp, Plotter.beacon.yellow, "Yellow lamp"},
      {Output::static_bars, Plotter.electrostaticBars.enable, "Static bars"},
      {Output::discharge_bars, Plotter.electrostaticBars.discharge, "Discharge bars"},
  };
  while (TWFpanelPosts::Take()) continue;
  StartAs();

  for (const auto& [output, word, name] : outputs) {
    word = 1;
    Step(2);
    for (const auto& [other, itsWord, itsName] : outputs) EXPECT_EQ(unit->output(other), other == output);
    // A null name means that no I/O point is looked up for this output.
    EXPECT_EQ(name != nullptr ? IoValue(*driver, name) : 1, 1) << name;
    word = 0;
  }
  for (const auto& [input, word] : inputs) {
    // The loop also switches off the input of the round before, so exactly one of the table is on.
    for (const auto& other : inputs) unit->set_input(other.first, other.first == input);
    Settle();
    for (const auto& [other, itsWord] : inputs) EXPECT_EQ(itsWord, other == input) << static_cast<int>(other);
  }
  std::vector<int> keys;
  while (const auto post = TWFpanelPosts::Take()) {
    if (post->kind == TWFpanelPost::Kind::update && post->lParam == 1) keys.push_back(post->wParam);
  }
  // The keys come in the order in which the loop above has pressed the buttons.
  EXPECT_THAT(keys, ElementsAre(8, 103, 104, 9));

  EXPECT_TRUE(!Plotter.carriageHalt && driver->axes[2].ready);
  // The door input works the other way round, halting the carriage when it goes off, so it has no
  // place in the table.
  unit->set_input(Input::front_door_closed, false);
  unit->set_input(Input::drives_fault, true);
  unit->set_fold_sensors(40'000, 123);
  PrintingON.Set(true);
  Settle();
  // No step runs between this and the check of the output, so the unit still shows what the last
  // cycle has sent.
  PrintingON.Set(false);
  EXPECT_TRUE(Plotter.carriageHalt && driver->axes[1].fault && !driver->axes[2].ready);
  EXPECT_TRUE(unit->output(Output::printing));
  EXPECT_EQ(Plotter.fold.abortSensor.GetValue(), 40'000);
  EXPECT_EQ(Plotter.fold.pauseSensor.GetValue(), 123);
  EXPECT_EQ(IoValue(*driver, "Fold (abort)"), 40'000);
  EXPECT_EQ(IoValue(*driver, "Wiper down"), 1);
}

// The roll is selected but its sensor does not report it down. A request then switches the output
// off for about 250 ms and on again, and stays set for about 1500 ms more: after 1480 ms it is
// still there, 30 ms later it is gone.
TEST_F(LegacyMotion, ThePressureRollIsLoweredAnewWhenItIsNotDown) {
  Plotter.introduction.pressureRoll = 1;
  StartAs();
  Plotter.introduction.lowerRequest = 1;
  EXPECT_LT(TimeUntil(Output::pressure_roll, false), 15);
  EXPECT_NEAR(TimeUntil(Output::pressure_roll, true), 250, 10);
  RunFor(1480);
  EXPECT_NE(Plotter.introduction.lowerRequest, 0);
  RunFor(30);
  EXPECT_EQ(Plotter.introduction.lowerRequest, 0);
  EXPECT_TRUE(unit->output(Output::pressure_roll));

  // Withdraws the request after the given time and returns whether the roll is commanded down a
  // second later.
  const auto comesDownWhenWithdrawnAfter = [&](int ms) {
    Plotter.introduction.lowerRequest = 1;
    RunFor(ms);
    Plotter.introduction.lowerRequest = 0;
    RunFor(1000);
    return unit->output(Output::pressure_roll);
  };
  EXPECT_TRUE(comesDownWhenWithdrawnAfter(100)) << "it is still selected";
  for (const int moment : {100, 1000}) {
    // The stop comes 10 ms before the request is withdrawn: at 90 ms while the output is off, and
    // at 990 ms while the roll is on its way down. Both must leave it up, although it is still
    // selected.
    After(moment - 10, [] { TWFmandate::EndAll(); });
    EXPECT_FALSE(comesDownWhenWithdrawnAfter(moment)) << "a stop after " << moment;
  }
  Plotter.introduction.lowerRequest = 1;
  EXPECT_NEAR(TimeUntil(Output::pressure_roll, true), 250, 20) << "somebody feeds anew";
  RunFor(1600);

  unit->set_input(Input::pressure_roll_down, true);
  Settle();
  Plotter.introduction.lowerRequest = 1;
  // With the sensor reporting the roll down there is nothing to repeat, so the request is cleared
  // at once and the output never drops.
  EXPECT_FALSE(RunUntil([&] { return !unit->output(Output::pressure_roll); }, 50));
  EXPECT_EQ(Plotter.introduction.lowerRequest, 0);
}

TEST_F(LegacyMotion, AStopTurnsBackOnlyAPressureRollThatIsOnItsWayDown) {
  StartAs();
  Step(2);
  // Raises the roll first, so that each case starts from the same state, then lowers it and stops
  // after the given time. The sensor, if there is one, reports the roll down from 1000 ms on. The
  // result is whether the roll is still commanded down 2000 ms after the stop.
  const auto staysDownAfterAStopAt = [&](int ms, bool hasSensor) {
    Plotter.introduction.pressureRoll = 0;
    unit->set_input(Input::pressure_roll_down, false);
    Step(2);
    Plotter.introduction.pressureRoll = 1;
    RunFor(ms);
    unit->set_input(Input::pressure_roll_down, hasSensor && ms >= 1000);
    Step(2);
    TWFmandate::EndAll();
    RunFor(2000);
    return unit->output(Output::pressure_roll);
  };
  EXPECT_FALSE(staysDownAfterAStopAt(500, true));
  EXPECT_TRUE(staysDownAfterAStopAt(1000, true));
  EXPECT_FALSE(staysDownAfterAStopAt(500, false));
  // Without a sensor the roll counts as down only when its time of about 1500 ms is over: a stop
  // at 500 ms turns it back, one at 1600 ms does not.
  EXPECT_TRUE(staysDownAfterAStopAt(1600, false)) << "nothing tells that it is down";

  EXPECT_FALSE(staysDownAfterAStopAt(500, false));
  Plotter.introduction.lowerRequest = 1;
  EXPECT_NEAR(TimeUntil(Output::pressure_roll, true), 250, 20) << "somebody feeds anew";
  RunFor(1600);

  // While the belt jogs, the same stop at 500 ms leaves the roll down.
  driver->Jog(1, true, directionForward, 100, keepValue, keepValue);
  EXPECT_TRUE(staysDownAfterAStopAt(500, false)) << "of a feed that goes on";
  driver->Jog(1, false, keepValue, keepValue, keepValue, keepValue);
  RunFor(2000);
}

// What is asked for during the emergency is dropped and not kept for later: the roll stays up when
// the emergency ends and comes down only on a request made afterwards.
TEST_F(LegacyMotion, NothingLowersThePressureRollInAnEmergency) {
  StartAs();
  unit->set_input(Input::emergency, true);
  Settle();
  const auto comesDown = [&] { return RunUntil([&] { return unit->output(Output::pressure_roll); }, 2000); };
  Plotter.introduction.pressureRoll = 1;
  EXPECT_FALSE(comesDown());
  Plotter.introduction.lowerRequest = 1;
  EXPECT_FALSE(comesDown());
  unit->set_input(Input::emergency, false);
  EXPECT_FALSE(comesDown());
  Plotter.introduction.lowerRequest = 1;
  EXPECT_TRUE(comesDown());
  RunFor(2000);

  // After an emergency the sensor decides. If it still reports the roll down, the output stays on;
  // if the roll has risen, it must not be lowered by itself.
  for (const bool hasRisen : {false, true}) {
    unit->set_input(Input::pressure_roll_down, true);
    unit->set_input(Input::emergency, true);
    Settle();
    unit->set_input(Input::emergency, false);
    unit->set_input(Input::pressure_roll_down, !hasRisen);
    RunFor(2000);
    EXPECT_EQ(unit->output(Output::pressure_roll), !hasRisen);
  }

  // The last round above has left the sensor off. With nothing to prove that the roll stayed down,
  // it is kept up after the emergency until the next request.
  for (int round = 0; round < 2; ++round) {
    Plotter.introduction.lowerRequest = 1;
    EXPECT_TRUE(comesDown());
    RunFor(2000);
    unit->set_input(Input::emergency, true);
    Settle();
    unit->set_input(Input::emergency, false);
    EXPECT_FALSE(comesDown()) << "a machine without the sensor";
  }
}

// The roll was selected before the start, so the start lowers it. After 5000 ms it has long
// arrived, and the stop must not take it for one on its way.
TEST_F(LegacyMotion, AStopLeavesAPressureRollDownThatTheStartHasSentThere) {
  Plotter.introduction.pressureRoll = 1;
  StartAs();
  RunFor(5000);
  TWFmandate::EndAll();
  RunFor(500);
  EXPECT_TRUE(unit->output(Output::pressure_roll));
}

TEST_F(LegacyMotion, TheMovingRollFollowsItsOptionOrItsMode) {
  StartAs();
  // The array holds the move, pendulum and heater outputs, in this order.
  const auto commands = [&] {
    Step(2);
    return std::array{unit->output(Output::pressure_roll_move), unit->output(Output::pressure_roll_pendulum),
                      unit->output(Output::pressure_roll_heater)};
  };
  Parm("Options.EnableMovingRoll").SetInt(1);
  EXPECT_THAT(commands(), ElementsAre(true, false, false));
  // On this model the option no longer moves the roll: mode 0 leaves it standing, mode 1 moves it
  // with the pendulum and mode 2 without. The heater follows the temperature setpoint.
  ModelIndex = MachineModel::VXKevo;
  Parm("Status.PressureRollTemperatureSetpoint").SetInt(40);
  EXPECT_THAT(commands(), ElementsAre(false, false, true));
  Plotter.introduction.mode = 1;
  EXPECT_THAT(commands(), ElementsAre(true, true, true));
  Plotter.introduction.mode = 2;
  EXPECT_THAT(commands(), ElementsAre(true, false, true));

  Plotter.motionUnit.sHomeRequest = 1;
  // The homing command is held for about 1100 ms: it is still on after 1090 ms, and 40 ms later
  // both the bit and the request are gone.
  RunFor(1090);
  EXPECT_TRUE(unit->command_bit(45));
  RunFor(40);
  EXPECT_FALSE(unit->command_bit(45) || Plotter.motionUnit.sHomeRequest);
  EXPECT_NE(Plotter.SEncoderPosition, 0);

  const auto goesOnAfterAStop = [&](std::uint8_t mode) {
    Plotter.introduction.mode = mode;
    Step(2);
    TWFmandate::EndAll();
    Step(2);
    return unit->output(Output::pressure_roll_move);
  };
  EXPECT_TRUE(goesOnAfterAStop(2)) << "it moves with the belt alone";
  for (const bool isDown : {true, false}) {
    Plotter.introduction.pressureRoll = isDown;
    unit->set_input(Input::pressure_roll_down, isDown);
    // A stop ends mode 1 and sets the mode back to 0, whether the roll is down or up. The next
    // request to lower the roll brings the pendulum back.
    EXPECT_FALSE(goesOnAfterAStop(1));
    EXPECT_EQ(Plotter.introduction.mode, 0) << "as the panel shows it";
    Plotter.introduction.lowerRequest = 1;
    EXPECT_THAT(commands(), ElementsAre(true, true, true)) << "somebody feeds, or resumes a job";
  }
  EXPECT_FALSE(goesOnAfterAStop(1));
  // Clearing this word takes back the memory of the ended pendulum, so the request that follows
  // lowers the roll without moving it.
  Plotter.introduction.pendulumIsEnded = 0;  // the operator chooses that the roll stands
  Plotter.introduction.lowerRequest = 1;
  EXPECT_THAT(commands(), ElementsAre(false, false, true));
  EXPECT_FALSE(goesOnAfterAStop(1)) << "what was asked for before";
}

TEST_F(LegacyMotion, BeepsUntilTheCycleEnds) {
  StartAs();
  Plotter.beacon.beeperOnTime = 100;
  Plotter.beacon.beeperOffTime = 500;
  Plotter.beacon.beeper = 1;
  // The beeper begins with its pause: about 500 ms off, then 100 ms on, each with up to two cycles
  // of tolerance.
  EXPECT_NEAR(TimeUntil(Output::beeper, true), 510, 10);
  EXPECT_NEAR(TimeUntil(Output::beeper, false), 110, 10);
  // Waits until it sounds again, so that the stop falls into a tone and has something to switch
  // off.
  TimeUntil(Output::beeper, true);
  Stop();
  EXPECT_FALSE(unit->output(Output::beeper));
  EXPECT_TRUE(driver->ReadStatus() && driver->WriteCommands());
}

TEST_F(LegacyMotion, MovesTheWiper) {
  unit->let_wiper_end_down(false);
  StartAs();
  // The words do not match their places by name: Plotter.wiper.home is set when the wiper is down,
  // and motionUnit.wiperHome when it is at its start.
  const std::pair<WiperTarget, Wiper> places[] = {
      {wiperStart, Wiper::home}, {wiperEnd, Wiper::end}, {wiperDown, Wiper::down}};
  for (const auto& [target, place] : places) {
    Plotter.wiper.moveTarget = target;
    EXPECT_TRUE(Wipe(Plotter.wiper.moveRequest));
    EXPECT_EQ(unit->wiper(), place);
    EXPECT_THAT((std::array<bool, 3>{Plotter.motionUnit.wiperHome != 0, Plotter.motionUnit.wiperEnd != 0,
                                     Plotter.wiper.home != 0}),
                ElementsAre(place == Wiper::home, place == Wiper::end, place == Wiper::down));
  }
  EXPECT_THAT(app.logged("Move Wiper to"),
              ElementsAre("Move Wiper to Start", "Move Wiper to End", "Move Wiper to Down"));

  const std::int64_t begin = Now();
  EXPECT_TRUE(Wipe(Plotter.motionUnit.wiperCycleRequest));
  EXPECT_NEAR(Now() - begin, 2025, 25);

  // The request comes after the stop but under the mandate that it has ended. The waiter is let go
  // without an error and the wiper stays where it is.
  TWFmandate::EndAll();
  Plotter.wiper.moveTarget = wiperStart;
  EXPECT_TRUE(Wipe(Plotter.wiper.moveRequest));
  EXPECT_EQ(unit->wiper(), Wiper::down) << "asked for before a stop";
  EXPECT_THAT(Errors(), IsEmpty());
}

// The jog word is set only once. The emergency has to end the jog for good, or the wiper would run
// again as soon as the input goes off.
TEST_F(LegacyMotion, TheWiperDoesNotGoOnJoggingAfterAnEmergency) {
  StartAs();
  Plotter.wiper.jog = 1;
  Step(2);
  EXPECT_TRUE(unit->output(Output::wiper_jog));
  unit->set_input(Input::emergency, true);
  Step(2);
  unit->set_input(Input::emergency, false);
  Step(2);
  EXPECT_FALSE(unit->output(Output::wiper_jog));
}

// A target that does not exist, a start that the unit ignores and a jam each end in an error, and
// each must still signal the event, or the waiting command would hang.
TEST_F(LegacyMotion, EveryEndOfTheWiperLetsItsWaiterGo) {
  StartAs();
  periodMs = 50;
  Plotter.wiper.moveTarget = 4;
  EXPECT_TRUE(Wipe(Plotter.wiper.moveRequest));
  Plotter.wiper.moveTarget = wiperStart;
  unit->ignore(Demand::start);
  EXPECT_TRUE(Wipe(Plotter.motionUnit.wiperCycleRequest));
  unit->ignore(Demand::start, false);
  unit->jam_wiper(true);
  for (TWFflag* request : {&Plotter.wiper.moveRequest, &Plotter.motionUnit.wiperCycleRequest}) {
    EXPECT_TRUE(Wipe(*request));
  }
  EXPECT_THAT(Errors(), ElementsAre("516", "503", "503", "507", "507"));
  EXPECT_EQ(app.events().back().axisName, "Wiper");

  // The wiper is still jammed, so the stop of the rig after 500 ms is one more end that has to
  // release the waiter.
  After(500, [&] { Stop(); });
  EXPECT_TRUE(Wipe(Plotter.wiper.moveRequest));
}

TEST_F(LegacyMotion, AUnitThatHasHaltedGetsTheWipersMoveWhenItsErrorIsReset) {
  StartAs();
  Plotter.wiper.moveTarget = wiperStart;
  unit->let_wiper_end_down(false);
  // The unit is in error when the request comes. The move is held until the error has been reset
  // and is then carried out, so the wiper does arrive.
  unit->fail(92);
  EXPECT_TRUE(Wipe(Plotter.wiper.moveRequest));
  EXPECT_EQ(unit->wiper(), Wiper::home);

  unit->fail(92);
  After(100, [] { TWFmandate::EndAll(); });  // as machine control does at an error
  EXPECT_TRUE(Wipe(Plotter.motionUnit.wiperCycleRequest));
  EXPECT_NE(unit->error(), 0);
  // The waiter was let go while the error was still there. The time allows for the reset, after
  // which the ended cycle must not be made up for.
  RunFor(3000);
  EXPECT_EQ(unit->wiper(), Wiper::home);
  EXPECT_THAT(Errors(), ElementsAre("500/92", "500/92"));
}

// From 100 to 499 the hundreds give the axis, counted from 1: 107 belongs to X, 213 to Y, 308 to Z
// and 410 to S. Codes from 500 to 599 are shown as 2 and the remainder, so 507 becomes 2,7. The
// low codes 4 and 59 name an axis all the same, and 30 and 317 raise nothing.
TEST_F(LegacyMotion, RaisesEachErrorOnceWithItsText) {
  StartAs();
  periodMs = 20;
  const std::pair<int, const char*> cases[] = {
      {2, "#500,U103,2 <Motion unit>|<MISOMOSI failure>"},
      {4, "#510,U103:1,4 <Motion:Y unit>|<Home not executed>"},
      {59, "#510,U103:3,59 <Motion:S unit>|<Home not executed>"},
      {30, ""},
      {33, "#500,U103,33 <Motion unit>|<Error> #500,U103,33"},
      {92, "#500,U103,92 <Motion unit>|<Wiper sensors mismatch>"},
      {105, "#500,U103:0,105 <Motion unit>|<Error> #500,U103:0,105"},
      {107, "#516,U103:0 <Motion unit>|<X axis> <parameters not set>"},
      {308, "#516,U103:2,1 <Motion unit>|<Z axis> <invalid parameter>"},
      {213, "#500,U103:1,213 <Motion unit>|<Belt protection alarm>"},
      {215, "#513,U103:1,215 <Motion unit>|<Y axis> <driver failure>"},
      {317, ""},
      {410, "#500,U103:3,410 <Motion unit>|<S axis> <encoder failure>"},
      {507, "#500,U103,2,7 <Motion unit>|<MISOMOSI failure>"},
      {599, "#500,U103,2,99 <Motion unit>|<MISOMOSI error>"},
      {65'535, "#500,U103,65535 <Motion unit>|<Error> #500,U103,65535"},
  };
  for (const auto& [code, shown] : cases) EXPECT_EQ(Raised(*unit, code), shown);
}

TEST_F(LegacyMotion, AcknowledgesAnErrorAndMissesTheAnswer) {
  StartAs();
  unit->hold_error(true);
  unit->fail(31);
  // The reset is sent about 1600 ms after the error and held for about 1000 ms. As the unit keeps
  // its error, the missing answer is reported as 500/100/1.
  EXPECT_NEAR(TimeUntil(Output::reset_error, true), 1620, 20);
  EXPECT_TRUE(Plotter.motionUnit.errorResetRequest);
  EXPECT_NEAR(TimeUntil(Output::reset_error, false), 1010, 10);
  unit->hold_error(false);
  // A further attempt follows by itself and succeeds now. The missing answer appears once in the
  // errors.
  RunFor(2000);
  EXPECT_FALSE(Plotter.motionUnit.errorResetRequest || unit->error());
  EXPECT_THAT(Errors(), ElementsAre("500/31", "500/100/1"));
}

TEST_F(LegacyMotion, AnswersQuestions) {
  StartAs();
  // Gives the first integer of the answer, or nothing if the driver does not know the question.
  const auto ask = [&](std::string_view name, TWFvalues arguments) {
    TWFanswer answer;
    return driver->GetInfo(name, arguments, answer) ? answer.Integer(0) : std::nullopt;
  };
  EXPECT_EQ(ask("AccDecRamp", {3, 512, 2, 0}), 9);
  EXPECT_EQ(ask("AccDecRamp", {600, 256, 0, 510}), 510);
  EXPECT_EQ(ask("EncoderRange", {}), 2'147'483'647);
  EXPECT_EQ(ask("Other", {}), std::nullopt);
  EXPECT_EQ(TWFdrv::GetStatusText(driver.get(), 0).text, "Ready");
}

TEST_F(LegacyMotion, TheWasherLeavesABeltThatRunsBackAndDoesNotRiseAgainstIt) {
  constexpr int beltAxis = 1;
  // A bare driver that adds nothing to its base, so its move stays open until the test finishes
  // it.
  struct Belt : TWFdrv {
    Belt() : TWFdrv("Belt", 1) {}
  };
  const auto belt = std::make_shared<Belt>();
  const TWFdrvPtr washer = Add(std::make_shared<Legacy_WasherUnit>("Washer", 0, belt, beltAxis));
  StartAs();
  const auto rises = [&] {
    return TWFauto_Move(plat::forever, washer, 0, moveAbsolute, 1, 0, 0, 0, 0) == axisDone;
  };
  ASSERT_TRUE(rises());
  // The belt is to run backwards by 100, and the raised washer has to leave it at once: its output
  // is off within 20 ms.
  belt->Move(beltAxis, moveRelative, -100, 0, 0, 0, 0);
  RunFor(20);
  EXPECT_FALSE(unit->output(Output::washer));
  // The way down takes about 5500 ms, so the washer has arrived. The rise below is thus refused
  // because of the belt and not because the washer still moves.
  RunFor(5600);
  EXPECT_EQ(Plotter.washer.WasherUpInput, 0);
  EXPECT_FALSE(rises());
  EXPECT_FALSE(unit->output(Output::washer));
  // Finishing needs the ticket of the open request. With the belt free again, the same rise
  // succeeds.
  belt->Finish(beltAxis, belt->CurrentRequest(beltAxis, TWFmotion::move).ticket);
  EXPECT_TRUE(rises());
}

TEST_F(LegacyMotion, TheWasherTakesItsTravelTimeAndBeginsAnewWithTheMachine) {
  auto washer = Add(std::make_shared<Legacy_WasherUnit>("Washer", 0));
  StartAs();
  const auto travel = [&](int target) {
    const std::int64_t begin = Now();
    EXPECT_EQ(TWFauto_Move(plat::forever, washer, 0, moveAbsolute, target, 0, 0, 0, 0), axisDone);
    EXPECT_EQ(unit->output(Output::washer), target != 0);
    EXPECT_EQ(Plotter.washer.WasherUpInput, target != 0);
    return Now() - begin;
  };
  EXPECT_NEAR(travel(1), 3510, 10);
  // The washer is already up, so there is no travel to wait for.
  EXPECT_LT(travel(1), 20);
  EXPECT_NEAR(travel(0), 5510, 10);

  EXPECT_NEAR(travel(1), 3510, 10);
  // The way down is followed after 100 ms by a request to rise, which has to wait its turn. The
  // stop ends it while it waits, and 8000 ms are longer than the whole way down.
  TWFauto_StartMove(washer, moveAbsolute, 0, 0, 0, 0, 0);
  RunFor(100);
  TWFauto_StartMove(washer, moveAbsolute, 1, 0, 0, 0, 0);
  RunFor(100);
  TWFmandate::EndAll();
  EXPECT_FALSE(RunUntil([&] { return unit->output(Output::washer); }, 8000)) << "a stop before its turn";

  TWFauto_StartMove(washer, moveAbsolute, 1, 0, 0, 0, 0);
  // Stops the machine after 3000 of the 3500 ms of the rise. The new washer begins with its output
  // off and needs the full time again, so nothing of the broken travel is counted.
  RunFor(3000);
  Stop();
  washer = Add(std::make_shared<Legacy_WasherUnit>("Washer", 0));
  StartAs();
  EXPECT_FALSE(unit->output(Output::washer));
  EXPECT_NEAR(travel(1), 3510, 10);
}
