// The flash tool TarnFlash writes new firmware into a legacy unit on the CAN bus. The firmware comes from an
// S-record file, which holds it as text. The main program starts the tool, counts each character of its
// output as one percent, and takes its exit code as the result.

#include <csignal>
#include <iostream>

#include "platform/processes/program.h"
#include "tools/flash/download.h"

namespace {

constexpr const char* version = "2.0.0";

/// Opens the CAN interface that the setting `can` names. Returns null when that fails.
std::unique_ptr<plat::CanPort> OpenInterface() {
  std::string error;
  return plat::CanPort::open(error);
}

}  // namespace

int main() {
  // When the main program has ended, nobody reads the dots any more. Without this line the next dot would
  // then end the tool, and the board would be left with half of its firmware.
  std::signal(SIGPIPE, SIG_IGN);

  const FlashOptions options = FlashOptions::Parse(plat::program_arguments());
  // The main program counts each character of this output as one percent, but it never passes "-log".
  if (options.log) std::cout << "TarnFlash Version: " << version << std::endl;

  std::ostream nowhere(nullptr);
  const FlashResult result =
      FlashDownload(options, OpenInterface, std::cout, options.log ? std::cerr : nowhere).Run();
  const int code = static_cast<int>(result);

  if (options.log) {
    std::cerr << "Error code " << code << ": " << flashResultTexts[static_cast<std::size_t>(code)] << '\n';
    std::cout << "Press a key to exit." << std::endl;
    std::cin.get();
  }
  return code;
}
