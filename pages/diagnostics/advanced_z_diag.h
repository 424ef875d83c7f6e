#pragma once

#include <vector>

#include "pages/diagnostics/drive_header.h"
#include "pages/kit/operator_page.h"

/// The page on which a technician sets up the height of the heads on a Corvina. There a beam goes up and down
/// with the carriages. It has a motor and a position sensor at each end, and the page calls the sensors
/// encoders. The technician homes, aligns and zeroes motors and sensors one by one, and jogs each motor
/// alone.
class UI_PAGE_AdvancedZdiag final : public OperatorPage {
 public:
  UI_PAGE_AdvancedZdiag() : OperatorPage("AdvancedZdiag") {}
  void Refresh(bool timerTick) override;
  bool OnCommand(const TWFcommand& command) override;
  /// Answers the buttons that give the driver one of the technician's commands (see DualZaxis).
  bool OnOtherCommand(const TWFcommand& command) override;

 private:
  void Declare(PageBuilder& page) override;

  /// The state that the axis of each row had when the page was declared. When a state changes, the page is
  /// built anew, because the row can then have other buttons.
  std::vector<TWFdrv::Status::Code> declaredCodes_;
};
