#pragma once

#include <array>
#include <optional>
#include <string>
#include <vector>

#include "frameworklib/automation/control/pid.h"
#include "frameworklib/ui/monitors/chart.h"

class TWFhttpresource;

/// The values and the history of one controller. It keeps to the controller of that name when the machine is
/// built anew.
class TWFpidMonitor final : public TWFchart {
 public:
  TWFpidMonitor();

  /// Opens the window for the registered controller with the index `pid`; closes it when it is open.
  void Open(int x, int y, int pid);

  /// The texts beside the labels, from the set point down to the gains.
  [[nodiscard]] static std::vector<std::string> Values(const TWFpidCopy& pid);

  // For the web pages, any thread.
  static void WriteHtml(TWFhttpresource& page, int pid);
  static void WriteJson(TWFhttpresource& page, int pid);

 private:
  void FindController();
  void Update() override;
  void DrawFrame(TWFdc& dc) override;
  void DrawValues(TWFdc& dc) override;
  void OnClick(bool withControlKey, TWFpoint point) override;

  std::string name_;
  int index_ = 0;
  std::optional<TWFpidCopy> pid_;  ///< none while it is not registered
  std::vector<TWFpidSample> history_;
  std::array<bool, traceCount> isDrawn_{};
};

/// The time between a controller's last two computations, with its unit.
[[nodiscard]] std::string UI_LoopTime(const TWFpidCopy& pid);
