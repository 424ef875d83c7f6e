#pragma once

namespace plat {

/// Switches off the desktop's screen saver and power saving, which would blank the screen while nobody
/// touches it. Does nothing on a computer without a desktop.
void switch_screen_saver_off();

}  // namespace plat
