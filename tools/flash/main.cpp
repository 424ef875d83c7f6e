// TarnFlash writes an S-record file into a legacy unit on the CAN bus. The operator program starts it, counts
// each character of its output as one percent, and takes its exit code as the result.

#include <csignal>
#include <iostream>

#include "platform/processes/program.h"
#include "tools/flash/download.h"

namespace {

constexpr const char* version = "2.0.0";

std::unique_ptr<plat::CanPort> OpenInterface() {
  std::string error;
  return plat::CanPort::open(error);
}

}  // namespace

int main() {
  // The board gets all of its firmware even when nobody reads the dots any more.
  std::signal(SIGPIPE, SIG_IGN);

  const FlashOptions options = FlashOptions::Parse(plat::program_arguments());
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
