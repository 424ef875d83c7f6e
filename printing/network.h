#pragma once

// The program's side of the network over which jobs and browsers come. Any thread but the cycle and the web
// server's own.

inline constexpr int webPort = 80;

/// On the panel computer gives the data port its address; then starts the web server, unless that runs. Call
/// it again after a change of the network's parameters. False when the server's port can't be had.
bool NETW_Start();
/// Ends all connections.
void NETW_Stop();
