#pragma once

#include <functional>
#include <map>
#include <string>
#include <vector>

#include "frameworklib/ui/monitors/drv_monitor.h"
#include "frameworklib/ui/monitors/fb_monitor.h"
#include "frameworklib/ui/monitors/hud_wnd.h"
#include "frameworklib/ui/monitors/pid_monitor.h"

class TWFhttpresource;
struct TWFautoFigures;

/// Shows the times of the automation cycle, the traffic of its buses, and all controllers, drivers and
/// function blocks. A click on a greatest time sets it to 0. A click on a controller, driver or function
/// block opens the monitor of that object, or closes it.
class TWFautoMonitor final : public HUDwnd {
 public:
  /// Opens the window, or closes it when it is open.
  void Open();

  /// One line of the window. An empty line separates two groups.
  struct Line {
    std::string label = {}, value = {};
    std::function<void()> action = {};  ///< what a click on the line does
    bool isHeader = false;              ///< the label is the title of a group, and has no value beside it
  };
  /// Returns the lines of the window with their present values. The values are empty until the cycle has run.
  [[nodiscard]] std::vector<Line> Lines();

  // These write the monitor's web page: WriteHtml the table with its labels, WriteJson the values, which the
  // page asks for again and again. Any thread may call them.
  static void WriteHtml(TWFhttpresource& page);
  static void WriteJson(TWFhttpresource& page);

 private:
  // These add the lines of all controllers, of all drivers, and of all gateways with their function blocks.
  void AddPids(std::vector<Line>& lines, const TWFautoFigures& figures);
  void AddDrivers(std::vector<Line>& lines, const TWFautoFigures& figures);
  void AddGateways(std::vector<Line>& lines, const TWFautoFigures& figures);

  void Update() override;
  void DrawFrame(TWFdc& dc) override;
  void DrawValues(TWFdc& dc) override;
  void OnClick(bool withControlKey, TWFpoint point) override;

  /// The lines as they were at the last refresh of the window.
  std::vector<Line> lines_;
  // The monitors that a click on a line opens. Each belongs to the number of its line.
  std::map<int, TWFpidMonitor> pidMonitors_;
  std::map<int, TWFdrvMonitor> drvMonitors_;
  std::map<int, TWFfbMonitor> fbMonitors_;
};
