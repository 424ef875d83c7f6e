#pragma once

#include "frameworklib/ui/monitors/auto_monitor.h"
#include "frameworklib/ui/monitors/gateway_monitor.h"
#include "frameworklib/ui/monitors/phase_monitor.h"

/// The three monitors that a service engineer opens by the panel's keys F1 to F3 or by buttons of the log
/// window. The program makes one object of this class at its start. Only the GUI thread may use it.
class TWFmonitors {
 public:
  TWFmonitors();
  ~TWFmonitors();

  enum class Kind { automation, phases, gateways };
  /// Opens the monitor, or closes it when it is open. Does nothing when the program has made no monitors.
  static void Toggle(Kind kind);

  TWFphaseMonitor phases;
  TWFautoMonitor automation;
  TWFgatewayMonitor gateways;
};
