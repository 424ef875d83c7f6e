#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "model/records/print_job_record.h"
#include "printing/print_modes.h"

// What is to be printed, and the ways and speeds that follow from it on this machine. Any thread.

struct PrintOrder {
  enum class Kind {
    production,
    testPrint,
    connectionTest,  ///< only sends its swathes: no motion, no record
  };

  std::string name;
  Kind kind = Kind::production;
  PrintMode mode = {};
  PrintJobRecord::Direction direction = PrintJobRecord::Direction::bidirectional;
  int dotSize = 1;               ///< 1 to 3
  std::uint8_t colours = 0;      ///< a bit for each ink channel that prints
  double width = 0, length = 0;  ///< mm
  /// In place of the length.
  std::optional<int> swathes = {};
  /// mm, in place of what the active rows cover.
  std::optional<double> advance = {};
};

struct JobPlan {
  double width = 0, length = 0, advance = 0;  ///< mm
  int swathes = 0;
  bool isBidirectional = false;

  std::int32_t startX = 0, endX = 0;  ///< counts: the ends of a pass
  double passLength = 0;              ///< mm
  /// In the drive's units. The way back of a unidirectional job has the return speed.
  std::int32_t forwardSpeed = 0, reverseSpeed = 0;
  double swatheSeconds = 0;  ///< that the carriage is expected to take for one swathe
};

/// Reads the parameters and changes nothing.
[[nodiscard]] JobPlan PlanJob(const PrintOrder& order);

/// mm that the belt moves for that advance, with the media profile's compensation as it stands now.
[[nodiscard]] double CompensatedAdvance(double advance);
