#pragma once

// What the operator is asked about media profiles. GUI thread.

/// Asks for a name, saves the current settings under it and selects that profile.
void MEDIA_NewProfile();
/// Deletes the current profile, when the operator confirms it, and selects "Default".
void MEDIA_DeleteProfile();
