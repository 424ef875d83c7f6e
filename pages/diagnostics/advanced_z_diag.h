#pragma once

#include <vector>

#include "pages/diagnostics/drive_header.h"
#include "pages/kit/operator_page.h"

/// The page on which a technician sets up the height of the heads on the model Corvina. On this model a beam
/// goes up and down with the carriages. The beam has a motor and a position sensor at each end. The page
/// calls these sensors encoders. It has a row for each motor, for each sensor, and for both motors together.
/// The technician homes, aligns and zeroes motors and sensors one by one, and jogs each motor alone.
class UI_PAGE_AdvancedZdiag final : public OperatorPage {
 public:
  UI_PAGE_AdvancedZdiag() : OperatorPage("AdvancedZdiag") {}
  void Refresh(bool timerTick) override;
  bool OnCommand(const TWFcommand& command) override;
  /// Answers the buttons that set up motors and sensors, such as "Home" and "Align to M2". Each of them gives
  /// the driver a command of its own (see DualZaxis).
  bool OnOtherCommand(const TWFcommand& command) override;

 private:
  void Declare(PageBuilder& page) override;

  /// The states that the motors and sensors had when Declare last built the page, in the order of the page's
  /// rows. When a state changes, the page is built anew, because a motor has its buttons only while it is
  /// ready.
  std::vector<TWFdrv::Status::Code> declaredCodes_;
};
