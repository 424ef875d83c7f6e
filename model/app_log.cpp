/*
 * Registers the log channel on the first call, once even when threads race.
 */
#include "model/app_log.h"

#include "frameworklib/core/log/logger.h"

int MainAppLog() {
  static const int channel = TWFlogger::RegisterChannel("MainApp");
  return channel;
}
