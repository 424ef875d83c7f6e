#pragma once

/// The commands that the machine's own keys give to the main panel, through TWFapp::PostPanelUpdate. They are
/// of one set with the ids of the panel's controls.
enum MachineKey : int {
  keyPressureRoll = 8,
  keyPause = 9,
  keyMediaForward = 103,
  keyMediaReverse = 104,
};
