#pragma once

#include <string>

#include "pages/kit/operator_page.h"

/// The media profiles, and all that belongs to the current one. Its edits are saved when the page is left by
/// its back button, or another profile is chosen.
class UI_PAGE_MediaAndAlignments final : public OperatorPage {
 public:
  UI_PAGE_MediaAndAlignments() : OperatorPage("MediaAndAlignments") {}
  void OnEnter() override;
  void Refresh(bool timerTick) override;
  bool OnCommand(const TWFcommand& command) override;

 private:
  void Declare(PageBuilder& page) override;
  CommandAnswer ChangeProfile();

  /// The profile whose values are shown: the field has the next one's name before the page is told.
  std::string profile_;
};
