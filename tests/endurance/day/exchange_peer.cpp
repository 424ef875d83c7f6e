/*
 * Links to the running program over a local socket as another program would, and mirrors a few of
 * its values for the test. The constructor connects, starts a reading thread and then sends its
 * requests, while that thread takes message after message into mirror_. Both sides reach the
 * mirror through its `with`. The destructor closes the socket to end the thread.
 */
#include "endurance/day/exchange_peer.h"

#include <gtest/gtest.h>

#include "model/words/shared_variables.h"
#include "platform/settings.h"
#include "support/eventually.h"

namespace {

constexpr int exchangePort = 51667;

/// By their handles; the parameter's follows theirs.
const TWFshvar* const variables[] = {&PrintingON,    &MediaFeeding,     &MediaFeedingSpeed,
                                     &MediaIsMoving, &MediaFeedForward, &AverageProductionSpeed};
// The first two must match the places in the list above, or values land in the wrong field. With
// six variables, the parameter gets 6.
constexpr std::uint64_t printingHandle = 0, feedingHandle = 1, mediaHandle = std::size(variables);

}  // namespace

ExchangePeer::ExchangePeer() {
  // The program listens only once its machine has started.
  const auto program = *plat::Endpoint::parse("127.0.0.1", plat::host_port(exchangePort));
  EXPECT_TRUE(Eventually([&] { return socket_.connect(program, 10'000) == 0; }));
  // Set before the thread starts, as a link that breaks at once would otherwise be marked as
  // standing.
  mirror_.with([](Mirror& mirror) { mirror.isLinked = true; });
  thread_ = plat::Thread("peer", plat::Priority::normal, [this] {
    while (TakeMessage()) {
    }
    mirror_.with([](Mirror& mirror) { mirror.isLinked = false; });
  });

  const TWFlinkName self{.name = "Peer"}, media{.name = "Status.CurrentMediaName"};
  Send({.type = TWFlinkHeader::linkName}, &self);
  // The handle sent here comes back with each value and is all that tells TakeMessage which
  // variable it is.
  for (std::uint64_t handle = 0; handle < std::size(variables); ++handle) {
    const TWFshvar& variable = *variables[handle];
    const TWFlinkName name{.name = variable.name, .typeCode = variable.typeCode, .size = variable.size};
    Send({.type = TWFlinkHeader::subscribeVariable, .handle = handle}, &name);
  }
  Send({.type = TWFlinkHeader::describeParm, .handle = mediaHandle}, &media);
  Send({.type = TWFlinkHeader::linkReady});
}

ExchangePeer::~ExchangePeer() {
  // Before the join: the thread leaves its loop only when a receive fails or the program refuses.
  socket_.close();
  thread_.join();
}

void ExchangePeer::Send(const TWFlinkHeader& header, const TWFlinkName* name) {
  EXPECT_EQ(socket_.send(std::as_bytes(std::span(&header, 1))).kind, plat::Transfer::data);
  if (!name) return;
  const TWFlinkPayload payload = name->Encode();
  EXPECT_EQ(socket_.send(std::as_bytes(std::span(payload))).kind, plat::Transfer::data);
}

bool ExchangePeer::Receive(void* target, std::size_t size) {
  // A stream may deliver a message in pieces, so it reads on until `size` bytes are there. On
  // false, the target may be partly filled.
  for (std::span rest(static_cast<std::byte*>(target), size); !rest.empty();) {
    const plat::TransferResult result = socket_.receive(rest);
    if (result.kind != plat::Transfer::data) return false;
    rest = rest.subspan(result.size);
  }
  return true;
}

bool ExchangePeer::TakeMessage() {
  TWFlinkHeader header;
  TWFlinkPayload payload{};
  if (!Receive(&header, sizeof header) || header.type == TWFlinkHeader::refused) return false;
  // The description is not used, but must be read off, or the next header would be taken from its
  // middle.
  if (header.type == TWFlinkHeader::parmDescription && !Receive(&payload, sizeof payload)) return false;
  if (header.type == TWFlinkHeader::parmText && !Receive(&payload, parmTextSize)) return false;

  mirror_.with([&](Mirror& mirror) {
    ++mirror.messages;
    if (header.type == TWFlinkHeader::parmText) mirror.media = payload.data();
    // Other types, and values with other handles, only raise the count.
    if (header.type != TWFlinkHeader::value) return;
    if (header.handle == printingHandle) mirror.isPrinting = header.content != 0;
    if (header.handle == feedingHandle) mirror.feedDirection = static_cast<int>(header.content);
  });
  return true;
}
