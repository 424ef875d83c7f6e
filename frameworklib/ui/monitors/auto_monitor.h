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
/// function blocks. A click on the greatest average cycle time, or on the greatest single one, sets that time
/// to 0. A click on a controller, driver or function block opens the monitor of that object, or closes it.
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

  /// Writes the table of the monitor's web page, whose cells get their values from WriteJson. Any thread may
  /// call.
  static void WriteHtml(TWFhttpresource& page);
  /// Writes the present values, each with the id of its cell. The monitor's web page asks for them again and
  /// again. Any thread may call.
  static void WriteJson(TWFhttpresource& page);

 private:
  /// Adds a line for each controller. A click on the line opens or closes the monitor of that controller.
  void AddPids(std::vector<Line>& lines, const TWFautoFigures& figures);
  /// Adds a line for each driver that has a device. A click on the line opens or closes the driver's monitor.
  void AddDrivers(std::vector<Line>& lines, const TWFautoFigures& figures);
  /// Adds the load of each gateway, and a line for each of its function blocks. A click on such a line opens
  /// or closes the monitor of that block.
  void AddGateways(std::vector<Line>& lines, const TWFautoFigures& figures);

  void Update() override;
  /// Draws what stands still: the labels of the lines and the titles of the groups. DrawValues draws the
  /// values, which change.
  void DrawFrame(TWFdc& dc) override;
  void DrawValues(TWFdc& dc) override;
  void OnClick(bool withControlKey, TWFpoint point) override;

  /// The lines as they were at the last refresh of the window.
  std::vector<Line> lines_;
  // The monitors that are opened and closed by clicks on lines of this window. The key is the number of the
  // line.
  std::map<int, TWFpidMonitor> pidMonitors_;
  std::map<int, TWFdrvMonitor> drvMonitors_;
  std::map<int, TWFfbMonitor> fbMonitors_;
};
