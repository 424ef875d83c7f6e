#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "frameworklib/ui/window/wnd_api.h"
#include "model/words/job_state.h"
#include "pages/kit/command_table.h"
#include "pages/kit/page_builder.h"

// What the pages have in common from which the operator prints. GUI thread.

/// For Draw: the background, and over the dryer program's panel the tab that parts the two.
void DrawOperatingPage(TWFwndApi& window);

/// For the status line; none when that is to stay as it is.
[[nodiscard]] std::optional<std::string> JobStateText(JobStateCode state);
/// Those that stand, forbid printing and are not ignored.
[[nodiscard]] std::uint32_t WarningsAgainstPrinting();

/// The media profile's tension has an effect on this machine.
[[nodiscard]] bool ShowsMediaTension();
/// The force with which the unwinder has to hold the media back, in % like its target torque. None unless it
/// works by torque.
[[nodiscard]] std::optional<double> UnwinderForce();

/// Ends a row `atOnce` that has changed the head gap. Where the heads follow it at once, the command goes on
/// to a row `takesTime` that calls CTRL_MoveToHeadGap.
[[nodiscard]] CommandAnswer OnToHeadGapMove();
/// The row `atOnce` for the field of the head gap: logs and saves it, then ends as OnToHeadGapMove.
[[nodiscard]] CommandAnswer SaveHeadGap();

// For Declare: frames from x 1 on, with fields of the media profile in them.
void AddFeedingCompensation(PageBuilder& page, double top, double width);
void AddAntiFoamTiming(PageBuilder& page, double top);
