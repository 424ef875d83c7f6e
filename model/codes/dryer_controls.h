#pragma once

/// The controls that the panel shares with the dryer's own program: a press in either program reaches the
/// other. Their numbers are ids of the panel's controls, so no other control may have one of them.
enum DryerControl : int {
  dryerInitialize = 1,
  dryerHidePanel = 30,
  dryerShowPanel = 241,
  dryerExit = 242,
  dryerPowerToggle = 1721,
};
