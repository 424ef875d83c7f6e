#pragma once

#include <cstddef>
#include <functional>
#include <string>
#include <string_view>

#include "platform/threads/shared.h"

class TWFsocket;

/// The event stream "/sse": browsers that open it get an event whenever the text of a channel changes. Any
/// thread may call. Who only knows that something may have changed calls SSE_NotifyChannel
/// (frameworklib/core/upward.h), at no cost: the sender of the stream then asks the resource that is
/// registered for "/sse", with the channel's name as path, and that publishes the text.
inline constexpr int sseChannelCount = 9;

/// "Status", "Widgets", "Parameters", "Environment", "InksStatus", "HeadsStatus", "Media", "log",
/// "BackupFiles".
[[nodiscard]] std::string_view SSE_ChannelName(int channel);

/// Sends the text to all subscribers, unless it is what they have.
void SSE_PublishChannel(int channel, std::string_view text);
[[nodiscard]] std::string SSE_GetChannelText(int channel);
/// The channel's text as it goes over the wire.
[[nodiscard]] std::string SSE_FormatEvent(int channel);

/// From now on the channel's text is asked for every second, as nobody announces its changes.
void SSE_NotifyEverySecond(int channel);

/// True while browsers follow the stream.
[[nodiscard]] bool SSE_HasSubscribers();
/// Called, on a connection's thread, when the first browser begins to follow the stream and when the last one
/// has gone. Set at start-up; may be missing.
inline plat::Shared<void (*)()> SSE_OnSubscribers = nullptr;

// For the server.

/// Lets the connection follow the stream. Returns how many connections do so now.
std::size_t SSE_Subscribe(TWFsocket& connection);
/// To be called for every connection before it ends, even if it never followed the stream.
void SSE_Unsubscribe(const TWFsocket& connection);
[[nodiscard]] bool SSE_IsNewest(const TWFsocket& connection);

/// Body of the sender's thread. After `isStopping` began to hold it ends at the next SSE_WakeSender.
void SSE_RunSender(const std::function<bool()>& isStopping);
void SSE_WakeSender();
