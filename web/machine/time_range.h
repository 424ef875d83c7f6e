#pragma once

#include <span>
#include <string>

#include "frameworklib/http/resource.h"

// The field by which the reader of a list chooses its period.

/// The request's choice among `count` periods; `otherwise` when it has none of them.
[[nodiscard]] int ChosenTimeRange(const TWFhttpRequest& request, std::size_t count, int otherwise);
/// Writes the field, whose change submits its form. The labels are not escaped, so they have to be constants.
void WriteTimeRangeField(TWFhttpresource& page, std::span<const std::string> labels, int chosen);
