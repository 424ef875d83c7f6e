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

constexpr std::int64_t keepAliveMs = 30'000;
constexpr int lookAgainMs = 20;
constexpr std::size_t mostWaitingBytes = 1 << 20;
constexpr std::int64_t notifyPeriod = plat::ticks_per_second / 10;

/// One bit for each channel.
using Channels = std::uint32_t;
constexpr Channels allChannels = (Channels{1} << sseChannelCount) - 1;
constexpr Channels Bit(int channel) {
  return Channels{1} << channel;
}
constexpr bool IsChannel(int channel) {
  return channel >= 0 && channel < sseChannelCount;
}

struct Subscriber {
  TWFsocket* connection = nullptr;
  std::string waiting;  ///< what it has not taken yet
};

struct Stream {
  std::atomic<TWFhttpresource*> producer = nullptr;
  std::array<std::atomic<std::int64_t>, sseChannelCount> notifiedAt{};  ///< in ticks; 0: never
  std::atomic<Channels> asked = 0;                                      ///< the producer is to publish them
  std::atomic<Channels> postponed = 0;                                  ///< to be asked for a little later
  std::atomic<Channels> due = 0;                                        ///< to be sent
  std::atomic<Channels> periodic = 0;                                   ///< asked for every second
  plat::Event wakeSender;

  std::mutex textMutex;
  std::array<std::string, sseChannelCount> texts;

  std::mutex subscriberMutex;
  std::vector<Subscriber> subscribers;  ///< the newest last
  bool isFollowed = false;              ///< as SSE_OnSubscribers was last told
};

/// Never destroyed: threads report changes until the process ends.
Stream& TheStream() {
  static Stream& stream = *new Stream;
  return stream;
}

/// False when the producer was asked a moment ago.
bool Ask(Stream& stream, int channel) {
  const std::int64_t now = plat::ticks();
  std::int64_t last = stream.notifiedAt[channel];
  if (last != 0 && now - last < notifyPeriod) return false;
  if (!stream.notifiedAt[channel].compare_exchange_strong(last, now)) return false;
  stream.asked |= Bit(channel);
  stream.wakeSender.set();
  return true;
}

/// Runs on every thread that writes a log line or changes a value, the automation cycle included.
void Notify(int channel) {
  Stream& stream = TheStream();
  if (!IsChannel(channel) || !stream.producer.load() || Ask(stream, channel)) return;
  // The last of several quick changes counts too.
  if ((stream.postponed.fetch_or(Bit(channel)) & Bit(channel)) == 0) stream.wakeSender.set();
}

TWFhttpresource* FindProducer() {
  TWFhttpresource* producer = nullptr;
  for (const auto& table : HTTP_ResourceTables()) {
    for (const TWFhttpEntry& entry : table) {
      if (MatchResource("/sse", entry)) producer = entry.resource;
    }
  }
  return producer;
}

void AskProducer(Stream& stream) {
  const Channels asked = stream.asked.exchange(0);
  TWFhttpresource* const producer = SSE_HasSubscribers() ? stream.producer.load() : nullptr;
  for (int channel = 0; producer && channel < sseChannelCount; ++channel) {
    if ((asked & Bit(channel)) == 0) continue;
    TWFhttpRequest request;
    request.path = SSE_ChannelName(channel);
    static_cast<void>(producer->Invoke(request));  // it publishes; its response is for nobody
  }
}

/// Asks for what was postponed and is due now.
void AskPostponed(Stream& stream) {
  const Channels postponed = stream.postponed.exchange(0);
  for (int channel = 0; channel < sseChannelCount; ++channel) {
    if ((postponed & Bit(channel)) != 0 && !Ask(stream, channel)) stream.postponed |= Bit(channel);
  }
}

/// Under the subscribers' lock.
void Remove(Stream& stream, const TWFsocket& connection) {
  std::erase_if(stream.subscribers, [&](const Subscriber& s) { return s.connection == &connection; });
}

/// False for a subscriber that has gone or leaves too much untaken.
bool Offer(Subscriber& subscriber, const std::string& text) {
  if (subscriber.waiting.size() > mostWaitingBytes) return false;
  subscriber.waiting += text;
  if (subscriber.waiting.empty()) return true;
  const int sent = subscriber.connection->SendNow(subscriber.waiting);
  if (sent < 0) return false;
  subscriber.waiting.erase(0, static_cast<std::size_t>(sent));
  return true;
}

/// False when some subscribers have not taken everything yet.
bool SendToAll(Stream& stream, const std::string& text) {
  // The lock keeps connections from ending meanwhile; nothing here waits for them.
  const std::scoped_lock lock(stream.subscriberMutex);
  std::erase_if(stream.subscribers, [&text](Subscriber& subscriber) {
    if (Offer(subscriber, text)) return false;
    subscriber.connection->Interrupt();
    return true;
  });
  return std::ranges::all_of(stream.subscribers, [](const Subscriber& s) { return s.waiting.empty(); });
}

void TellOfSubscribers(Stream& stream) {
  {
    const std::scoped_lock lock(stream.subscriberMutex);
    const bool isFollowed = !stream.subscribers.empty();
    if (std::exchange(stream.isFollowed, isFollowed) == isFollowed) return;
  }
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
  stream.producer = FindProducer();
  Upward.notifyEventStream = Notify;
  std::size_t count = 0;
  {
    const std::scoped_lock lock(stream.subscriberMutex);
    Remove(stream, connection);
    stream.subscribers.push_back({&connection, {}});
    count = stream.subscribers.size();
  }
  TellOfSubscribers(stream);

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
  std::int64_t keepAliveAt = plat::ticks_ms() + keepAliveMs;
  std::int64_t periodicAt = 0;
  bool isAllSent = true;
  while (!isStopping()) {
    const bool isSoon = !isAllSent || stream.postponed != 0;
    const bool hasPeriodic = stream.periodic != 0 && SSE_HasSubscribers();
    const std::int64_t nextAt = hasPeriodic ? std::min(periodicAt, keepAliveAt) : keepAliveAt;
    const std::int64_t pause = isSoon ? lookAgainMs : nextAt - plat::ticks_ms();
    stream.wakeSender.wait(static_cast<int>(std::max<std::int64_t>(pause, 0)));

    // Whoever published a text may have a newer one by now.
    for (int channel = 0; channel < sseChannelCount; ++channel) {
      if ((stream.due & Bit(channel)) != 0 && stream.producer) Ask(stream, channel);
    }
    if (plat::ticks_ms() >= periodicAt) {
      stream.asked |= stream.periodic;
      periodicAt = plat::ticks_ms() + 1000;
    }
    AskPostponed(stream);
    AskProducer(stream);

    std::string text;
    const Channels due = stream.due.exchange(0);
    for (int channel = 0; channel < sseChannelCount; ++channel) {
      if ((due & Bit(channel)) != 0) text += SSE_FormatEvent(channel);
    }
    if (text.empty() && plat::ticks_ms() >= keepAliveAt) text = "keep-alive\n\n";
    if (text.empty() && isAllSent) continue;
    if (!text.empty()) keepAliveAt = plat::ticks_ms() + keepAliveMs;
    isAllSent = SendToAll(stream, text);
  }
  stream.producer = nullptr;
}

void SSE_WakeSender() {
  TheStream().wakeSender.set();
}
