/*
 * Converts between millimetres and encoder counts, and turns percentages into drive speeds. The
 * axes share the formulas and differ in the parameters they name. The parameters are looked up at
 * each call, and nothing is kept here.
 */
#include "machine/measures.h"

#include <algorithm>

#include "model/parameters.h"
#include "platform/number.h"

namespace {

constexpr int widestNarrowMachine = 2300;  ///< printing width in mm

// `resolution` is the parameter that holds the encoder's counts per inch.
std::int32_t Counts(double mm, ParmHandle resolution) {
  // With 600 counts per inch, 10 mm gives 10 * 600 / 25.4 = 236.2, so 236 counts.
  return plat::clamp_to_integer<std::int32_t>(mm * Parm(resolution).GetDouble() / mmPerInch);
}

double Length(double counts, ParmHandle resolution) {
  return counts * mmPerInch / Parm(resolution).GetDouble();
}

}  // namespace

std::int32_t XCounts(double mm) {
  return Counts(mm, "Motion.Carriage.EncoderResolution");
}

std::int32_t YCounts(double mm) {
  return Counts(mm, "Motion.Belt.EncoderResolution");
}

std::int32_t ZCounts(double mm) {
  return Counts(mm, "Motion.CarriageHeight.EncoderResolution");
}

double XLength(double counts) {
  return Length(counts, "Motion.Carriage.EncoderResolution");
}

double YLength(double counts) {
  return Length(counts, "Motion.Belt.EncoderResolution");
}

std::int32_t AboveWiping(double mm) {
  // The parameter is in counts already, so only `mm` is converted.
  return Parm("Motion.Carriage.WipingPositionZ").GetInt() + ZCounts(mm);
}

std::int32_t AboveBelt(double mm) {
  return Parm("Motion.CarriageHeight.Offset").GetInt() + ZCounts(mm);
}

std::int32_t XSpeed(int percent) {
  // Multiplying first loses less in the integer division: 5 % of 1250 gives 62, but 1250 / 100 * 5
  // would give 60.
  return percent * Parm("Motion.Carriage.MaxSpeedRange").GetInt() / 100;
}

std::int32_t YSpeed(int percent) {
  return percent * Parm("Motion.Belt.MaxSpeedRange").GetInt() / 100;
}

std::int32_t XJogSpeed(int divisor) {
  // The division drops fractions: 5 / 2 gives 2 %, and 1 / 2 gives 0, which is raised to 1.
  return XSpeed(std::max(Parm("Motion.Carriage.JogSpeed").GetInt() / divisor, 1));
}

std::int32_t YJogSpeed() {
  return YSpeed(std::max(Parm("Motion.Belt.JogSpeed").GetInt(), 1));
}

bool IsWideMachine() {
  return Parm("Motion.Carriage.PrintingWidth").GetDouble() > widestNarrowMachine;
}
