#pragma once

class PLOTTER;

// What the files of the VXK family share.

/// The ids of the drivers whose errors the family looks at.
enum VxkUnit : int {
  vxkZAxis = 13,
  vxkWasherControl = 107,
  vxkXAxis = 111,
  vxkYAxis = 112,
  vxkZMotor1 = 113,
  vxkZMotor2 = 213,
  vxkUnwinder = 214,
  vxkRollMotor = 20012,
  vxkEdgeMotor = 20016,
};

void VXK_AddSafetyController(PLOTTER& plotter);
