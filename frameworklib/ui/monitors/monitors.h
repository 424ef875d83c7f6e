#pragma once

#include "frameworklib/ui/monitors/auto_monitor.h"
#include "frameworklib/ui/monitors/gateway_monitor.h"
#include "frameworklib/ui/monitors/phase_monitor.h"

/// The monitors that the panel's keys and the log window's buttons open. The program makes one set at its
/// start. GUI thread.
class TWFmonitors {
 public:
  TWFmonitors();
  ~TWFmonitors();

  enum class Kind { automation, phases, gateways };
  /// Opens or closes the monitor; does nothing in a program without monitors.
  static void Toggle(Kind kind);

  TWFphaseMonitor phases;
  TWFautoMonitor automation;
  TWFgatewayMonitor gateways;
};
