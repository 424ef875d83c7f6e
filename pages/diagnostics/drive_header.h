#pragma once

#include <string_view>

#include "machine/driver_slot.h"
#include "pages/kit/page_builder.h"

/// What decides which buttons a drive gets.
struct DriveState {
  bool isReady = false;
  TWFdrv::Status::Code code = TWFdrv::Status::offline;
};

/// Declares a frame whose title and lamp tell how the axis is now. While machine control is only simulated,
/// the answer is "ready" whatever the frame says. GUI thread.
DriveState AddDriveHeader(PageBuilder& page, std::string_view name, const AxisView& axis, PagePlace place);

// The rows under such headers, in cells.
inline constexpr double driveRowLeft = 1.5, driveRowStep = 1.2, driveButtonSize = 0.75;
