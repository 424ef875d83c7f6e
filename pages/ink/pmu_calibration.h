#pragma once

#include "pages/kit/operator_page.h"

/// The warning below the keyboard on which the operator types what the calibration instrument reads.
class UI_PAGE_PMU_calibration_page final : public OperatorPage {
 public:
  UI_PAGE_PMU_calibration_page();

  void OnEnter() override;

 private:
  void Declare(PageBuilder& page) override;
};

// Calibrating the meniscus sensors against the operator's instrument. GUI thread.

/// Of a legacy ink-supply unit: finds the offset of the sensor that counts for that ink.
void CalibratePressureOffset(int ink);
/// Of the pressure unit: finds the scale from a vacuum and the open air. Takes half a minute, with the heads'
/// inlets closed.
void CalibratePmuSensor();
