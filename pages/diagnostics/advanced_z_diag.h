#pragma once

#include <vector>

#include "pages/diagnostics/drive_header.h"
#include "pages/kit/operator_page.h"

/// The parts of a Z axis with two motors, one by one: a technician homes, aligns and zeroes motors and
/// encoders, and jogs each motor alone.
class UI_PAGE_AdvancedZdiag final : public OperatorPage {
 public:
  UI_PAGE_AdvancedZdiag() : OperatorPage("AdvancedZdiag") {}
  void Refresh(bool timerTick) override;
  bool OnCommand(const TWFcommand& command) override;
  /// The buttons that give the drive a configuration command.
  bool OnOtherCommand(const TWFcommand& command) override;

 private:
  void Declare(PageBuilder& page) override;

  std::vector<TWFdrv::Status::Code> declaredCodes_;  ///< by row
};
