#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "support/test_program.h"

/// Whether the plant's axes move, or anything that has to move before they can set out.
class PlantWatch {
 public:
  enum Side { carriage, web };  ///< with all that belongs to it

  explicit PlantWatch(const TestProgram& program);

  /// Again and again, while time passes.
  void Look();
  /// In ms.
  [[nodiscard]] std::int64_t StandsSince(Side side) const { return movedAt_[side]; }

 private:
  struct Part {
    const char* name;
    Side side;
    double place = 0;
  };

  const TestProgram& program_;
  std::vector<Part> parts_;
  std::array<std::int64_t, 2> movedAt_{};
  std::int64_t lookedAt_ = 0;
};
