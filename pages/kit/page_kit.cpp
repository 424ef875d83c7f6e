/*
 * Walks a page's constant tables, first to declare controls on the target page, later to write
 * states and texts into their widgets. Nothing is kept between calls, so conditions, counts and
 * values are asked for anew each time. A status or read-out row reaches its control only by the
 * id, which must match the declared one.
 */
#include "pages/kit/page_kit.h"

#include <fmt/format.h>

#include <ranges>
#include <string>
#include <string_view>
#include <vector>

#include "platform/number.h"

namespace {

std::vector<std::string> Captions(const char* caption, bool oneForEach) {
  if (!oneForEach) return {caption};
  std::vector<std::string> captions;
  // An empty part is kept, so "A||C" gives three captions and "C" stays the third.
  for (const auto& part : std::views::split(std::string_view(caption), '|')) {
    captions.emplace_back(part.begin(), part.end());
  }
  return captions;
}

int Count(const PageRun& run) {
  return run.count ? run.count() : 1;
}

}  // namespace

void DeclareTable(TWFpage& target, std::span<const PageControl> table, double down) {
  for (const PageControl& row : table) {
    if (row.when && !row.when()) continue;
    const auto& [x, y, width, height] = row.place;
    const std::vector<std::string> captions = Captions(row.face.caption, row.run.count != nullptr);
    for (int i = 0; i < Count(row.rows); ++i) {
      // Copy `i` starts at `row.id + 8 * i`: id 100 gives 116 for the third copy. A run of more
      // than `headColumns` controls would reach into the next copy's ids.
      target.AddControls({.id = row.id + i * headColumns,
                          .name = row.name,
                          .captions = captions,
                          .icon = row.face.icon,
                          .style = row.style,
                          .x = x + i * row.rows.stepX,
                          .y = y + down + i * row.rows.stepY,
                          .width = width,
                          .height = height,
                          .count = Count(row.run),
                          .stepX = row.run.stepX,
                          .stepY = row.run.stepY});
    }
  }
}

void ShowStatus(TWFpage& page, std::span<const PageStatus> table, int (*status)(int code)) {
  for (const PageStatus& row : table) {
    for (int id = row.ids.first; id <= row.ids.last; ++id) {
      // The code advances with the id: for ids 40 to 42 and code 7, control 42 shows `status(9)`.
      page.GetWidget(id).SetState(status(row.code + id - row.ids.first));
    }
  }
}

void ShowReadOuts(TWFpage& page, std::span<const PageReadOut> table) {
  for (const PageReadOut& row : table) {
    for (int id = row.ids.first; id <= row.ids.last; ++id) {
      TWFwidget& widget = page.GetWidget(id);
      const double value = row.value(id - row.ids.first);
      if (fmt::string_view(row.format).size() == 0) {
        // Converting a double beyond the range of int would be undefined, hence the clamp.
        widget.SetState(plat::clamp_to_integer<int>(value));
      } else {
        widget.ShowText(fmt::format(row.format, double{value}));
      }
    }
  }
}
