#pragma once

/// For the main panel's refresh: name, length and speed of the job, and its abort button, on whatever page
/// has them. GUI thread.
void RefreshJobFields();
