// A machine's program with one board behind gateway 1, whose first output it keeps on until it is killed.

#include <cstdio>

#include "frameworklib/automation/board.h"
#include "platform/clock.h"
#include "support/test_app.h"

int main() {
  TestApp app;
  BoardDriver driver("Belt", "tarn_iob:1->can0:7");
  driver.output.Store(1);
  if (!TheBus.Connect({})) return 1;
  std::puts("ready");
  std::fflush(stdout);
  while (true) {
    TheBus.ReceivePDOs();
    TheBus.TransmitPDOs();
    plat::sleep_ms(5);
  }
}
