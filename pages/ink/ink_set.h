#pragma once

#include "pages/kit/operator_page.h"

/// Which ink and colour each channel has, and new waveforms from the USB drive.
class UI_PAGE_InkSet final : public OperatorPage {
 public:
  UI_PAGE_InkSet() : OperatorPage("InkSet") {}

  void OnEnter() override;
  void OnLeave() override;
  void Refresh(bool timerTick) override;
  bool OnCommand(const TWFcommand& command) override;

 private:
  void Declare(PageBuilder& page) override;
};
