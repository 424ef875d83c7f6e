#pragma once

#include <cstdint>

#include "platform/shared.h"

/// The warnings that an operator may choose to ignore, one bit for each. Machine control sets them when it
/// starts, each login on the panel sets them anew.
extern plat::Shared<std::uint32_t> IgnorableWarnings;
