#include "model/installers.h"

#include <cstdint>
#include <limits>

#include "frameworklib/core/log/logger.h"
#include "frameworklib/core/socket.h"
#include "frameworklib/core/write_filter.h"
#include "platform/files/files.h"

namespace {

/// Where a package waits for its installer.
std::string HandOverPath() {
  return std::string(updatesFolder) + "fw_update.pkg";
}

}  // namespace

bool HandOverPackage(const std::string& path) {
  const std::string target = HandOverPath();
  if (plat::make_folder(updatesFolder) && plat::copy_file(path, target) && WriteFilter_CommitFile(target)) {
    TWFlogger::Printf(0, "Ending with 1, so that whoever started the program installs %s", target.c_str());
    return true;
  }
  TWFlogger::Printf(0, "Cannot copy %s to %s", path.c_str(), target.c_str());
  return false;
}

bool TakeBackPackage(const std::string& path) {
  const std::string target = HandOverPath();
  const auto copy = plat::read_file(target);
  if (!copy || copy != plat::read_file(path) || !plat::remove_file(target)) return false;
  WriteFilter_CommitFile(target);  // otherwise a write-protected disk has the copy again after a restart
  TWFlogger::Printf(0, "Nobody has installed %s", path.c_str());
  return true;
}

NavigoTransfer SendPackageToNavigo(const std::string& path) {
  constexpr int port = 9102, connectSeconds = 3, silenceMs = 60'000;
  constexpr char header[16] = "nv_update";  // the rest of the 16 bytes is zero

  // The unit learns the package's size as a number of 32 bits, so a larger package can't be sent.
  const auto content = plat::read_file(path, std::numeric_limits<std::int32_t>::max());
  if (!content) return NavigoTransfer::fileUnreadable;
  TWFsocket unit;
  // `openChannel` would give this connection a channel of its own in the log.
  if (!unit.Connect("Navigo", "4.1.1.12", port, connectSeconds, /*openChannel=*/false))
    return NavigoTransfer::unitUnreachable;
  unit.SetSendTimeout(silenceMs);
  unit.SetReceiveTimeout(silenceMs);

  // The unit answers with one byte when it has the whole package. Any value will do.
  std::byte reply[1];
  const bool isTaken = unit.WriteText({header, sizeof header}) &&
                       unit.WriteInt(static_cast<int>(content->size()), sizeof(std::int32_t)) &&
                       unit.WriteText(*content) && unit.Read(reply, /*exact=*/true) > 0;
  return isTaken ? NavigoTransfer::done : NavigoTransfer::brokenOff;
}
