#include "frameworklib/http/body.h"

namespace {

/// The memory that the bodies of all requests together may take: 256 MiB.
constinit TWFhttpRoom roomForBodies(256 << 20);

}  // namespace

std::unique_ptr<TWFhttpBody> TWFhttpBody::Make(std::size_t size, std::size_t copies, bool hasLogin) {
  auto share = roomForBodies.Take(size * copies, hasLogin);
  return share ? std::make_unique<TWFhttpBody>(std::move(*share)) : nullptr;
}
