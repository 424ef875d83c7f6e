#pragma once

/// Shows the job's name, print mode, length and speed, and enables the button that aborts the job, on
/// whatever page has these controls. For the main panel's refresh. GUI thread.
void RefreshJobFields();
