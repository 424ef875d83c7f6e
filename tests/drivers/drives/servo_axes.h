/*
 * Builds the axes on which the servo tests run. ServoAxis attaches a simulated drive to the rig,
 * adds its driver, and sets the axis words and the results expected of disturbed motions; the two
 * axes derived from it add what differs by make. ServoTest joins the test fixture, the rig and one
 * axis into a single object, so that tests reach all three directly. Its requests go to the driver
 * through the library's functions or its own methods, and the waiting ones turn the outcome into 0
 * or an error code.
 */
#pragma once

#include <cmath>

#include "drivers/drives/lxm32.h"
#include "drivers/drives/mkt.h"
#include "drivers/motions.h"
#include "simulation/devices/drives/lxm32_drive.h"
#include "simulation/devices/drives/mkt_drive.h"

/// A servo drive with its driver, near its home switch, with 1200 units a revolution and a short time-out.
template <class Model>
struct ServoAxis : MotionAdapter {
  // Static, because the derived axes use them for the arguments of this constructor, before the
  // object exists.
  static constexpr const char* address = "ixxat_can:11";
  static constexpr int node = 11, unitsPerRevolution = 1200;
  // In decimal this is 8960, as the error texts of the tests show it.
  static constexpr int overcurrent = 0x2300;

  ServoAxis(Rig& rig, std::shared_ptr<Model> model, TWFdrvPtr itsDriver)
      : drive(rig.Attach(address, std::move(model))) {
    driver = rig.Add(std::move(itsDriver));
    // One revolution from zero, so the position is 1200 until a homing changes it.
    drive->put_at(1);
    driver->SetConfig("EncoderScaling", {1, unitsPerRevolution});
    TWFaxis& words = driver->axes[0];
    // In milliseconds; tests that measure how long the driver waits for a motion count on this
    // value.
    words.timeout = 3000;
    words.homeAcc = words.homeDec = acceleration = deceleration = 20'000;
    homeValue1 = 100;
    homeValue2 = speed = 600;
    results = {
        {TWFmotion::home, Trouble::fault, errorDriver},
        {TWFmotion::move, Trouble::fault, errorDriver},
        {TWFmotion::jog, Trouble::fault, errorDriver},
        {TWFmotion::torque, Trouble::fault, errorDriver},
        {TWFmotion::home, Trouble::halt, errorDriverHalted},
        {TWFmotion::move, Trouble::halt, errorDriverHalted},
        {TWFmotion::jog, Trouble::halt, errorDriverHalted},
        {TWFmotion::torque, Trouble::halt, errorDriverHalted},
        {TWFmotion::home, Trouble::blocked, errorDriver},
        {TWFmotion::move, Trouble::blocked, errorDriver},
        {TWFmotion::jog, Trouble::blocked, errorDriver},
    };
  }

  double Speed() const override { return drive->rpm(); }
  double Place() const override { return drive->position(); }
  void Fault() override { drive->fail(overcurrent); }
  void Block(bool blocked) override { drive->jam(blocked); }
  void PullCable() override { Rig::PullCable(*drive); }

  const std::shared_ptr<Model> drive;
};

struct Lxm32Axis : ServoAxis<sim::Lxm32Drive> {
  static constexpr TWFmotion motions[] = {TWFmotion::home, TWFmotion::move, TWFmotion::torque,
                                          TWFmotion::jog};

  // The options go on to the driver's factory, so a test can vary the driver without another axis
  // type.
  explicit Lxm32Axis(Rig& rig, std::string_view options = {})
      : ServoAxis(rig, std::make_shared<sim::Lxm32Drive>(node),
                  LXM32::CreateLXM32i("Servo", node, address, options)) {
    torque = 50;
    FollowTorque(rig);
    results.push_back({TWFmotion::jog, Trouble::cable, errorJogTimeout});
    // Nothing that the drive shows is awaited.
    results.push_back({TWFmotion::torque, Trouble::cable, 0});
  }

  bool isLoadFree = false;  ///< it turns as the test says
  /// The load turns for as long as the motor pulls it.
  void FollowTorque(Rig& rig) {
    // The load's speed is the torque's number: at a torque of 50 it turns at 50 rpm.
    if (!isLoadFree) drive->set_load_rpm(drive->torque());
    // It calls itself again every 5 ms, also while the load is free, so a test may switch
    // isLoadFree at any time. The axis must live as long as the rig runs its timers.
    rig.After(5, [this, &rig] { FollowTorque(rig); });
  }
};

struct MktAxis : ServoAxis<sim::MktDrive> {
  static constexpr TWFmotion motions[] = {TWFmotion::home, TWFmotion::move, TWFmotion::jog};

  explicit MktAxis(Rig& rig)
      : ServoAxis(rig, std::make_shared<sim::MktDrive>(node), MKT::Create("Servo", node, address)) {
    // The driver writes this to 0x6098 at its start.
    driver->SetConfig("HomingMethod", {10});
  }
};

/// A rig with one such axis, and its requests in short.
template <class Axis>
struct ServoTest : testing::Test, Rig, Axis {
  // Bases are built in the order they are listed, so the rig is complete when the axis attaches
  // its drive to it.
  explicit ServoTest(const auto&... arguments) : Axis(static_cast<Rig&>(*this), arguments...) {}

  // A failed ASSERT leaves only this method; the test that called it goes on.
  void StartHomed() {
    ASSERT_TRUE(Start());
    RunFor(10);
    ASSERT_EQ(Home(), 0);
    RunFor(10);
    // Drops the writes of the start and the homing, so that Written shows what came later.
    std::ignore = this->drive->take_writes();
  }

  // These wait and answer the error code.
  int Home() {
    // The wait has no limit of its own: the driver's time-outs must end it.
    return CodeOf(TWFauto_Home(plat::forever, this->driver, 0, this->homeValue1, this->homeValue2));
  }
  int MoveTo(int position, int mode = moveAbsolute, int anticipation = 0) {
    return CodeOf(TWFauto_Move(plat::forever, this->driver, 0, mode, position, this->speed,
                               this->acceleration, this->deceleration, anticipation));
  }
  int Release() {
    return CodeOf(
        TWFauto_Jog(plat::forever, this->driver, 0, false, keepValue, keepValue, keepValue, keepValue));
  }
  // Waits for a motion that was started without waiting, or for one begun by a configuration
  // value.
  int Outcome() { return CodeOf(TWFauto_WaitAxis(plat::forever, {this->driver})); }

  void StartMove(int position, int mode = moveAbsolute) {
    TWFauto_StartMove(this->driver, mode, position, this->speed, this->acceleration, this->deceleration, 0);
  }
  void Jog(int direction, int rpm) {
    this->driver->Jog(true, direction, rpm, this->acceleration, this->deceleration);
  }
  // The longest that a slow drive takes to get its power, and to notice anything else.
  static constexpr int powerUpMs = 250, noticeMs = 20;
  /// The motor's speed once its ramp is over.
  int SettledRpm() {
    // 450 ms in all: the longest power-up and 200 ms for the ramp.
    RunFor(powerUpMs + 200);
    return static_cast<int>(std::lround(this->drive->rpm()));
  }
  void SetLimits(int lowest, int highest) {
    Words().minPosition = lowest;
    Words().maxPosition = highest;
  }
  TWFaxis& Words() { return this->driver->axes[0]; }

  int CodeOf(TWFaxisResult result) {
    if (result == axisDone) return 0;
    // A motion can end undone without an error code; letGo keeps that apart from success, which is
    // 0.
    return Words().errorCode != 0 ? Words().errorCode.load() : MotionAdapter::letGo;
  }
};
