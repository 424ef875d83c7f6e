#pragma once

#include <cstddef>
#include <functional>
#include <string>
#include <string_view>

#include "platform/threads/shared.h"

class TWFsocket;

// The event stream "/sse" of the web server. A browser that follows the stream gets an event whenever the
// text of one of its channels changes. Each channel has one subject, such as the inks. Any thread may call
// these functions.
//
// Whoever has a new text for a channel calls SSE_PublishChannel. Whoever only knows that something may have
// changed calls SSE_NotifyChannel (frameworklib/core/upward.h), which takes hardly any time. The thread that
// sends the events then asks the producer for the text. The producer is the web resource that is registered
// for "/sse". It gets a request whose path is the channel's name, and publishes the text.

/// The number of channels. They are numbered from 0.
inline constexpr int sseChannelCount = 9;

/// Returns the name of a channel, or an empty text when there is no such channel. The names are "Status",
/// "Widgets", "Parameters", "Environment", "InksStatus", "HeadsStatus", "Media", "log" and "BackupFiles".
[[nodiscard]] std::string_view SSE_ChannelName(int channel);

/// Sets the text of the channel. All browsers that follow the stream soon get it, unless the channel already
/// had the same text.
void SSE_PublishChannel(int channel, std::string_view text);
[[nodiscard]] std::string SSE_GetChannelText(int channel);
/// Returns the event by which browsers get the channel's text, as it is sent to them.
[[nodiscard]] std::string SSE_FormatEvent(int channel);

/// From now on the event stream asks the producer for the channel's text every second, as long as browsers
/// follow the stream. This is meant for channels whose changes nobody reports.
void SSE_NotifyEverySecond(int channel);

/// Returns true while at least one browser follows the stream.
[[nodiscard]] bool SSE_HasSubscribers();
/// A function that is called when the first browser begins to follow the stream, and when the last one has
/// gone. The call comes on a connection's thread. The function is set at start-up, and may be missing.
inline plat::Shared<void (*)()> SSE_OnSubscribers = nullptr;

// The functions below are for the web server.

/// Lets the browser at the other end of the connection follow the stream. Returns how many connections follow
/// the stream now.
std::size_t SSE_Subscribe(TWFsocket& connection);
/// Sends no further events over this connection. To be called before a connection is destroyed, because the
/// sender would otherwise go on using it. Does nothing when its browser does not follow the stream.
void SSE_Unsubscribe(const TWFsocket& connection);
/// Returns true when this connection follows the stream and, of all that do, has begun last. When its client
/// then sends the request for "/sse" once more, the server answers as for any other path. A browser does not
/// do that, because the reply to its first request has no end.
[[nodiscard]] bool SSE_IsNewest(const TWFsocket& connection);

/// Sends the events to the browsers until `isStopping` returns true. The thread "event stream" runs this
/// function. It looks at `isStopping` only when it wakes up, so SSE_WakeSender has to be called to end it
/// soon.
void SSE_RunSender(const std::function<bool()>& isStopping);
/// Wakes the thread that runs SSE_RunSender.
void SSE_WakeSender();
