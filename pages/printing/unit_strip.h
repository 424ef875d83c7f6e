#pragma once

#include "pages/kit/operator_page.h"

// The strip at the bottom of the status pane has a button for each unit along the belt, such as the washer or
// the dryer, which switches the unit. On it lie small buttons for what can be set of the unit. The main panel
// answers most of these buttons. The functions are to be called on the GUI thread.

/// Returns true when the machine's widener, which spreads the media, can also control the media's tension.
[[nodiscard]] bool WidenerHasGrip();

// The status pane calls these three functions in its own functions Declare, OnEnter and Refresh.
void DeclareUnitStrip(PageBuilder& page);
/// In glue application mode, takes the pressure roll and the washer off the belt, which is being coated with
/// glue. During a job, makes the operator hold the buttons of some units for 3 seconds to switch the units
/// off, so that he does not do so by mistake.
void EnterUnitStrip(OperatorPage& pane);
/// Shows the settings and temperatures of the units on their buttons.
void RefreshUnitStrip(OperatorPage& pane);
