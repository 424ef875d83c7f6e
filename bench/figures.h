#pragma once

#include <fmt/format.h>

#include <algorithm>
#include <string_view>
#include <vector>

/// How a benchmark states its results. scripts/bench makes its table of lines in this form:
///     WHAT: FIGURE UNIT (LIMIT[; REMARK])[ MISSED]

struct Limit {
  enum Kind { none, under, atMost, atLeast } kind = none;
  double value = 0;

  [[nodiscard]] bool IsKeptBy(double figure) const {
    switch (kind) {
      case under:
        return figure < value;
      case atMost:
        return figure <= value;
      case atLeast:
        return figure >= value;
      default:
        return true;
    }
  }
};

inline void Report(std::string_view what, double figure, std::string_view unit, Limit limit = {},
                   std::string_view remark = {}) {
  constexpr const char* words[] = {"no limit", "under", "at most", "at least"};
  fmt::print("{}: {:.4g} {} ({}", what, figure, unit, words[limit.kind]);
  if (limit.kind != Limit::none) fmt::print(" {:.4g}", limit.value);
  if (!remark.empty()) fmt::print("; {}", remark);
  fmt::print("){}\n", limit.IsKeptBy(figure) ? "" : " MISSED");
}

/// A figure in times its yardstick's, which is in the same unit.
inline void ReportRatio(std::string_view what, double figure, std::string_view yardstickName,
                        double yardstick, std::string_view unit, Limit limit = {}) {
  Report(what, figure / yardstick, "times", limit,
         fmt::format("{:.4g} {} beside {:.4g} of {}", figure, unit, yardstick, yardstickName));
}

/// The value that this part of all, from 0 to 1, does not exceed. Sorts them.
template <class Value>
[[nodiscard]] double Quantile(std::vector<Value>& values, double part) {
  std::ranges::sort(values);
  return static_cast<double>(
      values.at(static_cast<std::size_t>(part * static_cast<double>(values.size() - 1))));
}
