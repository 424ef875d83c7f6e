#pragma once

#include <array>
#include <cstdint>

#include "frameworklib/http/resource.h"
#include "model/records/counters.h"
#include "model/records/print_job_record.h"

/// How much ink was used, and in how many cleanings. The figures are those of a single ink, or the sum of
/// several.
struct InkFigures {
  InkFigures() = default;
  /// The figures of an ink since it was first loaded.
  explicit InkFigures(const InkUsageEntry& ink);
  /// The figures of an ink in one print job.
  explicit InkFigures(const PrintJobRecord::Ink& ink);

  void Add(const InkFigures& more);
  /// Writes the figures as the objects "Cleanings" (how many there were of each kind) and "Usage" (the ink
  /// in ml), which other programs read.
  void Write(TWFhttpresource& reply) const;

  /// The number of soft, normal and strong cleanings.
  std::array<std::int64_t, cleaningKindCount> cleanings{};
  double toPrint = 0, toClean = 0;  ///< how much ink printing and cleaning have used, in ml
};
