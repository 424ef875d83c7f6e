/*
 * Defines the shared warning bits, which are constant-initialized before dynamic initializers run.
 */
#include "model/warnings.h"

constinit plat::Shared<std::uint32_t> IgnorableWarnings;
