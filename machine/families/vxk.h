#pragma once

class PLOTTER;

// What the source files of the VXK family's configuration share.

/// The ids of the drivers whose errors VXK_OnError answers.
enum VxkUnit : int {
  vxkZAxis = 13,
  vxkWasherControl = 107,
  vxkXAxis = 111,
  vxkYAxis = 112,
  vxkZMotor1 = 113,
  vxkZMotor2 = 213,
  vxkUnwinder = 214,
  vxkRollMotor = 20012,
  vxkEdgeMotor = 20016,  ///< the motor of the widener, which spreads the media
};

/// Adds the safety controller, and the task that halts the machine when a cover is open.
void VXK_AddSafetyController(PLOTTER& plotter);
