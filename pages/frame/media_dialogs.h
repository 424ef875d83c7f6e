#pragma once

// These functions ask the operator about media profiles. GUI thread.

/// Asks for a name, saves the current settings as the media profile of that name, and selects this profile.
void MEDIA_NewProfile();
/// Deletes the current media profile if the operator confirms that, and then selects "Default". That profile
/// itself is never deleted.
void MEDIA_DeleteProfile();
