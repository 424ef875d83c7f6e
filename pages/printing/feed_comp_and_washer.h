#pragma once

#include "pages/kit/operator_page.h"

/// A strip that the pages of a running job embed. In it the operator corrects settings of the media profile
/// while the machine prints. These are the feeding compensation, which makes each advance of the media a
/// little longer or shorter, and, on a machine with a washer, how often and how long the anti-foam pump runs.
/// A button also runs this pump at once. The main panel answers the buttons of the strip.
class UI_PAGE_FeedCompAndWasher final : public OperatorPage {
 public:
  UI_PAGE_FeedCompAndWasher() : OperatorPage("FeedCompAndWasher") {}
  void Refresh(bool timerTick) override;
  bool OnCommand(const TWFcommand& command) override;

 private:
  void Declare(PageBuilder& page) override;
};
