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

/// The times of the automation cycle and the traffic of its buses. A click on a greatest time sets it to 0,
/// one on a controller, a driver or a function block opens or closes the monitor of that.
class TWFautoMonitor final : public HUDwnd {
 public:
  /// Closes it when it is open.
  void Open();

  struct Line {
    std::string label = {}, value = {};
    std::function<void()> action = {};  ///< what a click on the line does
    bool isHeader = false;
  };
  /// The monitor's lines as they are now.
  [[nodiscard]] std::vector<Line> Lines();

  // For the web pages, any thread.
  static void WriteHtml(TWFhttpresource& page);
  static void WriteJson(TWFhttpresource& page);

 private:
  void AddPids(std::vector<Line>& lines, const TWFautoFigures& figures);
  void AddDrivers(std::vector<Line>& lines, const TWFautoFigures& figures);
  void AddGateways(std::vector<Line>& lines, const TWFautoFigures& figures);

  void Update() override;
  void DrawFrame(TWFdc& dc) override;
  void DrawValues(TWFdc& dc) override;
  void OnClick(bool withControlKey, TWFpoint point) override;

  std::vector<Line> lines_;
  // The monitors that a click opens, by the number of their line.
  std::map<int, TWFpidMonitor> pidMonitors_;
  std::map<int, TWFdrvMonitor> drvMonitors_;
  std::map<int, TWFfbMonitor> fbMonitors_;
};
