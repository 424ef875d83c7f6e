#include "endurance/day/troubles.h"

using enum Trouble::Cure;

namespace {

using Texts = std::vector<std::string>;

Trouble Switch(const std::string& name, Texts errors = {}) {
  return {"set " + name + " 1", "set " + name + " 0", none, std::move(errors)};
}

Trouble Lack(const std::string& name, Texts errors = {}) {
  return {"set " + name + " 0", "set " + name + " 1", none, std::move(errors)};
}

Trouble Failure(const std::string& deviceAndCode, Texts errors) {
  return {"fail " + deviceAndCode, "", restart, std::move(errors)};
}

/// The job's own wait may be over before the driver's. A servo drive notices it by itself.
Trouble Jam(const std::string& motor, const std::string& axis) {
  return {"jam " + motor,
          "unjam " + motor,
          restartWhenMet,
          {axis + " unit|Move timeout", axis + " unit|Following error", "Print job failed"}};
}

Trouble Cable(const std::string& place, Trouble::Cure cure, Texts errors = {"Nodeguard failure"}) {
  return {"unplug " + place, "plug " + place, cure, std::move(errors)};
}

const std::string halted = "Driver halted!", zPowerless = "Carriage unit|Driver not ready",
                  zNotReady = "Cannot move X|Z Axis not ready", xFollowing = "Xaxis unit|Following error",
                  yFollowing = "Yaxis unit|Following error";

/// An emergency takes the torque from an axis that rests and still holds its place.
const std::string torqueCut = "STO activated while powered";

/// A move may be asked of the drive before it is missed, and begins with its ramps and its mode.
const Texts beltMissing = {"Nodeguard failure", "Yaxis unit|Move not started", "Yaxis unit|Invalid parameter",
                           "Node not ready|CAN:0 Node:12"};

std::vector<Trouble> LegacyTroubles() {
  // In the middle of a cleaning the wiper's next move is asked of a unit that has just halted.
  const std::string wiperRefused = "Wiper unit|Move not started";
  return {
      Switch("emergency", {"Emergency pressed", wiperRefused}),
      Switch("cover", {"Cover opened while moving", wiperRefused}),
      Switch("rear_cover", {"Rear cover open while moving belt", wiperRefused}),
      Switch("fold", {"Fold detected", wiperRefused}),
      Lack("media"),
      Lack("main_tank.3"),
      Failure("103 11", {"#500,U103,11", wiperRefused}),
      Jam("103 x", "X"),
      Jam("103 y", "Y"),
      // A unit's parameters may be written, or a move asked of it, before it is missed.
      Cable("103", lateRestart,
            {"Nodeguard failure", "Motion unit|Acknowledge timeout", "SDO write failure #414,5,103",
             "unit|Move not started"}),
      Cable("104", lateRestart, {"Nodeguard failure", "SDO write failure #414,5,104"}),
  };
}

std::vector<Trouble> Vx3Troubles() {
  return {
      Switch("emergency", {halted, zPowerless, zNotReady, torqueCut}),
      Switch("cover", {halted, zPowerless, zNotReady}),
      Switch("waste_full"),
      Lack("media"),
      Lack("main_tank.3"),
      Failure("11 A320", {xFollowing}),
      Failure("12 A320", {yFollowing}),
      Failure("14 2310", {"Unwinder"}),
      Jam("11", "Xaxis"),
      Jam("12", "Yaxis"),
      Cable("9", lateRestart),
      Cable("12", lateRestart, beltMissing),
  };
}

std::vector<Trouble> Vx4Troubles() {
  return {
      Switch("emergency", {halted, zPowerless, zNotReady, torqueCut}),
      Switch("cover", {halted, zPowerless, zNotReady}),
      Switch("waste_full"),
      Lack("media", {"Timeout during setpoint search"}),
      Lack("main_tank.3"),
      Failure("0:11 A320", {xFollowing}),
      Failure("0:12 A320", {yFollowing}),
      Failure("0:14 A320", {"Unwinder unit|Following error"}),
      Jam("0:11", "Xaxis"),
      Jam("0:12", "Yaxis"),
      Cable("0:9", restart),
      Cable("0:12", restart, beltMissing),
      Cable("gateway1", restart, {"Connection lost"}),
  };
}

std::vector<Trouble> VxkTroubles() {
  const std::string stopped = "Motion stopped from SafePLC";
  return {
      Switch("emergency", {halted, stopped, torqueCut}),
      Switch("cover", {stopped}),
      Switch("rear_cover", {stopped}),
      Switch("fold", {"Fold detected", stopped}),
      Lack("media"),
      Lack("air", {"External air source missing", "MovingRoll unit|Moving up timeout"}),
      Lack("main_tank.3"),
      Failure("0:11 A320", {xFollowing}),
      Failure("0:12 A320", {yFollowing}),
      Jam("0:11", "Xaxis"),
      Jam("0:12", "Yaxis"),
      Cable("1:9", restart),
      Cable("0:12", restart, beltMissing),
      Cable("gateway1", restart, {"Connection lost"}),
  };
}

std::vector<Trouble> OwnTroublesOf(sim::Family family) {
  switch (family) {
    case sim::Family::legacy:
      return LegacyTroubles();
    case sim::Family::vx3:
      return Vx3Troubles();
    case sim::Family::vx4:
      return Vx4Troubles();
    default:
      return VxkTroubles();
  }
}

}  // namespace

std::vector<Trouble> TroublesOf(sim::Family family) {
  // Told of a cleaning that was cut short when no other error is pending at its end.
  const std::string uncapped = "Cannot close capping";
  std::vector<Trouble> troubles = OwnTroublesOf(family);
  for (Trouble& trouble : troubles) {
    if (!trouble.errors.empty()) trouble.errors.push_back(uncapped);
  }
  return troubles;
}
