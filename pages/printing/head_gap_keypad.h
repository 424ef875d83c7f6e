#pragma once

#include "pages/kit/operator_page.h"

/// Buttons that the keyboard shows beside its keys while the operator types a head gap, which is the height
/// of the heads above the belt. With these buttons he moves the carriage over the media, and sends the heads
/// to the typed gap before he accepts it.
class UI_PAGE_HeadGap_Keyboard final : public OperatorPage {
 public:
  UI_PAGE_HeadGap_Keyboard() : OperatorPage("HeadGap_Keyboard") {}
  void Refresh(bool timerTick) override;
  bool OnCommand(const TWFcommand& command) override;

 private:
  void Declare(PageBuilder& page) override;
  /// Returns true while the operator is typing a head gap, and what he has typed so far is allowed.
  [[nodiscard]] bool HasTypedGap() const;
  /// Moves the heads to the typed gap, and waits until they are there. The setting itself does not change.
  void CheckHeight() const;
};
