#include "app/efw_app.h"
#include "platform/process.h"

int main() {
  plat::Event& termination = plat::termination_request();
  plat::adopt_children();

  // All that must exist before the program starts up, in the order in which it is built.
  static EfwApp application(termination);

  application.InitInstance();
}
