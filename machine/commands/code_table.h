#pragma once

#include <algorithm>
#include <cstddef>
#include <iterator>

#include "machine/plotter.h"

// Finds the row of a code in a table of codes, for the tables of the status codes (status.cpp) and of the
// outputs (outputs.cpp).

/// The place of a code in its table.
template <class Row>
struct CodePlace {
  const Row* row = nullptr;  ///< null for a number that is no code
  int ink = 0;  ///< the ink that the code concerns, from 0; also 0 when the code concerns no single ink
};

/// Returns the place of `code` in the table `rows`. A row stands for `count` consecutive codes from its
/// `code` on: one code, or one for each ink. The rows have to be sorted by their codes.
template <class Row, std::size_t size, class Code>
[[nodiscard]] CodePlace<Row> FindCode(const Row (&rows)[size], Code code) {
  const Row* const next = std::ranges::upper_bound(rows, code, {}, &Row::code);
  if (next == rows) return {};
  const Row& row = *std::prev(next);
  const int ink = static_cast<int>(code) - static_cast<int>(row.code);
  return {ink < row.count ? &row : nullptr, ink};
}

/// Returns the ink whose three pressure valves serve `ink`: the first ink when all share its valves.
[[nodiscard]] inline int PressureValvesOf(int ink) {
  return ThePlotter->ink.commonValves != 0 ? 0 : ink;
}
