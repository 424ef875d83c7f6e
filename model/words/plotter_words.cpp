#include "model/words/plotter_words.h"

#include "platform/threads/wait.h"

constinit PlotterWords Plotter;
constinit plat::Shared<std::uint8_t> GlueApplicationMode;

const std::shared_ptr<plat::Event>& WiperEvent() {
  static const auto event = std::make_shared<plat::Event>(plat::Event::Reset::manual, true);
  return event;
}
