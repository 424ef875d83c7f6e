#pragma once

#include "pages/kit/operator_page.h"

/// The page on which the operator tells which ink and colour each ink channel has. He can also install new
/// waveforms from a USB stick here.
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
