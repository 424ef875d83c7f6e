#pragma once

#include <span>
#include <string>

#include "frameworklib/http/resource.h"

// The field by which the reader of a list chooses its period.

/// The request's choice among so many; `otherwise` when it has none of them.
[[nodiscard]] int ChosenTimeRange(const TWFhttpRequest& request, std::size_t count, int otherwise);
/// A change submits its form. The labels are constants.
void WriteTimeRangeField(TWFhttpresource& page, std::span<const std::string> labels, int chosen);
