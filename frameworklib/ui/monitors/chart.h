#pragma once

#include <array>
#include <optional>
#include <span>
#include <vector>

#include "frameworklib/ui/monitors/hud_wnd.h"

/// The base of the windows that draw curves: the graph, and the monitor of a controller. At the left stands a
/// legend with the present values, and at the right the plot. The curves' values are in percent, and 0 lies
/// in the middle of the plot.
class TWFchart : public HUDwnd {
 public:
  /// The greatest number of curves.
  static constexpr int traceCount = 8;
  /// The plot's corner in the window. The scale's numbers take `scaleWidth` at the left edge of the plot. All
  /// three are in pixels.
  static constexpr int plotLeft = 140, plotTop = firstRowTop, scaleWidth = 20;

 protected:
  /// The times between two samples from which the operator can choose, in ms.
  using Periods = std::array<int, 6>;
  /// `plot` is the plot's size in pixels, and `period` the period that is chosen at first.
  TWFchart(TWFsize plot, const Periods& periods, int period);

  /// Returns the title buttons that every chart has: "LOG", which does nothing, "RUN", the zooms and the
  /// periods. A window may add buttons of its own behind them, and answers those itself.
  [[nodiscard]] std::vector<TitleButton> ChartButtons() const;
  static constexpr int chartButtonCount = 12;
  void OnTitleButton(int index) override;

  // These draw the box and the value in a row of the legend. The box shows the colour of the row's curve, or
  // is dark without a colour: the curve is then switched off.
  static void DrawLegendBox(TWFdc& dc, int row, std::optional<TWFcolour> colour);
  static void DrawLegendValue(TWFdc& dc, int row, std::string_view text);

  // These draw into the plot. All places are in pixels from its corner. What lies outside the plot is cut
  // off.
  /// Returns the y at which a value is drawn. It can lie outside the plot.
  [[nodiscard]] int YOf(double percent) const;
  /// Draws the plot's ground, and a level line with its number for every 10 percent.
  void DrawScale(TWFdc& dc) const;
  /// Draws an upright line over the whole height.
  void DrawMark(TWFdc& dc, int x, TWFcolour colour) const;
  void DrawCurve(TWFdc& dc, std::span<const TWFpoint> points, TWFcolour colour) const;
  /// Fills a rectangle.
  void FillPlot(TWFdc& dc, const TWFrect& rect, TWFcolour colour) const;

  const TWFsize plot_;                    ///< the size of the plot
  plat::Shared<bool> isRunning_ = false;  ///< the button "RUN" is lit, and samples are taken
  plat::Shared<int> period_;              ///< ms between two samples
  int zoom_ = 100;                        ///< the percent value at the plot's upper edge

 private:
  const Periods periods_;
};
