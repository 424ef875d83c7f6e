/*
 * Turns the wanted state of an ink's valves into single outputs, and answers questions about an
 * ink's state. All switching goes through INK_SetOutput, which checks the pressure unit's fault
 * before and after it opens a valve. Nothing is stored here: each query reads the shared words or
 * the parameters anew.
 */
#include "machine/units/ink/ink_valves.h"

#include "machine/commands/status.h"
#include "machine/plotter.h"
#include "model/inks.h"
#include "model/machine_model.h"
#include "model/parameters.h"

namespace {

constexpr bool IsValve(OutputCode first) {
  using enum OutputCode;
  // The refill switch and the capping pump are missing here, so a fault does not keep them from
  // being switched on.
  return first == inkValveA || first == inkValveB || first == negativePressureValve ||
         first == positivePressureValve || first == atmosphericValve;
}

}  // namespace

void INK_SetOutput(OutputCode first, int ink, bool on) {
  // A reference and not a copy, so that the second check below sees a fault set meanwhile.
  const TWFflag& unitHasFault = ThePlotter->pmu.fault;
  const bool opensValve = on && IsValve(first);
  if (opensValve && unitHasFault) return CTRL_SetOutput(ForInk(first, ink), false);
  CTRL_SetOutput(ForInk(first, ink), on);
  // The unit sets its fault before it shuts the valves. If that came between the look at the fault and the
  // opening, the unit may have shut this valve too early.
  if (opensValve && unitHasFault) CTRL_SetOutput(ForInk(first, ink), false);
}

void INK_SetPressure(int ink, InkPressure pressure) {
  // The valves stand in the order of InkPressure.
  constexpr OutputCode valves[] = {OutputCode::negativePressureValve, OutputCode::positivePressureValve,
                                   OutputCode::atmosphericValve};
  INK_SetOutput(valves[static_cast<int>(pressure)], ink, true);  // this also closes the other two
}

void INK_SetChannelValves(int ink, const InkValves& valves) {
  INK_SetOutput(OutputCode::inkValveA, ink, valves.a);
  INK_SetOutput(OutputCode::inkValveB, ink, valves.b);
  INK_SetPressure(ink, valves.pressure);
  INK_SetOutput(OutputCode::cappingPump, ink, valves.purge);
  for (int other = 0; other < inkChannelLimit; ++other) {
    // With common valves an unusable ink keeps its refill switch as it is, even if it is `ink`
    // itself.
    const bool isConcerned = ThePlotter->ink.commonValves ? INK_IsUsable(other) : other == ink;
    if (isConcerned) INK_SetOutput(OutputCode::inkDisabled, other, valves.disabled);
  }
}

void INK_SetSelectedValves(InkSelection selection, const InkValves& valves) {
  for (int ink = 0; ink < inkChannelLimit; ++ink) {
    if (selection[ink]) INK_SetChannelValves(ink, valves);
  }
}

bool INK_IsOutOfService(int ink) {
  return Parm("InkSupply.Color%d.DisableInkLoading", ink).IsOn();
}

bool INK_IsUsable(int ink) {
  // The count is checked first, because callers loop up to `inkChannelLimit`.
  return ink < InkChannelCount && InkChannelInUse(ink) && !INK_IsOutOfService(ink);
}

bool INK_IsFilledUp(int ink) {
  const unsigned filling = ThePlotter->ink.fillUpMask;
  // With the mask 4, only ink 2 gives true (4 >> 2 & 1 = 1), but with common valves every ink
  // does.
  return (ThePlotter->ink.commonValves ? filling : filling >> ink & 1U) != 0;
}

bool INK_IsEmergency() {
  return Plotter.emergencyHalt != 0 || (ModelIs(models::vx3Family) && Plotter.carriageHalt != 0);
}

int INK_TargetMeniscus() {
  return Parm("InkSupply.Color%d.TargetMeniscus", 0).GetInt();
}
