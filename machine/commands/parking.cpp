#include "machine/commands/parking.h"

#include "machine/commands/actions/actions.h"
#include "machine/commands/apply.h"
#include "machine/commands/commands.h"
#include "machine/commands/status.h"
#include "machine/measures.h"
#include "machine/plotter.h"
#include "model/machine_model.h"
#include "model/parameters.h"

namespace {

/// On the VXK family a move that an open cover has halted counts as done.
[[nodiscard]] bool HasArrived() {
  if (!ModelIs(models::vxkFamily) || !ThePlotter->XAxis.IsSet()) return true;
  CTRL_UpdateEncoders();
  return actions::DistanceFromCapping() <= XCounts(actions::cappingTolerance);
}

}  // namespace

bool CTRL_ParkCarriage() {
  if (CTRL_GetStatus(StatusCode::cappingClosedFresh) != 0) return true;
  // Opening it once more would lower the heads from their gap to the travel height, and into thick media.
  const bool isOpen = CTRL_GetStatus(StatusCode::cappingOpen) != 0;
  return (isOpen || CTRL_SetCapping(cappingOpen)) &&
         CTRL_Execute(CMD_X_POSITION | commandWait, Parm("Motion.Carriage.CappingPosition").GetInt(), 0,
                      XJogSpeed()) &&
         HasArrived() && CTRL_SetCapping(cappingClose);
}
