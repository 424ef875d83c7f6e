#pragma once

#include <optional>

#include "frameworklib/ui/drawing/image.h"

/// What has happened to a pointer, which is a finger or the mouse.
enum class TWFpointer { down, move, up };
/// Tells whose pointer has caused an event: the number of a remote view, or no number for the panel's own
/// pointer.
using TWFviewer = std::optional<int>;

// The remote view: a browser shows the topmost window of the panel, and can touch it. `viewer` is the number
// of one such view, by which the browser names itself. A browser that sends no number has the number 0. Any
// thread may call these functions.

/// Hands an event of a remote pointer to the panel, and does not wait for the answer. A press goes to the
/// topmost window, and a move or release to the window that holds the press. `x` and `y` are in pixels of the
/// panel.
void UI_PostToTopWindow(TWFpointer event, int x, int y, int viewer = 0);

/// Returns a copy of what the topmost window shows, or null when no window has shown anything. A view has to
/// go on asking for copies while it holds a press: after 2 s without one the viewer counts as gone, and the
/// press is released.
[[nodiscard]] TWFimage UI_CopyTopWindow(int viewer = 0);
