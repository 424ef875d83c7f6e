#pragma once

// These functions start and stop the program's web server. Any thread may call them but the automation cycle
// and the threads of the web server itself.

/// The TCP port at which browsers reach the program.
inline constexpr int webPort = 80;

/// Starts the web server, unless it runs already. On the panel computer first gives the data port its address
/// from the parameters. The data port is the network adapter for browsers and other programs. NETW_Start is
/// also to be called when these parameters have changed. Returns false when the server can't use its port.
bool NETW_Start();
/// Stops the web server and ends all its connections.
void NETW_Stop();
