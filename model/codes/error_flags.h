#pragma once

#include "frameworklib/core/error_flags.h"

/// The drives are powered down for it, and commands fail until its box is closed. Not so for a filtered
/// error or a notice, nor for those of the accounts, whose codes are negative.
[[nodiscard]] inline bool StopsMachine(const TWFerrorEvent& error) {
  return error.code >= 0 && (error.flags & (errorFiltered | errorNotice)) == 0;
}
