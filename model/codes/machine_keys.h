#pragma once

/// The commands that the machine's own keys and selectors give to the main panel, through
/// TWFapp::PostPanelUpdate. The panel answers them like buttons, so their numbers are ids of its controls.
enum MachineKey : int {
  keyPressureRoll = 8,
  keyPause = 9,
  // The next two commands come from buttons on the panel. While such a button is held, the keypad's button of
  // the same name also counts as pressed.
  keyMovingRollForward = 14,
  keyMovingRollReverse = 15,
  keyBeltSpeed = 16,          ///< the selector of the belt's speed has changed
  keyUnwinderDirection = 17,  ///< the selector of the unwinder's direction has changed
  /// Pauses the job and takes the heads home. Given when the media is nearly at its end while a job prints,
  /// and also by the web's command to pause.
  keyPauseAndPark = 32,
  keyIntroductionMode = 53,  ///< the selector of the moving roll's mode has changed
  keyMediaForward = 103,
  keyMediaReverse = 104,
  keyMediaStop = 105,
};

/// All commands of MachineKey. With this list the compiler checks that no other control gets one of their
/// numbers.
inline constexpr MachineKey machineKeys[] = {
    keyPressureRoll,      keyPause,        keyMovingRollForward, keyMovingRollReverse, keyBeltSpeed,
    keyUnwinderDirection, keyPauseAndPark, keyIntroductionMode,  keyMediaForward,      keyMediaReverse,
    keyMediaStop,
};
