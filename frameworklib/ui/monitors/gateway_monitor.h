#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "frameworklib/ui/monitors/hud_wnd.h"

/// Shows the load and the temperature of all gateways, each in a column of its own. Two of the rows tell the
/// greatest number of PDOs (process-data objects) that were sent to the gateway at once, and that came from
/// it at once. A click on such a number sets it to 0.
class TWFgatewayMonitor final : public HUDwnd {
 public:
  /// Opens the window, or closes it when it is open.
  void Open();

 private:
  struct Column {
    int gateway = 0;  ///< the gateway's number
    std::string name;
    std::vector<std::int32_t> statistics;  ///< by IOB204_GATEWAY::Statistic
  };

  void Update() override;
  void DrawFrame(TWFdc& dc) override;
  void DrawValues(TWFdc& dc) override;
  void OnClick(bool withControlKey, TWFpoint point) override;

  std::vector<Column> columns_;  ///< what the window shows, as it was at the last refresh
};
