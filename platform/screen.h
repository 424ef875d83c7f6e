#pragma once

namespace plat {

/// Keeps the desktop, where there is one, from blanking the panel.
void switch_screen_saver_off();

}  // namespace plat
