#pragma once

#include <string_view>

#include "corelib/system/message_box.h"

/// Shows a message of the core library in a box of the panel. On the GUI thread this function returns when
/// the operator has closed the box. Any other thread only posts the message and goes on, because the GUI
/// thread may be waiting for that thread. Before there is a panel, the GUI thread posts the message too,
/// and the panel shows the message later.
void UI_ShowSystemMessage(tw::system::MessageKind kind, std::string_view caption, std::string_view text);
