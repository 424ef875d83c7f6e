#include "pages/frame/test_print_commands.h"

#include "pages/kit/operator_page.h"
#include "printing/print_modes.h"
#include "printing/test_prints.h"

void DrawTest(CommandCall call) {
  PRINT_TestDraw(call.id);
}

void TakeTestPrintMode() {
  PRINT_InitPrintModes();
  Redisplay();
}
