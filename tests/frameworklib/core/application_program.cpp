// The smallest application, for the tests of its start and end:
//   application_program -exit=CODE [SWITCH...]
// With "-unwritable" its parameters cannot be saved at the end.
// Its first run ends with that code, the run after a restart with 7. Each run adds a line to the file "runs".

#include <cstdlib>
#include <fstream>

#include "frameworklib/core/app.h"
#include "frameworklib/core/log/logger.h"
#include "platform/clock.h"
#include "platform/files/files.h"

namespace {

struct Program final : TWFapp {
  int Run() override {
    const bool isFirst = !plat::file_exists("runs");
    TWFlogger::Instance().OpenLogFile(false);
    InitParameters();
    return isFirst ? std::atoi(commandLine.values["exit"].c_str()) : 7;
  }

  /// Outlasts Run.
  void BootThread() override {
    TWFparm::Load();
    adminsLogoutTimer.fetch_add(1);
    plat::sleep_ms(1000);
    std::ofstream("runs", std::ios::app)
        << "timer " << adminsLogoutTimer << " no_auto " << noAutomation << " debug_auto " << debugAutomation
        << " plc " << plcSimulation << " report " << engineReport << " vave " << vaveMode << " data "
        << dataFolder << " error " << ERR_Describe(905, 0, 0, 0, "B").text << "\n";
    if (commandLine.Contains("-unwritable") && plat::remove_file("TWF.par") && plat::make_folder("TWF.par")) {
      adminsLogoutTimer.fetch_add(1);
    }
  }
};

}  // namespace

int main() {
  const plat::TestClock tenTimesAsFast({1'700'000'000, 0}, 10);
  Program program;
  program.InitInstance();
}
