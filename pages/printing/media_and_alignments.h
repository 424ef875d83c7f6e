#pragma once

#include "pages/kit/operator_page.h"

/// The page on which the operator chooses, adds and deletes media profiles, and changes the settings of the
/// current profile. Most changes are saved only when he leaves the page by its back button, or chooses
/// another profile.
class UI_PAGE_MediaAndAlignments final : public OperatorPage {
 public:
  UI_PAGE_MediaAndAlignments() : OperatorPage("MediaAndAlignments") {}
  void OnEnter() override;
  void Refresh(bool timerTick) override;
  bool OnCommand(const TWFcommand& command) override;

 private:
  void Declare(PageBuilder& page) override;
};
