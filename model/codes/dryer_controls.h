#pragma once

/// The panel's controls that the dryer's own program works too. They share one range of numbers with the ids
/// of the panel's other controls.
enum DryerControl : int {
  dryerInitialize = 1,
  dryerHidePanel = 30,
  dryerShowPanel = 241,
  dryerExit = 242,
  dryerPowerToggle = 1721,
};
