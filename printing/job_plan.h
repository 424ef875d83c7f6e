#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "model/records/print_job_record.h"
#include "printing/print_modes.h"

// A PrintOrder says what is to be printed. PlanJob works out how far and how fast carriage and media have to
// move for that on this machine. Any thread may call the functions.

/// What is to be printed.
struct PrintOrder {
  enum class Kind {
    production,      ///< a print whose data come from outside
    testPrint,       ///< a print that the machine makes by itself
    connectionTest,  ///< swathes are sent to the heads, but nothing moves and no record is kept
  };

  std::string name;
  Kind kind = Kind::production;
  PrintMode mode = {};
  PrintJobRecord::Direction direction = PrintJobRecord::Direction::bidirectional;
  int dotSize = 1;               ///< 1 (small) to 3 (large)
  std::uint8_t colours = 0;      ///< a bit for each ink channel that prints
  double width = 0, length = 0;  ///< the size of the print in mm
  /// How many swathes are printed. Without a value here the number follows from `length`.
  std::optional<int> swathes = {};
  /// How far the media moves on after each swathe, in mm. Without a value here this is the height that the
  /// active rows of heads print in one pass.
  std::optional<double> advance = {};
};

/// How the machine carries out an order.
struct JobPlan {
  /// All in mm: the size of the print, and how far the media moves on after each swathe.
  double width = 0, length = 0, advance = 0;
  int swathes = 0;
  bool isBidirectional = false;

  /// The positions of the carriage at the two ends of a pass, in encoder counts.
  std::int32_t startX = 0, endX = 0;
  double passLength = 0;  ///< the distance between these two positions in mm
  /// The speeds of the carriage from `startX` to `endX` and back, in the unit of its drive. A unidirectional
  /// job prints nothing on the way back, which therefore has a speed of its own.
  std::int32_t forwardSpeed = 0, reverseSpeed = 0;
  /// How long the carriage is expected to take for one swathe. This includes the way back of a unidirectional
  /// job.
  double swatheSeconds = 0;
};

/// Works out the plan for an order from the machine's present parameters. Changes nothing.
[[nodiscard]] JobPlan PlanJob(const PrintOrder& order);

/// Returns how far the belt has to move for an advance of `advance` mm, also in mm. The two differ by the
/// feeding compensation of the media profile, which the operator can change during a job.
[[nodiscard]] double CompensatedAdvance(double advance);
