#pragma once

#include <array>
#include <optional>
#include <string>
#include <vector>

#include "frameworklib/automation/control/pid.h"
#include "frameworklib/ui/monitors/chart.h"

class TWFhttpresource;

/// Shows the values and the history of one PID controller. While the window is open, its buttons decide how
/// often the controller records its history. The controller keeps that interval when the window is closed.
/// After a restart of the machine the window shows the new controller of the same name.
class TWFpidMonitor final : public TWFchart {
 public:
  TWFpidMonitor();

  /// Opens the window with its corner at this place of the screen, or closes it when it is open. `pid` is the
  /// index of the controller to show (see TWFpid::CopyAt). For an index without a controller no window opens.
  void Open(int x, int y, int pid);

  /// Returns the texts that the legend shows beside its labels, from the set point down to the gains.
  [[nodiscard]] static std::vector<std::string> Values(const TWFpidCopy& pid);

  // These functions are for the web page of one controller. `pid` is the controller's index (see
  // TWFpid::CopyAt). Any thread may call them.
  /// Writes the page's table, with its labels and an empty cell for each value.
  static void WriteHtml(TWFhttpresource& page, int pid);
  /// Writes the controller's present values, each with the id of its cell. The page asks for them again and
  /// again.
  static void WriteJson(TWFhttpresource& page, int pid);

 private:
  /// Looks for the controller with the name `name_`, and copies its values into `pid_`. The controller's
  /// index can have changed since the last refresh, because other controllers come and go.
  void FindController();
  void Update() override;
  void DrawFrame(TWFdc& dc) override;
  void DrawValues(TWFdc& dc) override;
  void OnClick(bool withControlKey, TWFpoint point) override;

  std::string name_;                   ///< the controller's name
  int index_ = 0;                      ///< the controller's index when it was last found
  std::optional<TWFpidCopy> pid_;      ///< the controller's values; none while there is no such controller
  std::vector<TWFpidSample> history_;  ///< the oldest first
  std::array<bool, traceCount> isDrawn_{};  ///< the curves that are switched on
};

/// Returns the time between the controller's last two computations, as a text with its unit.
[[nodiscard]] std::string UI_LoopTime(const TWFpidCopy& pid);
