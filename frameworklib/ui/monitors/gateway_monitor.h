#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "frameworklib/ui/monitors/hud_wnd.h"

/// The load and the temperature of every gateway, one in each column. A click on a greatest number of PDOs
/// sets it to 0.
class TWFgatewayMonitor final : public HUDwnd {
 public:
  /// Closes it when it is open.
  void Open();

 private:
  struct Column {
    int gateway = 0;
    std::string name;
    std::vector<std::int32_t> statistics;
  };

  void Update() override;
  void DrawFrame(TWFdc& dc) override;
  void DrawValues(TWFdc& dc) override;
  void OnClick(bool withControlKey, TWFpoint point) override;

  std::vector<Column> columns_;
};
