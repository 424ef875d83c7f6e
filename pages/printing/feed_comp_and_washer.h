#pragma once

#include "pages/kit/operator_page.h"

/// A strip of the job pages: what the operator corrects of the media profile while the machine prints.
class UI_PAGE_FeedCompAndWasher final : public OperatorPage {
 public:
  UI_PAGE_FeedCompAndWasher() : OperatorPage("FeedCompAndWasher") {}
  void Refresh(bool timerTick) override;
  bool OnCommand(const TWFcommand& command) override;

 private:
  void Declare(PageBuilder& page) override;
};
