#pragma once

#include "pages/kit/operator_page.h"

/// The page that shows how far the calibration of the carriage's three printing speeds is. Only a legacy
/// machine needs this calibration, because its motion unit takes levels in place of speeds.
class UI_PAGE_SpeedCalibration final : public OperatorPage {
 public:
  UI_PAGE_SpeedCalibration();

  /// Shows this page, calibrates the speeds and returns when that has ended, which takes minutes. GUI thread,
  /// which goes on repainting the panel meanwhile.
  static void Calibrate();

  void Refresh(bool timerTick) override;
  bool OnCommand(const TWFcommand& command) override;

 private:
  void Declare(PageBuilder& page) override;
};
