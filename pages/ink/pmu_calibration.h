#pragma once

#include "pages/kit/operator_page.h"

/// A warning that the keyboard shows below its keys, while the operator types what his calibration instrument
/// reads. The warning tells which readings mean that the piping leaks air.
class UI_PAGE_PMU_calibration_page final : public OperatorPage {
 public:
  UI_PAGE_PMU_calibration_page();

  void OnEnter() override;

 private:
  void Declare(PageBuilder& page) override;
};

// These functions calibrate the sensors for the pressure of the ink at the heads (the meniscus). The operator
// reads the true pressure from an instrument of his own, and types it. GUI thread.

/// Calibrates the sensor of a legacy ink-supply unit that measures the pressure of this ink. Stores by how
/// many mbar the sensor reads too much, which the program then subtracts from each reading. Inks count from
/// 0.
void CalibratePressureOffset(int ink);
/// Calibrates the sensor of the pressure unit (PMU). Finds the sensor's scale from two readings: one under a
/// vacuum, the other with the tanks open to the air. Takes half a minute besides the time that the operator
/// needs. The heads get no ink meanwhile.
void CalibratePmuSensor();
