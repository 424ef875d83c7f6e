#include "machine/families/drives.h"

#include "frameworklib/automation/driver/driver.h"
#include "machine/measures.h"
#include "machine/units/rolls/roll_unit.h"
#include "model/words/plotter_words.h"

void SetUpCarriageDrive(TWFdrv& drive) {
  drive.BindPosition(Plotter.XEncoderPosition);
  drive.BindAxisOutput("Power", Plotter.x.power);
  drive.BindAxisOutput("Halt", Plotter.carriageHalt);
  drive.BindAxisInput("Home", Plotter.x.home);
}

void SetUpLxm32mCarriageDrive(TWFdrv& drive) {
  SetUpCarriageDrive(drive);
  drive.BindAxisInput("NegLimit", Plotter.x.negLimit);
  drive.BindAxisInput("PosLimit", Plotter.x.posLimit);
  // The monitors show these two inputs of the drive under the names of what is connected to them.
  drive.RenameIo("D.IN:1", "Home");
  drive.RenameIo("D.IN:5", "Halt");
  // 10,000 revolutions of the motor are 56,692,913 encoder counts of the carriage's position.
  drive.SetConfig("EncoderScaling", {10000, 56692913});
  // The idle drive keeps its power for this many ms after the command Power has ended.
  drive.SetConfig("PowerTimeout", {1500});

  // Speeds are in rpm, ramps in rpm per second. A homing uses the slow speed `homeValue1` and the fast speed
  // `homeValue2`. The drive reports its position once in `encoderRefresh` ms at most.
  TWFaxis& axis = drive.axes[0];
  axis.homeValue1 = 100;
  axis.homeValue2 = 800;
  axis.homeAcc = 1800;
  axis.homeDec = 6000;
  axis.jogAcc = 2400;
  axis.jogDec = 9600;
  axis.encoderRefresh = 250;
}

void SetUpBeltDrive(TWFdrv& drive, TWFflag& halt, int maxJogPercent) {
  // A running jog can be slowed down to this share of the belt's speed range, and no further.
  constexpr int minJogPercent = 10;
  drive.BindPosition(Plotter.YEncoderPosition);
  drive.BindAxisOutput("Power", Plotter.y.power);
  drive.BindAxisOutput("Halt", halt);
  drive.SetConfig("EncoderScaling", {1, countsPerMotorRevolution});
  drive.SetConfig("AllowAbsolutePositioningWithoutHome", {});
  drive.axes[0].minJogSpeed = YSpeed(minJogPercent);
  drive.axes[0].maxJogSpeed = YSpeed(maxJogPercent);
}

void BindCarriageValvesAndClimate(TWFdrv& board) {
  auto& supply = Plotter.inkSupply;
  // The valves A are at the inlet of the heads, the valves B at the outlet. The board's outputs are wired in
  // two groups, for the inks 1 to 4 and 5 to 8. Each group has the four valves A first, then the four valves
  // B. In each call the first number is the output to the first of four valves. The 1 means that the other
  // valves are at the next outputs.
  board.BindDigitalOutRange(1, 1, std::span(supply.valveA).first(4));
  board.BindDigitalOutRange(5, 1, std::span(supply.valveB).first(4));
  board.BindDigitalOutRange(9, 1, std::span(supply.valveA).last(4));
  board.BindDigitalOutRange(13, 1, std::span(supply.valveB).last(4));
  board.BindAnalogIn(1, Plotter.carriage.temperature.RawPtr());
  board.BindAnalogIn(2, Plotter.carriage.humidity.RawPtr());
}

namespace {
// A diameter sensor measures distances up to `reach` mm, at which its raw value is `fullScale`.
constexpr int fullScale = 10000, reach = 650;
}  // namespace

int DiameterSensorDistance(const Scaler& diameter) {
  return diameter.GetRaw() * reach / fullScale;
}

void CalibrateDiameterSensor(Scaler& diameter, int distance) {
  // The roll's radius grows by what the distance shrinks. So at the raw value 0, where the surface touches
  // the sensor, the roll is thicker than its core by twice `distance`. Calibrate takes two points of the
  // scale, each as a raw value and its diameter.
  diameter.Calibrate(0, 2 * distance + RollUnit::coreDiameter, distance * fullScale / reach,
                     RollUnit::coreDiameter);
}
