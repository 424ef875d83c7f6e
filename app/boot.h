#pragma once

#include <string>
#include <vector>

#include "frameworklib/core/exchange/share.h"
#include "platform/threads/wait.h"

/// Does the work of the boot thread. First it brings the program up, until the machine waits to be homed.
/// From then on it saves once a minute what a power cut would lose, such as the counters.
class Boot {
 public:
  /// The body of the boot thread. Returns after CallOff. Also returns, and ends the panel, when an update of
  /// the dryer's program has to be installed.
  void Run();
  /// Tells Run to end soon. A machine that is not started yet stays so, and a start that is under way gives
  /// up waiting for devices. Any thread may call.
  void CallOff();
  /// Ends the web server and the exchange with other programs. To be called when the boot thread has ended,
  /// because that thread starts both.
  void StopServers();

 private:
  void StartMachine();

  plat::Event calledOff_{plat::Event::Reset::manual};
  TWFshare exchange_;  ///< gives the machine's other programs the variables that they follow
};

/// Loads the parameters from their files. Then makes the lists anew from which the operator chooses print
/// modes and rows of heads, because these lists depend on the parameters. Also switches to the language that
/// the parameters name. Any thread may call but the automation cycle, because the call reads files. After a
/// restore, `restored` names the files that it has replaced, and only these are loaded. Somebody may have
/// changed a parameter of another file meanwhile, and that change must not be lost.
void LoadParameters(const std::vector<std::string>* restored = nullptr);
