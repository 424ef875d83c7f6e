#include "frameworklib/ui/monitors/chart.h"

#include <fmt/format.h>

#include <algorithm>

#include "platform/number.h"

namespace {

/// The indices of the title buttons that ChartButtons returns.
constexpr int runButton = 1, firstZoomButton = 2, firstPeriodButton = 6;
/// The percent values that the upper edge of the plot can have.
constexpr std::array zooms = {100, 50, 25, 12};

constexpr TWFcolour plotGround = 0x646464, scaleText = 0xC0C0C0, switchedOff = 0x373737;

}  // namespace

TWFchart::TWFchart(TWFsize plot, const Periods& periods, int period)
    : plot_(plot), period_(period), periods_(periods) {}

std::vector<HUDwnd::TitleButton> TWFchart::ChartButtons() const {
  std::vector<TitleButton> buttons = {{"LOG"}, {"RUN", isRunning_}};
  // A zoom is labelled with the factor by which it enlarges the curves.
  for (const int zoom : zooms) buttons.push_back({fmt::format("x{}", 100 / zoom), zoom == zoom_});
  for (const int ms : periods_) {
    buttons.push_back({ms < 1000 ? fmt::format("{}ms", ms) : fmt::format("{}s", ms / 1000), ms == period_});
  }
  return buttons;
}

void TWFchart::OnTitleButton(int index) {
  // The first button, "LOG", has the index 0. In a chart it has no function, so a press on it changes
  // nothing.
  if (index >= firstPeriodButton) {
    period_ = periods_.at(index - firstPeriodButton);
  } else if (index >= firstZoomButton) {
    zoom_ = zooms[index - firstZoomButton];
  } else if (index == runButton) {
    isRunning_ = !isRunning_;
  }
}

void TWFchart::DrawLegendBox(TWFdc& dc, int row, std::optional<TWFcolour> colour) {
  Fill(dc, {5, RowTop(row) + 2, 15, RowTop(row) + 12}, colour.value_or(switchedOff));
}

void TWFchart::DrawLegendValue(TWFdc& dc, int row, std::string_view text) {
  DrawCell(dc, text, 55, 130, row, DT_RIGHT);
}

int TWFchart::YOf(double percent) const {
  // Values beyond the plot are drawn at most this many pixels from its middle. Without this limit the
  // subtraction at the end of this function could overflow. The limit lies so far outside the plot that it
  // hardly changes the slope of the line towards such a value.
  constexpr int farthest = 10'000;
  // The plot shows the values from -`zoom_` to `zoom_` percent. `pixelsFor200` is the height that the values
  // from -100 to 100 percent would take at this zoom. Only at a zoom of 100 is that the plot's own height.
  const int pixelsFor200 = plot_.height * 100 / zoom_;
  const int above = plat::clamp_to_integer<int>(percent * pixelsFor200 / 200);
  return plot_.height / 2 - std::clamp(above, -farthest, farthest);
}

void TWFchart::FillPlot(TWFdc& dc, const TWFrect& rect, TWFcolour colour) const {
  // The rectangle ends at the edges of the plot, and leaves the scale's numbers free.
  Fill(dc,
       {plotLeft + std::max(rect.left, scaleWidth), plotTop + std::max(rect.top, 0),
        plotLeft + std::min(rect.right, plot_.width), plotTop + std::min(rect.bottom, plot_.height)},
       colour);
}

void TWFchart::DrawScale(TWFdc& dc) const {
  // Half the height of a number of the scale, and how far a number may stand out of the plot. Both are in
  // pixels.
  constexpr int halfText = 6, overhang = 2;
  Fill(dc, {plotLeft, plotTop, plotLeft + plot_.width, plotTop + plot_.height}, plotGround);
  dc.SelectFont(SmallFont());
  dc.SetTextColor(scaleText);
  for (int percent = 100; percent >= -100; percent -= 10) {
    const int y = YOf(percent);
    if (y < 0 || y > plot_.height) continue;
    FillPlot(dc, {0, y, plot_.width, y + 1}, grey);
    // The middle of a number stands at the height of the number's line. Only the numbers at the plot's upper
    // and lower edge are moved inwards.
    const int top = plotTop + std::clamp(y - halfText, -overhang, plot_.height - 2 * halfText + overhang);
    dc.DrawText(std::to_string(percent), {plotLeft, top, plotLeft + scaleWidth - 1, top + 2 * halfText},
                DT_RIGHT | DT_SINGLELINE | DT_VCENTER);
  }
  dc.SetTextColor(white);  // for the legend, which the caller draws next
}

void TWFchart::DrawMark(TWFdc& dc, int x, TWFcolour colour) const {
  FillPlot(dc, {x, 0, x + 1, plot_.height}, colour);
}

void TWFchart::DrawCurve(TWFdc& dc, std::span<const TWFpoint> points, TWFcolour colour) const {
  // Only the ends of a level stretch are kept, so the stretch is drawn as one line. If it were drawn from
  // pixel to pixel, the smoothing of lines would leave it pale.
  std::vector<TWFpoint> corners;
  for (std::size_t i = 0; i < points.size(); ++i) {
    const auto [x, y] = points[i];
    const bool isWithinLevel = i > 0 && i + 1 < points.size() && points[i - 1].y == y && points[i + 1].y == y;
    if (!isWithinLevel) corners.push_back({plotLeft + x, plotTop + y});
  }
  dc.SetClip(plotLeft + scaleWidth, plotTop, plot_.width - scaleWidth, plot_.height, TWFdc::set);
  dc.DrawPolyline(corners, {colour});
  dc.SetClip(0, 0, 0, 0, TWFdc::set);  // drawing is no longer limited to the plot
}
