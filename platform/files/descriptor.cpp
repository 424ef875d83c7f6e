/*
 * Gives an owned descriptor back to the system.
 */
#include "platform/files/descriptor.h"

#include <unistd.h>

namespace plat {

void Descriptor::close() {
  // `fd_` becomes -1 first, so a repeated call does nothing.
  if (fd_ >= 0) ::close(std::exchange(fd_, -1));
}

}  // namespace plat
