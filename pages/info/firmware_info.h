#pragma once

#include "pages/kit/operator_page.h"

/// The page that shows the machine's versions, its identity and the counters of its life. While a USB stick
/// is plugged in, the operator can also install software from it, and save a backup there or restore one.
class UI_PAGE_Info_Firmware final : public OperatorPage {
 public:
  UI_PAGE_Info_Firmware() : OperatorPage("Info_Firmware") {}

  void Refresh(bool timerTick) override;
  bool OnCommand(const TWFcommand& command) override;

 private:
  void Declare(PageBuilder& page) override;
};
