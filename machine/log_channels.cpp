/*
 * Registers each log channel at its first use and keeps its number.
 */
#include "machine/log_channels.h"

int ControlLog() {
  static const int channel = TWFlogger::RegisterChannel("Control");
  return channel;
}

int AutomatLog() {
  static const int channel = TWFlogger::RegisterChannel("Automat");
  return channel;
}
