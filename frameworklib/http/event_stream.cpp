#include "frameworklib/http/event_stream.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cstdint>
#include <mutex>
#include <vector>

#include "frameworklib/core/socket.h"
#include "frameworklib/core/upward.h"
#include "frameworklib/http/resource.h"
#include "frameworklib/http/resource_table.h"
#include "platform/clock.h"
#include "platform/text.h"
#include "platform/threads/wait.h"

namespace {

constexpr std::string_view channelNames[sseChannelCount] = {
    "Status",      "Widgets", "Parameters", "Environment", "InksStatus",
    "HeadsStatus", "Media",   "log",        "BackupFiles",
};

/// Milliseconds without an event after which the browsers get a sign of life.
constexpr std::int64_t keepAliveMs = 30'000;
/// Milliseconds after which the sender goes on with work that it could not finish, such as a text that a slow
/// browser has not taken whole.
constexpr int lookAgainMs = 20;
/// How many bytes may wait for a browser that reads too slowly: 1 MiB. If more than that still wait when the
/// sender next turns to that browser, its connection is ended.
constexpr std::size_t mostWaitingBytes = 1 << 20;
/// For a channel that keeps changing, the program asks for the new text only every 100 ms. This is that time
/// in ticks.
constexpr std::int64_t askPeriod = plat::ticks_per_second / 10;

/// A set of channels: one bit for each.
using Channels = std::uint32_t;
constexpr Channels allChannels = (Channels{1} << sseChannelCount) - 1;
constexpr Channels Bit(int channel) {
  return Channels{1} << channel;
}
constexpr bool IsChannel(int channel) {
  return channel >= 0 && channel < sseChannelCount;
}

/// A connection whose browser follows the stream.
struct Subscriber {
  TWFsocket* connection = nullptr;
  std::string waiting;  ///< the text that could not be sent to this browser yet
};

/// The state of the event stream, which all threads share.
struct Stream {
  /// The resource that publishes the texts. Null before the first subscription, and when no resource is
  /// registered for "/sse".
  std::atomic<TWFhttpresource*> producer = nullptr;
  /// When the producer was last asked for each channel, in ticks. 0 means never.
  std::array<std::atomic<std::int64_t>, sseChannelCount> askedAt{};
  /// The channels for which the sender has to ask the producer now.
  std::atomic<Channels> wanted = 0;
  /// The channels that have changed right after the producer was asked for their texts. The producer is
  /// asked for them again once `askPeriod` is over.
  std::atomic<Channels> postponed = 0;
  std::atomic<Channels> due = 0;       ///< the channels whose texts have to be sent to the browsers
  std::atomic<Channels> periodic = 0;  ///< the channels for which the producer is asked every second
  plat::Event wakeSender;              ///< set whenever the sender has something to do

  std::mutex textMutex;  ///< guards `texts`
  std::array<std::string, sseChannelCount> texts;

  std::mutex subscriberMutex;           ///< guards the members below
  std::vector<Subscriber> subscribers;  ///< the newest last
  bool isFollowed = false;              ///< there were subscribers when SSE_OnSubscribers was last called
};

/// Returns the one event stream. It is never destroyed, because threads report changes until the process
/// ends.
Stream& TheStream() {
  static Stream& stream = *new Stream;
  return stream;
}

/// Makes the sender ask the producer for the text of this channel. The producer is the resource that makes
/// the texts. Returns false, and does nothing, when such a request was made for the same channel less than
/// 100 ms ago. A caller that must not miss a change then adds the channel to `postponed`, so that the
/// producer is asked again later.
bool AskForText(Stream& stream, int channel) {
  const std::int64_t now = plat::ticks();
  std::int64_t last = stream.askedAt[channel];
  if (last != 0 && now - last < askPeriod) return false;
  // This fails when another thread has asked for the channel just now.
  if (!stream.askedAt[channel].compare_exchange_strong(last, now)) return false;
  stream.wanted |= Bit(channel);
  stream.wakeSender.set();
  return true;
}

/// Notes that the channel may have changed. Runs on every thread that writes a log line or changes a value,
/// also on the automation cycle. So it neither waits nor takes a lock.
void Notify(int channel) {
  Stream& stream = TheStream();
  if (!IsChannel(channel) || !stream.producer.load() || AskForText(stream, channel)) return;
  // The producer was asked a moment ago, perhaps before this change. So it is asked again a little later.
  if ((stream.postponed.fetch_or(Bit(channel)) & Bit(channel)) == 0) stream.wakeSender.set();
}

/// Returns the producer of the channels' texts, or null. That is the resource that is registered for "/sse".
/// When there are several, the last one counts.
TWFhttpresource* FindProducer() {
  TWFhttpresource* producer = nullptr;
  for (const auto& table : HTTP_ResourceTables()) {
    for (const TWFhttpEntry& entry : table) {
      if (MatchResource("/sse", entry)) producer = entry.resource;
    }
  }
  return producer;
}

/// Asks the producer, which is the resource registered for "/sse", to publish the texts of all channels that
/// are wanted. While no browser follows the stream, the producer is not asked. It is asked for the texts of
/// all channels when the next browser comes.
void AskProducer(Stream& stream) {
  const Channels wanted = stream.wanted.exchange(0);
  TWFhttpresource* const producer = SSE_HasSubscribers() ? stream.producer.load() : nullptr;
  for (int channel = 0; producer && channel < sseChannelCount; ++channel) {
    if ((wanted & Bit(channel)) == 0) continue;
    TWFhttpRequest request;
    request.path = SSE_ChannelName(channel);
    // The producer publishes the text by SSE_PublishChannel. Its reply is of no use here.
    static_cast<void>(producer->Invoke(request));
  }
}

/// Makes the sender ask the producer again for the channels that have changed right after it was last asked
/// for them. A channel for which this is still too early stays postponed.
void AskPostponed(Stream& stream) {
  const Channels postponed = stream.postponed.exchange(0);
  for (int channel = 0; channel < sseChannelCount; ++channel) {
    if ((postponed & Bit(channel)) != 0 && !AskForText(stream, channel)) stream.postponed |= Bit(channel);
  }
}

/// Removes the connection from the subscribers. The caller holds `subscriberMutex`.
void Remove(Stream& stream, const TWFsocket& connection) {
  std::erase_if(stream.subscribers, [&](const Subscriber& s) { return s.connection == &connection; });
}

/// Sends the text to a subscriber, after what still waits for him. What his connection does not take at once
/// waits for the next call, whose text may be empty. Returns false when the connection has failed, or when
/// too much waits already.
bool Offer(Subscriber& subscriber, const std::string& text) {
  if (subscriber.waiting.size() > mostWaitingBytes) return false;
  subscriber.waiting += text;
  if (subscriber.waiting.empty()) return true;
  const int sent = subscriber.connection->SendNow(subscriber.waiting);
  if (sent < 0) return false;
  subscriber.waiting.erase(0, static_cast<std::size_t>(sent));
  return true;
}

/// Sends the text to all subscribers, and ends the connections of those that have gone or don't keep up.
/// Returns false when a part of the text still waits for some of them.
bool SendToAll(Stream& stream, const std::string& text) {
  // The lock keeps the connections from being destroyed meanwhile. Nothing in here waits for a browser, so
  // the lock is held only for a short time.
  const std::scoped_lock lock(stream.subscriberMutex);
  std::erase_if(stream.subscribers, [&text](Subscriber& subscriber) {
    if (Offer(subscriber, text)) return false;
    subscriber.connection->Interrupt();
    return true;
  });
  return std::ranges::all_of(stream.subscribers, [](const Subscriber& s) { return s.waiting.empty(); });
}

/// Calls SSE_OnSubscribers when the first subscriber has come or the last one has gone. The called function
/// can ask SSE_HasSubscribers which of the two has happened.
void TellOfSubscribers(Stream& stream) {
  {
    const std::scoped_lock lock(stream.subscriberMutex);
    const bool isFollowed = !stream.subscribers.empty();
    if (std::exchange(stream.isFollowed, isFollowed) == isFollowed) return;
  }
  // The lock is free again, because SSE_HasSubscribers takes it too.
  if (const auto hook = SSE_OnSubscribers.load()) hook();
}

}  // namespace

std::string_view SSE_ChannelName(int channel) {
  return IsChannel(channel) ? channelNames[channel] : std::string_view();
}

void SSE_PublishChannel(int channel, std::string_view text) {
  if (!IsChannel(channel)) return;
  Stream& stream = TheStream();
  {
    const std::scoped_lock lock(stream.textMutex);
    if (stream.texts[channel] == text) return;
    stream.texts[channel] = text;
  }
  stream.due |= Bit(channel);
  stream.wakeSender.set();
}

std::string SSE_GetChannelText(int channel) {
  if (!IsChannel(channel)) return {};
  Stream& stream = TheStream();
  const std::scoped_lock lock(stream.textMutex);
  return stream.texts[channel];
}

std::string SSE_FormatEvent(int channel) {
  std::string event = "event: " + std::string(SSE_ChannelName(channel)) + '\n';
  std::vector<std::string> lines = plat::text_lines(SSE_GetChannelText(channel));
  // Browsers ignore an event without a line "data:", so an empty text gets such a line too.
  if (lines.empty()) lines.emplace_back();
  for (const std::string& line : lines) event += "data: " + line + '\n';
  return event + '\n';
}

void SSE_NotifyEverySecond(int channel) {
  if (IsChannel(channel)) TheStream().periodic |= Bit(channel);
}

bool SSE_HasSubscribers() {
  Stream& stream = TheStream();
  const std::scoped_lock lock(stream.subscriberMutex);
  return !stream.subscribers.empty();
}

bool SSE_IsNewest(const TWFsocket& connection) {
  Stream& stream = TheStream();
  const std::scoped_lock lock(stream.subscriberMutex);
  return !stream.subscribers.empty() && stream.subscribers.back().connection == &connection;
}

std::size_t SSE_Subscribe(TWFsocket& connection) {
  Stream& stream = TheStream();
  // The producer is not known before the first subscription, and SSE_RunSender forgets it when the server
  // ends. So each subscription looks for the producer.
  stream.producer = FindProducer();
  // The rest of the program reports changes by SSE_NotifyChannel, which from now on calls Notify.
  Upward.notifyEventStream = Notify;
  std::size_t count = 0;
  {
    const std::scoped_lock lock(stream.subscriberMutex);
    // A connection that follows the stream already is entered only once.
    Remove(stream, connection);
    stream.subscribers.push_back({&connection, {}});
    count = stream.subscribers.size();
  }
  TellOfSubscribers(stream);

  // The new subscriber needs the texts of all channels. Notify makes the sender ask the producer for new
  // texts. With `due` the sender also sends the texts that have not changed. All other subscribers get them
  // once more.
  for (int channel = 0; channel < sseChannelCount; ++channel) Notify(channel);
  stream.due = allChannels;
  stream.wakeSender.set();
  return count;
}

void SSE_Unsubscribe(const TWFsocket& connection) {
  Stream& stream = TheStream();
  {
    const std::scoped_lock lock(stream.subscriberMutex);
    Remove(stream, connection);
  }
  TellOfSubscribers(stream);
}

void SSE_RunSender(const std::function<bool()>& isStopping) {
  Stream& stream = TheStream();
  // When the browsers get the next sign of life, and when the producer is next asked for the periodic
  // channels. Both times are in ms, and 0 means at once.
  std::int64_t keepAliveAt = plat::ticks_ms() + keepAliveMs;
  std::int64_t periodicAt = 0;
  bool isAllSent = true;
  // Each turn of this loop asks the producer for new texts, and then sends the texts that are due.
  while (!isStopping()) {
    // Work can be left over: a text that a browser has not taken whole, or a channel for which it was too
    // early to ask the producer again.
    const bool hasUnfinished = !isAllSent || stream.postponed != 0;
    const bool hasPeriodic = stream.periodic != 0 && SSE_HasSubscribers();
    const std::int64_t nextAt = hasPeriodic ? std::min(periodicAt, keepAliveAt) : keepAliveAt;
    const std::int64_t pause = hasUnfinished ? lookAgainMs : nextAt - plat::ticks_ms();
    // Sleeps until another thread has work for the sender, or until one of the times above has come.
    stream.wakeSender.wait(static_cast<int>(std::max<std::int64_t>(pause, 0)));

    // When a browser has begun to follow the stream, the texts of all channels are due, also old ones. So the
    // producer is asked for the newest text of each channel that is due, unless it was asked a moment ago.
    for (int channel = 0; channel < sseChannelCount; ++channel) {
      if ((stream.due & Bit(channel)) != 0 && stream.producer) AskForText(stream, channel);
    }
    if (plat::ticks_ms() >= periodicAt) {
      stream.wanted |= stream.periodic;
      periodicAt = plat::ticks_ms() + 1000;
    }
    AskPostponed(stream);
    AskProducer(stream);

    std::string text;
    const Channels due = stream.due.exchange(0);
    for (int channel = 0; channel < sseChannelCount; ++channel) {
      if ((due & Bit(channel)) != 0) text += SSE_FormatEvent(channel);
    }
    // `text` is still empty when no channel was due. The text "keep-alive" is only a sign of life, and
    // browsers ignore it.
    if (text.empty() && plat::ticks_ms() >= keepAliveAt) text = "keep-alive\n\n";
    // The call below is also needed without a new text, when some subscribers have not taken all of the last
    // one.
    if (text.empty() && isAllSent) continue;
    if (!text.empty()) keepAliveAt = plat::ticks_ms() + keepAliveMs;
    isAllSent = SendToAll(stream, text);
  }
  // The producer may be destroyed once the server has ended.
  stream.producer = nullptr;
}

void SSE_WakeSender() {
  TheStream().wakeSender.set();
}
