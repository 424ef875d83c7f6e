#pragma once

#include <memory>
#include <string>
#include <vector>

#include "frameworklib/ui/monitors/hud_wnd.h"

class IOB_FB;

/// The inputs, results and parameters of one function block, all of which its gateway reports while the
/// window is open. It keeps to the block of that name when the machine is built anew.
class TWFfbMonitor final : public HUDwnd {
 public:
  /// Closes it when it is open.
  void Open(int x, int y, const std::shared_ptr<IOB_FB>& block);
  void Close() override;

  struct Row {
    std::string label, value;  ///< empty between two groups
  };
  [[nodiscard]] static std::vector<Row> Rows(const IOB_FB& block);

 private:
  [[nodiscard]] std::shared_ptr<IOB_FB> FindBlock() const;
  void Update() override;
  void DrawFrame(TWFdc& dc) override;
  void DrawValues(TWFdc& dc) override;

  std::weak_ptr<IOB_FB> block_;
  std::string name_;
  std::vector<Row> rows_;
};
