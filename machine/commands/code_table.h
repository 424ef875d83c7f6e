#pragma once

#include <algorithm>
#include <cstddef>
#include <iterator>

#include "machine/plotter.h"

// What the table of the status codes and that of the outputs share.

template <class Row>
struct CodePlace {
  const Row* row = nullptr;  ///< null for a number that is no code
  int ink = 0;
};

/// Each row has `count` codes from its `code` on. The rows are sorted by it.
template <class Row, std::size_t size, class Code>
[[nodiscard]] CodePlace<Row> FindCode(const Row (&rows)[size], Code code) {
  const Row* const next = std::ranges::upper_bound(rows, code, {}, &Row::code);
  if (next == rows) return {};
  const Row& row = *std::prev(next);
  const int ink = static_cast<int>(code) - static_cast<int>(row.code);
  return {ink < row.count ? &row : nullptr, ink};
}

/// The ink whose three pressure valves serve this one.
[[nodiscard]] inline int PressureValvesOf(int ink) {
  return ThePlotter->ink.commonValves != 0 ? 0 : ink;
}
