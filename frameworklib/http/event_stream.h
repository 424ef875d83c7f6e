#pragma once

#include <string>
#include <string_view>

#include "platform/shared.h"

/// The event stream "/sse": browsers that open it get an event whenever the text of a channel changes. Any
/// thread may call. Who only knows that something may have changed calls SSE_NotifyChannel
/// (frameworklib/core/upward.h); the resource that is registered for "/sse" is then asked, with the channel's
/// name as path, and publishes the text.
inline constexpr int sseChannelCount = 9;

/// "Status", "Widgets", "Parameters", "Environment", "InksStatus", "HeadsStatus", "Media", "log",
/// "BackupFiles".
[[nodiscard]] std::string_view SSE_ChannelName(int channel);

/// Sends the text to all subscribers, unless it is what they have.
void SSE_PublishChannel(int channel, std::string_view text);
[[nodiscard]] std::string SSE_GetChannelText(int channel);

/// What the event stream tells the panel. Set at start-up; each may be missing. Called on connections'
/// threads.
struct TWFstreamHooks {
  /// The first browser subscribed, or the last one left.
  plat::Shared<void (*)(bool isFollowed)> followPanel = nullptr;
  /// Once, at the first subscription: all pages are to be built.
  plat::Shared<void (*)()> refreshAllPages = nullptr;
};
extern TWFstreamHooks StreamHooks;
