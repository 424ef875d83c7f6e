#include "machine/commands/parking.h"

#include "frameworklib/core/mandate.h"
#include "machine/commands/commands.h"
#include "machine/commands/status.h"
#include "machine/measures.h"
#include "model/machine_model.h"
#include "model/parameters.h"

namespace {

/// Opening it once more would lower the heads from their gap to the travel height, and into thick media.
bool LeaveCapping() {
  return CTRL_GetStatus(StatusCode::cappingOpen) != 0 || CTRL_SetCapping(cappingOpen);
}

}  // namespace

bool CTRL_ClearWiper() {
  if (ModelIs(models::withLegacyCapping) || CTRL_GetStatus(StatusCode::pathFreeOfWiper) != 0) return true;
  const TWFmandate::Scope scope;
  if (!LeaveCapping()) return false;
  return ModelIs(models::withWiperDriver) ? CTRL_Execute(CMD_WIPER_HOME | commandWait)
                                          : CTRL_Execute(CMD_WIPER_MOVETO | commandWait, wiperDown);
}

bool CTRL_ParkCarriage() {
  if (CTRL_GetStatus(StatusCode::cappingClosedFresh) != 0) return true;
  const TWFmandate::Scope scope;
  const bool hasMoved = LeaveCapping() && CTRL_ClearWiper() &&
                        CTRL_Execute(CMD_X_POSITION | commandWait,
                                     Parm("Motion.Carriage.CappingPosition").GetInt(), 0, XJogSpeed());
  // Under a safety controller a move that a cover halts has not failed.
  return hasMoved && !CTRL_IsCoverOpen() && CTRL_SetCapping(cappingClose);
}
