/*
 * Defines the machine's words and creates the wiper's event on first use.
 */
#include "model/words/plotter_words.h"

#include "model/words/wiper_request.h"
#include "platform/threads/wait.h"

constinit PlotterWords Plotter;
constinit plat::Shared<std::uint8_t> GlueApplicationMode;
plat::Guarded<TWFmandate> WiperMandate;

const std::shared_ptr<plat::Event>& WiperEvent() {
  // Manual reset keeps the event set for all waiters until a request resets it.
  static const auto event = std::make_shared<plat::Event>(plat::Event::Reset::manual, true);
  return event;
}
