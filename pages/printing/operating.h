#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "frameworklib/ui/window/wnd_api.h"
#include "model/words/job_state.h"
#include "pages/kit/command_table.h"
#include "pages/kit/page_builder.h"

// These functions are shared by the pages from which the operator prints: the main page, the pages that show
// a job, and the page of the media profiles. They are to be called on the GUI thread.

/// Draws the background of the main page or of a job's page. Also draws the line that separates the page from
/// the dryer program's own panel, while that panel lies over the lower part of the page. To be called in the
/// page's Draw.
void DrawOperatingPage(TWFwndApi& window);

/// Returns what the status line shows for this state of the job. Returns nothing when the line is to keep its
/// present text.
[[nodiscard]] std::optional<std::string> JobStateText(JobStateCode state);
/// Returns the warnings that forbid printing now, as bits of MachineWarning. Warnings that the operator has
/// chosen to ignore are left out.
[[nodiscard]] std::uint32_t WarningsAgainstPrinting();

/// Returns true when the tension in the media profile has an effect on this machine. Only then do the pages
/// offer a field for the tension.
[[nodiscard]] bool ShowsMediaTension();
/// Returns the torque with which the unwinder is to hold the media back now, in % of the unwinder's highest
/// torque. Returns nothing when the unwinder does not work by its torque.
[[nodiscard]] std::optional<double> UnwinderForce();

/// Returns how a row `atOnce` of a command table has to answer a command that has changed the head gap. On
/// the oldest machines the heads move to the new gap at once. There the answer is `goesOn`, so the command
/// goes on to a row `takesTime` of the same table, which has to call CTRL_MoveToHeadGap. On all other
/// machines nothing moves now, because a job itself brings the heads to the gap when it begins or goes on.
[[nodiscard]] CommandAnswer OnToHeadGapMove();
/// Answers the choice of another media profile in a row `atOnce`. The machine has the profile's values
/// already. So this function only displays the page anew, and returns what OnToHeadGapMove returns.
[[nodiscard]] CommandAnswer ShowMedia();
/// Answers the field of the head gap in a row `atOnce`. Logs the new gap, saves the media profile with it,
/// and returns what OnToHeadGapMove returns.
[[nodiscard]] CommandAnswer SaveHeadGap();

// These two functions add a frame with settings of the media profile to a page. The frame begins in column 1
// and at the height `top`. All measures are in cells of the panel's grid.
/// Adds the setting that makes each advance of the media a little longer or shorter.
void AddFeedingCompensation(PageBuilder& page, double top, double width);
/// Adds the settings of the washer's anti-foam pump: for how many seconds it runs, and how many metres are
/// printed before it runs again.
void AddAntiFoamTiming(PageBuilder& page, double top);
