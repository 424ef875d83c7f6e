#pragma once

#include <string>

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
  /// Answers the choice of another profile: saves the changes of the old profile, and loads the new one.
  /// Returns `goesOn` if the heads have to move to the new profile's head gap now.
  CommandAnswer ChangeProfile();

  /// The name of the profile whose settings the page shows. When the operator chooses another profile,
  /// MEDIA_CurrentName returns the new name already, but the changes still have to be saved under this one.
  std::string shownProfile_;
};
