#pragma once

#include "pages/kit/operator_page.h"

/// How far the calibration of a legacy carriage's three speeds has come.
class UI_PAGE_SpeedCalibration final : public OperatorPage {
 public:
  UI_PAGE_SpeedCalibration();

  /// Shows the page, and returns when the calibration has ended.
  static void Calibrate();

  void Refresh(bool timerTick) override;
  bool OnCommand(const TWFcommand& command) override;

 private:
  void Declare(PageBuilder& page) override;
};
