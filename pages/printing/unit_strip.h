#pragma once

#include "pages/kit/operator_page.h"

// The strip at the bottom of the status pane: a button for each unit beside the belt, with small ones on it
// for what can be set. The main panel answers them. GUI thread.

[[nodiscard]] bool WidenerHasGrip();

void DeclareUnitStrip(PageBuilder& page);
/// For OnEnter.
void EnterUnitStrip(OperatorPage& pane);
void RefreshUnitStrip(OperatorPage& pane);
