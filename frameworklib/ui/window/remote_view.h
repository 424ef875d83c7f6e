#pragma once

#include <optional>

#include "frameworklib/ui/drawing/image.h"

enum class TWFpointer { down, move, up };
/// Whose pointer it is: that of the remote view with this number, or, with none, the panel's own.
using TWFviewer = std::optional<int>;

// The topmost window, for those who watch and touch it from elsewhere. Each remote view has a number of its
// own, `viewer`. Any thread.

void UI_PostToTopWindow(TWFpointer event, int x, int y, int viewer = 0);

/// A copy of what the topmost window shows; null without a window. A view whose press is held and that does
/// not ask for 2 s is gone, and the press is released.
[[nodiscard]] TWFimage UI_CopyTopWindow(int viewer = 0);
