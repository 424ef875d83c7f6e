#pragma once

#include "model/words/plotter_words.h"
#include "pages/kit/operator_page.h"
#include "pages/kit/watches.h"

/// What the operating pages have in common: the information at their top, the inks and signs, and the strip
/// of the units. It is only shown inside them: `page.Embed("StatusAndControls")`.
class UI_PAGE_StatusAndControls final : public OperatorPage {
 public:
  UI_PAGE_StatusAndControls() : OperatorPage("StatusAndControls") {}
  void OnEnter() override;
  void Refresh(bool timerTick) override;
  bool OnCommand(const TWFcommand& command) override;

 private:
  void Declare(PageBuilder& page) override;
  void ShowInformation();
  void ShowClimate();
  void ShowInks(bool timerTick);
  void ShowFabricSigns();

  ValueWatch<std::uint8_t> glueMode_{GlueApplicationMode};
  bool signsAreLit_ = false;  ///< they blink
};
