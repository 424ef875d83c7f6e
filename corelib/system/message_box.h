#pragma once

#include <string_view>

#include "platform/threads/shared.h"

namespace tw::system {

enum class MessageKind { error, information };

/// Shows the platform object's messages; called on whichever thread has one. Handed over at start-up by
/// whoever has a screen. Without it they go to the debug output.
inline plat::Shared<void (*)(MessageKind kind, std::string_view caption, std::string_view text)> message_box =
    nullptr;

}  // namespace tw::system
