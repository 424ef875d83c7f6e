#pragma once

#include <memory>
#include <string>
#include <vector>

#include "frameworklib/ui/monitors/hud_wnd.h"

class IOB_FB;

/// Shows the inputs, results and parameters of one function block, which is a computation that runs on a
/// gateway. The gateway reports all inputs and results only while the window is open. After a restart of the
/// machine the window shows the new block of the same name.
class TWFfbMonitor final : public HUDwnd {
 public:
  /// Opens the window with its corner at this place of the screen, or closes it when it is open. While the
  /// window is open, the gateway reports the block's values again and again.
  void Open(int x, int y, const std::shared_ptr<IOB_FB>& block);
  /// Closes the window, and ends the gateway's regular reports.
  void Close() override;

  struct Row {
    std::string label, value;  ///< both are empty in the row between two groups
  };
  /// Returns the rows of the window with the block's present values.
  [[nodiscard]] static std::vector<Row> Rows(const IOB_FB& block);

 private:
  /// Returns the block to show. That is the block shown so far, or after a restart of the machine the new
  /// block of the same name.
  [[nodiscard]] std::shared_ptr<IOB_FB> FindBlock() const;
  void Update() override;
  void DrawFrame(TWFdc& dc) override;
  void DrawValues(TWFdc& dc) override;

  std::weak_ptr<IOB_FB> block_;
  std::string name_;       ///< the block's name
  std::vector<Row> rows_;  ///< what the window shows, as it was at the last refresh
};
