#pragma once

#include "pages/kit/operator_page.h"

/// The page on which the operator chooses inks and has their heads cleaned. He also sets here how the heads
/// are cleaned during a job. The main panel answers the buttons that move the machine.
class UI_PAGE_Cleaning final : public OperatorPage {
 public:
  UI_PAGE_Cleaning() : OperatorPage("Cleaning") {}

  void OnEnter() override;
  void Refresh(bool timerTick) override;
  bool OnCommand(const TWFcommand& command) override;

 private:
  void Declare(PageBuilder& page) override;
  /// Selects an ink for the next cleaning, or takes it out of the selection, and shows that by the ink's
  /// button.
  void Select(int colour, bool selected);
  /// Answers a touch of the ink's button, which has already changed the selection of this ink. An ink that
  /// shares its main tank is selected together with the other ink of that tank.
  void TakeSelection(int colour);
};
