#pragma once

#include "pages/kit/operator_page.h"

/// The page on which the heads are aligned. It has the alignment of each head for the two directions of the
/// carriage, and the buttons of the test prints that show whether the heads are aligned.
class UI_PAGE_HeadsAlignment2 final : public OperatorPage {
 public:
  UI_PAGE_HeadsAlignment2() : OperatorPage("HeadsAlignment2") {}
  void Refresh(bool timerTick) override;
  bool OnCommand(const TWFcommand& command) override;

 private:
  void Declare(PageBuilder& page) override;
  /// Answers a touch of an ink's button: selects this ink for the test prints, and takes out all others. Inks
  /// count from 0.
  void SelectOnly(int colour);
};
