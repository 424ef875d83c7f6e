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
  /// What one job has used of the ink.
  explicit InkFigures(const PrintJobRecord::Ink& ink);

  void Add(const InkFigures& more);
  /// Writes the objects "Cleanings" and "Usage", as other programs read them.
  void Write(TWFhttpresource& reply) const;

  std::array<std::int64_t, cleaningKindCount> cleanings{};
  double toPrint = 0, toClean = 0;  ///< ml
};
