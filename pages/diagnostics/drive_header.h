#pragma once

#include <string_view>

#include "machine/driver_slot.h"
#include "pages/kit/page_builder.h"

/// The state of a drive, which decides what buttons the drive's row has.
struct DriveState {
  bool isReady = false;
  TWFdrv::Status::Code code = TWFdrv::Status::offline;
};

/// Declares the frame around the row of a drive. The frame's title tells `name` and the state of the axis,
/// and a lamp before the title shows the state as well. Returns this state. While machine control is only
/// simulated (ControlSimulation), the function returns "ready" whatever the frame shows. GUI thread.
DriveState AddDriveHeader(PageBuilder& page, std::string_view name, const AxisView& axis, PagePlace place);

// The places of the rows of drives, in cells: their left edge, the distance from one row to the next, and the
// width and height of a button.
inline constexpr double driveRowLeft = 1.5, driveRowStep = 1.2, driveButtonSize = 0.75;
