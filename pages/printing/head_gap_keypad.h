#pragma once

#include "pages/kit/operator_page.h"

/// Beside the keys while a head gap is typed: moves the carriage over the media, and tries the typed gap
/// there before it is accepted.
class UI_PAGE_HeadGap_Keyboard final : public OperatorPage {
 public:
  UI_PAGE_HeadGap_Keyboard() : OperatorPage("HeadGap_Keyboard") {}
  void Refresh(bool timerTick) override;
  bool OnCommand(const TWFcommand& command) override;

 private:
  void Declare(PageBuilder& page) override;
  [[nodiscard]] bool HasTypedGap() const;
  void CheckHeight() const;
};
