#pragma once

/// The commands that the machine's own keys give to the main panel, through TWFapp::PostPanelUpdate. They
/// share one range of numbers with the ids of the panel's controls.
enum MachineKey : int {
  keyPressureRoll = 8,
  keyPause = 9,
  keyMovingRollForward = 14,  ///< these two are controls of the panel that press the keypad's buttons
  keyMovingRollReverse = 15,
  keyBeltSpeed = 16,          ///< its selector has changed
  keyUnwinderDirection = 17,  ///< its selector has changed
  keyMediaNearEnd = 32,       ///< while printing
  keyIntroductionMode = 53,   ///< the moving roll's selector has changed
  keyMediaForward = 103,
  keyMediaReverse = 104,
  keyMediaStop = 105,
};

inline constexpr MachineKey machineKeys[] = {
    keyPressureRoll,      keyPause,        keyMovingRollForward, keyMovingRollReverse, keyBeltSpeed,
    keyUnwinderDirection, keyMediaNearEnd, keyIntroductionMode,  keyMediaForward,      keyMediaReverse,
    keyMediaStop,
};
