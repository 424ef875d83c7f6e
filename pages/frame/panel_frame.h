#pragma once

/// Shows the job's name, print mode, length and speed, and enables the button that aborts the job, on
/// whatever page has these controls. To be called in the main panel's refresh. GUI thread.
void RefreshJobFields();
