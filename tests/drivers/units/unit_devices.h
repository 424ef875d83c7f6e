/*
 * Closes the loop between a driver and its hardware in simulation: nodes are attached to bus
 * addresses, the driver is added to the same rig, and where sensors have to follow, a callback
 * passes outputs to pistons or motor places back to inputs. The base constructor writes the device
 * configurations first, so they are in place when the drivers are made. Wire repeats its callback
 * on the rig's clock; the callbacks hold `this`, so a device struct must neither move nor die
 * while its rig still runs.
 */
#pragma once

// The drivers that are made of others, each with the simulated devices behind it, in a Rig that is not
// started.

#include <algorithm>
#include <array>
#include <cmath>
#include <memory>

#include "drivers/drives/lxm32.h"
#include "drivers/units/dual_carriage_board.h"
#include "drivers/units/dual_z_axis.h"
#include "drivers/units/moving_roll.h"
#include "drivers/units/washer_unit.h"
#include "model/parameters.h"
#include "model/words/plotter_words.h"
#include "platform/settings.h"
#include "simulation/devices/boards/motor_board.h"
#include "simulation/devices/boards/plain_tables.h"
#include "simulation/devices/drives/lxm32_drive.h"
#include "simulation/devices/drives/m200_inverter.h"
#include "simulation/devices/drives/mkt_drive.h"
#include "simulation/machines/start_files.h"
#include "support/rig.h"

/// What they all need: parameters and dictionaries.
struct UnitDevices {
  static constexpr int corvina = 12;
  static constexpr int wiringMs = 5;  ///< how often sensors follow what they sense

  explicit UnitDevices(const TemporaryFolder& folder) {
    // Made once per process and shared; each object then writes the DeviceConfigs/ files to its
    // own folder.
    static const auto files = sim::start_files(sim::Build(corvina));
    for (const auto& [name, content] : files) {
      if (name.starts_with("DeviceConfigs/")) folder.write(name, content);
    }
  }

  /// Calls it now, and then every `wiringMs`.
  static void Wire(Rig& rig, auto follow) {
    // The first call is immediate, so that the inputs are set before the rig starts. Each round
    // then books the next one with a copy of `follow`, so whatever that captures by reference or
    // pointer must outlive the rig's timers.
    follow();
    rig.After(wiringMs, [&rig, follow] { Wire(rig, follow); });
  }

  const ParameterCatalogue parameters;
  const plat::SettingOverride accessCode{"servo_access_code", "SIMU"};
};

/// Goes where its valve sends it, in 200 ms.
struct Piston {
  static constexpr int stroke = 200;

  // One call moves it by 5, so 40 calls make the full stroke. `speed` is what this call really
  // moved: 5, -5, or 0 at an end or when stuck.
  void Follow(bool out) {
    const int before = place;
    if (!isStuck) place = std::clamp(place + (out ? 1 : -1) * UnitDevices::wiringMs, 0, stroke);
    speed = place - before;
  }
  [[nodiscard]] bool IsOut() const { return place == stroke; }
  [[nodiscard]] bool IsIn() const { return place == 0; }

  int place = 0, speed = 0;
  bool isStuck = false;
};

struct WasherDevices : UnitDevices {
  enum Output { raiseValve = 1, bladeValve, water1, antifoam, turnValve, bladeUnlock, water2 };
  enum Switch { front = 1, rear };

  // Members are built in the order of their declaration, so `module` and `inverter` must stay
  // declared before `washer` if the nodes are to be attached first.
  explicit WasherDevices(Rig& rig, TWFdrvPtr belt = nullptr)
      : UnitDevices(rig.folder),
        module(rig.Attach("tarn_iob:1->can0:7", std::make_shared<sim::PlainNode>(7, sim::impact67()))),
        inverter(rig.Attach("tarn_iob:1->can0:6", std::make_shared<sim::M200Inverter>(6))),
        washer(rig.Add(std::make_shared<WasherUnit>("Washer", 10607, std::move(belt)))) {
    Plotter.washer.WasherRaiseOutput = 0;
    inverter->set_input(front, true);
    inverter->set_input(rear, true);
    Wire(rig, [this] {
      // Without air the drawer and the blade go in whatever their valves say; the turning piston
      // does not depend on it.
      drawer.Follow(hasAir && module->output(raiseValve));
      blade.Follow(hasAir && module->output(bladeValve));
      turn.Follow(module->output(turnValve));
      // Between the ends it keeps its last value: on the way up it stays false from 5 to 195 and
      // becomes true at 200, on the way down it stays true until 0.
      if (drawer.IsOut() || drawer.IsIn()) isUp = drawer.IsOut();
      module->set_input(1, blade.IsOut());
      module->set_input(2, turn.IsIn());
      module->set_input(5, isUp);
      module->set_input(6, turn.IsOut());
      module->set_input(8, isDrawerIn);
    });
  }

  const std::shared_ptr<sim::PlainNode> module;
  const std::shared_ptr<sim::M200Inverter> inverter;
  const std::shared_ptr<WasherUnit> washer;
  Piston drawer, blade, turn;
  bool isDrawerIn = true, hasAir = true;
  bool isUp = false;  ///< its sensor changes at the ends of the stroke
};

struct BeamDevices : UnitDevices {
  static constexpr int unitsPerRevolution = 125;

  explicit BeamDevices(Rig& rig) : UnitDevices(rig.folder) {
    for (int side = 0; side < 2; ++side) {
      const std::string line = "tarn_iob:1->can" + std::to_string(side);
      // Both sides use the same node ids, 1 and 5; only the line, can0 or can1, tells them apart.
      motors[side] = rig.Attach(line + ":1", std::make_shared<sim::MktDrive>(1));
      sensors[side] = rig.Attach(line + ":5", std::make_shared<sim::PlainNode>(5, sim::msa501()));
      motors[side]->put_at(0);
    }
    beam = rig.Add(std::make_shared<DualZaxis>("Z Axis", 13));
    Wire(rig, [this] {
      for (int side = 0; side < 2; ++side) sensors[side]->set_input("Position:", Height(side));
    });
  }

  /// As its sensor has it, unless that was preset.
  [[nodiscard]] int Height(int side) const {
    // Half a revolution is 62.5, which rounds to 63, and with the offset of 1000 the height is
    // 1063.
    return static_cast<int>(std::lround(motors[side]->revolutions() * unitsPerRevolution)) + offsets[side];
  }

  std::array<std::shared_ptr<sim::MktDrive>, 2> motors;
  std::array<std::shared_ptr<sim::PlainNode>, 2> sensors;
  std::array<int, 2> offsets{1000, 1000};
  std::shared_ptr<DualZaxis> beam;
};

struct CarriageDevices : UnitDevices {
  explicit CarriageDevices(Rig& rig) : UnitDevices(rig.folder) {
    for (int line = 0; line < 2; ++line) {
      boards[line] = rig.Attach("tarn_iob:1->can" + std::to_string(line) + ":10",
                                std::make_shared<sim::MotorBoard>(10, sim::MotorBoard::Kind::iob183));
    }
    carriages = rig.Add(std::make_shared<DualCarriageBoard>("DualCarriage", 10));
  }

  std::array<std::shared_ptr<sim::MotorBoard>, 2> boards;
  std::shared_ptr<DualCarriageBoard> carriages;
};

/// The moving roll with its E+L unit and the belt, for a rig or a gateway.
struct RollDevices : UnitDevices {
  enum Input { up = 1, down, ssrReady, ssrSwitch, widenerSwitch, selvedgeSwitch };
  static constexpr int maxRange = 40'000, beltCounts = 32'768;

  // Needs no rig: whoever uses it this way has to attach the nodes with ForEachNode, call
  // AddDrivers and keep calling FollowValve.
  explicit RollDevices(const TemporaryFolder& folder) : UnitDevices(folder) {
    Parm("Options.EnableWidener").SetInt(2);
    Parm("Motion.PressureRoll.MaxRange").SetInt(maxRange);
    for (const Input input : {ssrReady, ssrSwitch, widenerSwitch, selvedgeSwitch})
      board->set_input(input, true);
    board->set_input("T.IN:1", 200);
    edgeBoard->set_input(1, true);
    motor->put_at(1);
    beltMotor->set_way(sim::Drive::endless);
    edgeMotor->set_way(sim::Drive::endless);
    FollowValve();
  }
  explicit RollDevices(Rig& rig, bool withBelt = true) : RollDevices(rig.folder) {
    ForEachNode([&](int line, const auto& node) {
      rig.Attach("tarn_iob:1->can" + std::to_string(line) + ":" + std::to_string(node->id()), node);
    });
    AddDrivers(withBelt);
    Wire(rig, [this] { FollowValve(); });
  }

  // The line is passed along because `motor` and `beltMotor` both have id 12 and differ only in
  // their line.
  void ForEachNode(auto attach) const {
    attach(0, beltMotor);
    for (const auto& drive : {motor, edgeMotor}) attach(1, drive);
    for (const auto& node : {board, edgeBoard}) attach(1, node);
  }
  void AddDrivers(bool withBelt) {
    // The belt comes first because the roll is given it; without one the roll gets a null pointer.
    if (withBelt) {
      belt = CompositeDriver::AddPart(LXM32::CreateLXM32A("Yaxis", 112, "tarn_iob:1->can0:12"));
      belt->SetConfig("EncoderScaling", {1, beltCounts});
      belt->axes[0].encoderRefresh = 1;
    }
    roll = CompositeDriver::AddPart(std::make_shared<MovingRoll>("MovingRoll", 20712, belt));
  }
  void FollowValve() {
    // Out means down here: with the valve open the lift ends at `down`, and without air it goes
    // in, which reads as `up`.
    lift.Follow(hasAir && board->output(1));
    board->set_input(up, lift.IsIn());
    board->set_input(down, lift.IsOut());
  }

  using Drive = sim::Lxm32Drive;
  const std::shared_ptr<Drive> motor = std::make_shared<Drive>(12), edgeMotor = std::make_shared<Drive>(16),
                               beltMotor = std::make_shared<Drive>(12, Drive::Model::a);
  const std::shared_ptr<sim::PlainNode> board = std::make_shared<sim::PlainNode>(7, sim::iob231()),
                                        edgeBoard = std::make_shared<sim::PlainNode>(13, sim::iob224());
  Piston lift;
  bool hasAir = true;
  TWFdrvPtr belt;
  std::shared_ptr<MovingRoll> roll;
};
