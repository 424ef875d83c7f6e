#include "frameworklib/ui/window/display.h"

#include <gtest/gtest.h>
#include <signal.h>

#include <QByteArray>

#include "platform/processes/program.h"

TEST(Display, LeavesARequestToEndToTheProgram) {
  const QByteArray chosen = qgetenv("QT_QPA_PLATFORM");
  // Without a frame buffer it has no screen, but takes the signals all the same.
  qputenv("QT_QPA_PLATFORM", "linuxfb");
  // Without input devices, as Qt never frees what it keeps of them.
  qputenv("QT_QPA_FB_DISABLE_INPUT", "1");
  plat::Event& asked = plat::termination_request();
  {
    const TWFdisplay display;
    raise(SIGTERM);
  }
  EXPECT_TRUE(asked.is_set());
  asked.reset();
  chosen.isNull() ? qunsetenv("QT_QPA_PLATFORM") : qputenv("QT_QPA_PLATFORM", chosen);
}
