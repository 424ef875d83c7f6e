#pragma once

#include <array>
#include <cstdint>

#include "frameworklib/http/resource.h"
#include "model/records/counters.h"
#include "model/records/print_job_record.h"

/// What was used of one ink, or of several together.
struct InkFigures {
  InkFigures() = default;
  explicit InkFigures(const InkUsageEntry& ink);
  /// In one job.
  explicit InkFigures(const PrintJobRecord::Ink& ink);

  void Add(const InkFigures& more);
  /// As other programs read it: the objects "Cleanings" and "Usage".
  void Write(TWFhttpresource& reply) const;

  std::array<std::int64_t, cleaningKindCount> cleanings{};
  double toPrint = 0, toClean = 0;  ///< ml
};
