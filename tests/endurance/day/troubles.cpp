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

/// The job's own wait may be over before the driver's. A servo drive notices it by itself, unless it is
/// nearly there.
Trouble Jam(const std::string& motor, const std::string& axis) {
  return {"jam " + motor,
          "unjam " + motor,
          restartWhenMet,
          {axis + " unit|Move timeout", axis + " unit|Following error", "Print job failed"}};
}

Trouble Cable(const std::string& place, Trouble::Cure cure, Texts errors = {"Nodeguard failure"}) {
  return {"unplug " + place, "plug " + place, cure, std::move(errors)};
}

const std::string halted = "Driver halted!", powerless = "STO activated while powered",
                  cutWhileWoken = "Safety function STO activated",
                  zPowerless = "Carriage unit|Driver not ready", xFollowing = "Xaxis unit|Following error",
                  yFollowing = "Yaxis unit|Following error";

/// Told of heads that a cover has stopped on their way, when no drive has told of the stop.
const std::string uncapped = "Cannot close capping";

/// A move may be asked of the drive before it is missed, and begins with its ramps and its mode.
Texts BeltMissing(const std::string& fromBus) {
  return {fromBus, "Yaxis unit|Move not started", "Yaxis unit|Invalid parameter"};
}

std::vector<Trouble> LegacyTroubles() {
  return {
      Switch("emergency"),
      Switch("cover", {"Cover opened while moving", uncapped}),
      Switch("rear_cover", {"Rear cover open while moving belt"}),
      Switch("fold", {"Fold detected"}),
      Lack("media"),
      Lack("main_tank.3"),
      Failure("103 11", {"#500,U103,11"}),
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
      // To the program its button is a cover.
      Switch("emergency", {halted, powerless, zPowerless, uncapped}),
      Switch("cover", {halted, powerless, zPowerless, uncapped}),
      Switch("waste_full"),
      Lack("media"),
      Lack("main_tank.3"),
      Failure("11 A320", {xFollowing}),
      Failure("12 A320", {yFollowing}),
      Failure("14 2310", {"Unwinder"}),
      Jam("11", "Xaxis"),
      Jam("12", "Yaxis"),
      Cable("9", lateRestart),
      Cable("12", lateRestart, BeltMissing("Nodeguard failure")),
  };
}

std::vector<Trouble> Vx4Troubles() {
  return {
      Switch("emergency", {halted, powerless, zPowerless}),
      Switch("cover", {halted, powerless, cutWhileWoken, zPowerless, uncapped}),
      Switch("waste_full"),
      Lack("media", {"Timeout during setpoint search"}),
      Lack("main_tank.3"),
      Failure("0:11 A320", {xFollowing}),
      Failure("0:12 A320", {yFollowing}),
      Failure("0:14 A320", {"Unwinder unit|Following error"}),
      Jam("0:11", "Xaxis"),
      Jam("0:12", "Yaxis"),
      Cable("0:9", restart),
      Cable("0:12", restart, BeltMissing("CAN:0 Node:12")),
      Cable("gateway1", restart, {"Connection lost"}),
  };
}

std::vector<Trouble> VxkTroubles() {
  const std::string stopped = "Motion stopped from SafePLC";
  return {
      Switch("emergency", {stopped, powerless}),
      Switch("cover", {stopped, powerless, cutWhileWoken, uncapped}),
      Switch("rear_cover"),
      Switch("fold", {"Fold detected"}),
      Lack("media"),
      // The pressure roll is lifted by air, also when the belt has rested for a minute.
      Lack("air", {"External air source missing", "MovingRoll unit|Moving up timeout"}),
      Lack("main_tank.3"),
      Failure("0:11 A320", {xFollowing}),
      Failure("0:12 A320", {yFollowing}),
      Jam("0:11", "Xaxis"),
      Jam("0:12", "Yaxis"),
      Cable("1:9", restart),
      Cable("0:12", restart, BeltMissing("CAN:0 Node:12")),
      Cable("gateway1", restart, {"Connection lost"}),
  };
}

}  // namespace

std::vector<Trouble> TroublesOf(sim::Family family) {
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
