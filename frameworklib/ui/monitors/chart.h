#pragma once

#include <array>
#include <optional>
#include <span>
#include <vector>

#include "frameworklib/ui/monitors/hud_wnd.h"

/// A window with a legend at its left and curves of percent values at its right: what the graph and the
/// monitor of a controller share.
class TWFchart : public HUDwnd {
 public:
  static constexpr int traceCount = 8;
  /// The plot's corner in the window, and the room for the numbers at its left edge.
  static constexpr int plotLeft = 140, plotTop = firstRowTop, scaleWidth = 20;

 protected:
  using Periods = std::array<int, 6>;  ///< ms
  TWFchart(TWFsize plot, const Periods& periods, int period);

  /// "LOG", "RUN", the zooms and the periods; a window may add its own behind them.
  [[nodiscard]] std::vector<TitleButton> ChartButtons() const;
  static constexpr int chartButtonCount = 12;
  void OnTitleButton(int index) override;

  /// No colour: the trace is switched off.
  static void DrawLegendBox(TWFdc& dc, int row, std::optional<TWFcolour> colour);
  static void DrawLegendValue(TWFdc& dc, int row, std::string_view text);

  // In pixels of the plot, which cuts off what lies outside it.
  [[nodiscard]] int YOf(double percent) const;
  void DrawScale(TWFdc& dc) const;
  void DrawMark(TWFdc& dc, int x, TWFcolour colour) const;
  void DrawCurve(TWFdc& dc, std::span<const TWFpoint> points, TWFcolour colour) const;
  void FillPlot(TWFdc& dc, const TWFrect& rect, TWFcolour colour) const;

  const TWFsize plot_;
  plat::Shared<bool> run_ = false;
  plat::Shared<int> period_;  ///< ms between two samples
  int zoom_ = 100;            ///< the percent value at the plot's upper edge

 private:
  const Periods periods_;
};
