#pragma once

#include "frameworklib/core/error_flags.h"

/// Returns true for an error that stops the machine: the drives are powered down, and commands fail until the
/// error's box is closed. The machine goes on after a notice, and only enters local mode after an error with
/// the flag errorFiltered. The errors of the accounts, whose codes are negative, do not stop it either.
[[nodiscard]] inline bool StopsMachine(const TWFerrorEvent& error) {
  return error.code >= 0 && (error.flags & (errorFiltered | errorNotice)) == 0;
}
