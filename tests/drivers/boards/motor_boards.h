/*
 * Fits a simulated motor board and its driver to the interface of the shared motion cases. The
 * constructor attaches the board before it adds the driver, and the overrides then read the
 * board's speed and place or cause the troubles that the results list.
 */
#pragma once

#include "drivers/motions.h"
#include "simulation/devices/boards/motor_board.h"

/// A motor board with its driver, powered, and with a short time-out.
template <class Driver, sim::MotorBoard::Kind kind>
struct MotorBoardAxis : MotionAdapter {
  static constexpr TWFmotion motions[] = {TWFmotion::home, TWFmotion::move, TWFmotion::jog};
  static constexpr const char* address = "ixxat_can:8";
  static constexpr int encoderFailure = 10;

  explicit MotorBoardAxis(Rig& rig) : board(rig.Attach(address, std::make_shared<sim::MotorBoard>(8, kind))) {
    driver = rig.Add(Driver::Create("Motor", 8, address));
    driver->axes[0].timeout = 3000;
    driver->axes[0].power = 1;
    homeValue1 = 500;
    homeValue2 = speed = 2000;
    // Each row pairs a motion and a trouble with the error expected: a blocked home ends in
    // errorHomeTimeout, a jog whose cable is pulled in errorJogTimeout.
    results = {
        {TWFmotion::home, Trouble::fault, errorDriver},
        {TWFmotion::move, Trouble::fault, errorDriver},
        {TWFmotion::jog, Trouble::fault, errorDriver},
        {TWFmotion::home, Trouble::blocked, errorHomeTimeout},
        {TWFmotion::move, Trouble::blocked, errorMoveTimeout},
        {TWFmotion::jog, Trouble::cable, errorJogTimeout},
    };
  }

  double Speed() const override { return board->speed(); }
  double Place() const override { return board->place(); }
  void Fault() override { board->fail(encoderFailure); }
  void Block(bool blocked) override { board->jam(blocked); }
  void PullCable() override { Rig::PullCable(*board); }

  const std::shared_ptr<sim::MotorBoard> board;
};
