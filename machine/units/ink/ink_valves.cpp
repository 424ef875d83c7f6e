#include "machine/units/ink/ink_valves.h"

#include "machine/commands/status.h"
#include "machine/plotter.h"
#include "model/inks.h"
#include "model/parameters.h"

void INK_SetOutput(OutputCode first, int ink, bool on) {
  CTRL_SetOutput(ForInk(first, ink), on);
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
  return ink < InkChannelCount && InkChannelInUse(ink) && !INK_IsOutOfService(ink);
}

int INK_TargetMeniscus() {
  return Parm("InkSupply.Color%d.TargetMeniscus", 0).GetInt();
}
