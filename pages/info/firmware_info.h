#pragma once

#include "pages/kit/operator_page.h"

/// Versions, identity and life counters of the machine; and what a USB stick is plugged in for: installers,
/// backup and restore.
class UI_PAGE_Info_Firmware final : public OperatorPage {
 public:
  UI_PAGE_Info_Firmware() : OperatorPage("Info_Firmware") {}

  void Refresh(bool timerTick) override;
  bool OnCommand(const TWFcommand& command) override;

 private:
  void Declare(PageBuilder& page) override;
};
