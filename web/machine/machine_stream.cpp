#include "web/machine/machine_stream.h"

#include <utility>

#include "frameworklib/core/upward.h"
#include "frameworklib/http/event_stream.h"

namespace {
/// The numbers of the channels "InksStatus" and "HeadsStatus" of the event stream.
constexpr int sseInks = 4, sseHeads = 5;
}  // namespace

TWF_HTTP_JSON_MachineStream::TWF_HTTP_JSON_MachineStream() {
  for (const int channel : {sseStatus, sseInks, sseHeads}) SSE_NotifyEverySecond(channel);
}

TWFhttpResult TWF_HTTP_JSON_MachineStream::Handle(const TWFhttpRequest& request) {
  const std::pair<int, TWFhttpresource*> sources[] = {
      {sseStatus, &status_}, {sseInks, &inks_}, {sseHeads, &heads_}};
  for (const auto& [channel, source] : sources) {
    if (request.path != SSE_ChannelName(channel)) continue;
    // All browsers get the same text. An empty request has no login, so the text is the one that a client
    // without a login gets.
    const TWFhttpReply reply = source->Invoke({});
    if (reply.result == TWFhttpResult::done) SSE_PublishChannel(channel, reply.body);
    return reply.result;
  }
  // The base class publishes the parameters that have changed.
  return TWF_HTTP_JSON_EventStream::Handle(request);
}
