#include "machine/families/drives.h"

#include "frameworklib/automation/driver/driver.h"
#include "machine/measures.h"
#include "machine/units/roll_unit.h"
#include "model/plotter_words.h"

void SetUpCarriageDrive(TWFdrv& drive) {
  drive.BindPosition(Plotter.XEncoderPosition);
  drive.BindAxisOutput("Power", Plotter.x.power);
  drive.BindAxisOutput("Halt", Plotter.carriageHalt);
  drive.BindAxisInput("Home", Plotter.x.home);
}

void SetUpBeltDrive(TWFdrv& drive, TWFflag& halt, int maxJogPercent) {
  constexpr int minJogPercent = 10;
  drive.BindPosition(Plotter.YEncoderPosition);
  drive.BindAxisOutput("Power", Plotter.y.power);
  drive.BindAxisOutput("Halt", halt);
  drive.SetConfig("EncoderScaling", {1, countsPerMotorRevolution});
  drive.SetConfig("AllowAbsolutePositioningWithoutHome", {});
  drive.axes[0].minJogSpeed = YSpeed(minJogPercent);
  drive.axes[0].maxJogSpeed = YSpeed(maxJogPercent);
}

void CalibrateDiameterSensor(Scaler& diameter, int distance) {
  constexpr int fullScale = 10000, reach = 650;  // raw, and mm
  diameter.Calibrate(0, 2 * distance + RollUnit::coreDiameter, distance * fullScale / reach,
                     RollUnit::coreDiameter);
}
