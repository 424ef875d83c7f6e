#pragma once

#include <string_view>

#include "platform/threads/shared.h"

namespace tw::system {

enum class MessageKind { error, information };

/// The function that shows the messages of the platform object to the operator. The program sets it at
/// start-up, because the core library itself has no screen. It runs on the thread that calls
/// showErrorMessage() or showInfoMessage(). While it is null, the messages go to the debug output.
inline plat::Shared<void (*)(MessageKind kind, std::string_view caption, std::string_view text)> message_box =
    nullptr;

}  // namespace tw::system
