#include "frameworklib/http/server.h"

#include <memory>
#include <string>

#include "frameworklib/http/connection.h"

namespace {

/// Returns the pointer to the server's listener. The pointer is null while the server does not run. The
/// pointer itself is never destroyed, so a server that still runs when the process ends is not closed then.
std::unique_ptr<TWFhttp>& Server() {
  static auto& server = *new std::unique_ptr<TWFhttp>;
  return server;
}

}  // namespace

bool StartWebServer(std::string_view prefix, int port) {
  if (Server()) return true;
  auto server = std::make_unique<TWFhttp>(prefix);
  // Each connection gets a thread of its own. `runAlways` adds the thread that sends the event stream, and
  // `openChannel` gives the server a channel of the log.
  if (!server->Listen("HTTP", port, {.threaded = true, .runAlways = true, .openChannel = true})) return false;
  Server() = std::move(server);
  return true;
}

void SetWebForward(std::string_view prefix, std::string_view host, int port) {
  if (Server()) Server()->SetForward({std::string(prefix), std::string(host), port});
}

void StopWebServer() {
  Server().reset();
}

int WebServerPort() {
  return Server() ? Server()->LocalPort() : 0;
}
