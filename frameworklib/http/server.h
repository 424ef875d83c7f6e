#pragma once

#include <string_view>

// The one web server of the program. It answers a request with the registered resource, and otherwise with a
// file from the folders "Http". These functions take no lock, so only one thread at a time may call them.

/// Starts the server, unless it runs already. Returns false when the port can't be used. `prefix` is the
/// beginning of all paths that the server answers; this program uses "/".
[[nodiscard]] bool StartWebServer(std::string_view prefix, int port);
/// Makes the server pass requests on to another web server when their path begins with `prefix`. The prefix
/// "*" stands for all paths that do not begin with this server's own prefix. Connections that are already
/// open are not affected. Does nothing while this server does not run.
void SetWebForward(std::string_view prefix, std::string_view host, int port);
/// Ends the server and all its connections. Afterwards no resource is in use any more.
void StopWebServer();

/// Returns the port at which the server listens. After a start with port 0, this is the free port that the
/// system has chosen. Returns 0 when the server does not run.
[[nodiscard]] int WebServerPort();
