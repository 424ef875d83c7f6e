#pragma once

#include <array>
#include <optional>
#include <span>
#include <vector>

#include "frameworklib/ui/monitors/hud_wnd.h"

/// The base of the windows that draw curves: the graph, and the monitor of a PID controller. At the left
/// stands a legend with the present values, and at the right the plot. The curves' values are in percent, and
/// 0 lies in the middle of the plot.
class TWFchart : public HUDwnd {
 public:
  /// The greatest number of curves.
  static constexpr int traceCount = 8;
  /// The plot's upper left corner in the window. The scale's numbers take `scaleWidth` at the left edge of
  /// the plot. All three are in pixels.
  static constexpr int plotLeft = 140, plotTop = firstRowTop, scaleWidth = 20;

 protected:
  /// The times between two samples from which the operator can choose, in ms.
  using Periods = std::array<int, 6>;
  /// `plot` is the plot's size in pixels, and `period` the period that is chosen at first.
  TWFchart(TWFsize plot, const Periods& periods, int period);

  /// Returns the title buttons that every chart has: "LOG", "RUN", the zooms and the periods. In a chart
  /// "LOG" has no function and is never lit. A window may add more buttons behind these, and then answers
  /// them itself.
  [[nodiscard]] std::vector<TitleButton> ChartButtons() const;
  static constexpr int chartButtonCount = 12;  ///< how many buttons ChartButtons returns
  /// Answers a press on one of the buttons that ChartButtons returns. A window must not pass on a press on a
  /// button of its own.
  void OnTitleButton(int index) override;

  // These draw the box and the value in a row of the legend. The box has the colour of the row's curve.
  // Without a colour the box is dark, which tells that the curve is switched off.
  static void DrawLegendBox(TWFdc& dc, int row, std::optional<TWFcolour> colour);
  static void DrawLegendValue(TWFdc& dc, int row, std::string_view text);

  // These functions are for drawing into the plot. All places are in pixels from the plot's upper left
  // corner. What lies outside the plot is cut off.
  /// Returns the y at which a value in percent is drawn. The y can lie outside the plot.
  [[nodiscard]] int YOf(double percent) const;
  /// Draws the plot's ground, and a level line with its number for every 10 percent.
  void DrawScale(TWFdc& dc) const;
  /// Draws an upright line at `x`, over the plot's whole height.
  void DrawMark(TWFdc& dc, int x, TWFcolour colour) const;
  /// Draws a curve through the points. Each point is a place in the plot.
  void DrawCurve(TWFdc& dc, std::span<const TWFpoint> points, TWFcolour colour) const;
  /// Fills a rectangle.
  void FillPlot(TWFdc& dc, const TWFrect& rect, TWFcolour colour) const;

  const TWFsize plot_;  ///< the size of the plot
  // The next two members are shared, because the graph's sampling thread reads them, too.
  plat::Shared<bool> isRunning_ = false;  ///< true while "RUN" is lit, and samples are taken
  plat::Shared<int> period_;              ///< ms between two samples
  int zoom_ = 100;                        ///< the percent value at the plot's upper edge

 private:
  const Periods periods_;
};
