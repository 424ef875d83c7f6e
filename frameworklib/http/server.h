#pragma once

#include <string_view>

/// The program's one web server. It answers with the resources that are registered, then with the files of
/// the folders "Http". These functions are for the thread that starts the program up and down.

/// Does nothing when the server runs. `prefix`: where its paths begin, "/" in this program. False when the
/// port can't be had.
[[nodiscard]] bool StartWebServer(std::string_view prefix, int port);
/// Passes requests for paths that begin with `prefix` on to another web server. "*": all that do not begin
/// with this server's own prefix. For connections from now on.
void SetWebForward(std::string_view prefix, std::string_view host, int port);
/// Ends all connections; no resource is in use afterwards.
void StopWebServer();

/// The port listened on, also when the system chose it; 0 when the server does not run.
[[nodiscard]] int WebServerPort();
