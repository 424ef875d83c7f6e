#include "corelib/writefilter/iwritefilter.h"

#include <fmt/format.h>

namespace tw::writefilter {

void throw_on_error(unsigned error, const std::string& what) {
  if (error != 0) throw WriteFilterException(fmt::format("{} (error code = 0x{:x})", what, error));
}

}  // namespace tw::writefilter
