#pragma once

#include "model/words/plotter_words.h"
#include "pages/kit/operator_page.h"
#include "pages/kit/watches.h"

/// The part that the main page and the pages of a job have in common. It has a line of information at the
/// top, the inks with some warning signs, and at the bottom the strip with the buttons of the machine's
/// units. The pane never shows alone: each of these pages embeds it by `page.Embed("StatusAndControls")`.
class UI_PAGE_StatusAndControls final : public OperatorPage {
 public:
  UI_PAGE_StatusAndControls() : OperatorPage("StatusAndControls") {}
  void OnEnter() override;
  void Refresh(bool timerTick) override;
  bool OnCommand(const TWFcommand& command) override;

 private:
  void Declare(PageBuilder& page) override;
  /// Shows what the operator has chosen for the top of the page: the time, the climate of the room, or how
  /// much of the job has been received. Also shows the counter of printed media.
  void ShowInformation();
  void ShowClimate();
  /// Lets the drops of the inks that are running out blink. On a machine with UV inks also shows the
  /// temperature of each ink.
  void ShowInks(bool timerTick);
  /// Shows a blinking sign when the media has a fold, or has ended during a job.
  void ShowFabricSigns();

  ValueWatch<std::uint8_t> glueMode_{GlueApplicationMode};
  bool signsAreLit_ = false;  ///< the signs for the media blink: this changes at each timer tick
};
