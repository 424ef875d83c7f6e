#pragma once

#include "frameworklib/core/exchange/share.h"
#include "platform/threads/wait.h"

/// The boot thread's work: brings the program from an empty panel to a machine that waits for its homing, and
/// from then on saves, every minute, what a power cut would lose.
class Boot {
 public:
  /// The thread's body. Returns after CallOff, or when an update has asked the panel to end.
  void Run();
  /// Gives up the steps that are left, and a machine's start that is under way. Any thread.
  void CallOff();
  /// Ends the web server and the exchange with other programs. To be called when the thread has ended.
  void StopServers();

 private:
  void StartMachine();

  plat::Event calledOff_{plat::Event::Reset::manual};
  TWFshare exchange_;
};

/// Reads the parameters' files and takes their language. Any thread but the cycle.
void LoadParameters();
