#pragma once

#include <string_view>

#include "corelib/system/message_box.h"

/// Shows a message of the core library in a box of the panel. The GUI thread returns when the box is closed.
/// Any other thread only posts it, as the GUI thread may be waiting for that thread. Before there is a panel
/// the GUI thread posts it too.
void UI_ShowSystemMessage(tw::system::MessageKind kind, std::string_view caption, std::string_view text);
