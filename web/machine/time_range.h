#pragma once

#include <span>
#include <string>

#include "frameworklib/http/resource.h"

// These functions are for the field "Time range" of a page, by which the reader chooses the period that a
// list covers. The periods are numbered from 0.

/// Returns the number of the period that the request asks for. Returns `otherwise` when the request names
/// none of the `count` periods.
[[nodiscard]] int ChosenTimeRange(const TWFhttpRequest& request, std::size_t count, int otherwise);
/// Writes the field "Time range". `labels` are the names of the periods, and `chosen` is the number of the
/// period that the page shows now. When the reader chooses another period, the browser sends the form that
/// the field is in. The labels are not escaped, so they have to be constants.
void WriteTimeRangeField(TWFhttpresource& page, std::span<const std::string> labels, int chosen);
