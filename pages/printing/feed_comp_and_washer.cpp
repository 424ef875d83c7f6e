#include "pages/printing/feed_comp_and_washer.h"

#include "frameworklib/core/log/logger.h"
#include "model/app_log.h"
#include "model/machine_model.h"
#include "model/media_profile.h"
#include "model/words/plotter_words.h"
#include "pages/printing/operating.h"

namespace {

/// Answers an edit of how long or how often the anti-foam pump runs: logs both settings, and saves them in
/// the media profile. The duration is in seconds, and the frequency in metres between two runs.
void SaveAntiFoamTiming() {
  TWFlogger::Printf(MainAppLog(), "Antifoam changed: duration=%d, frequency=%d",
                    Parm("AntiFoamDuration").GetInt(), Parm("AntiFoamFrequency").GetInt());
  MEDIA_SaveChanges();
}

}  // namespace

void UI_PAGE_FeedCompAndWasher::Declare(PageBuilder& page) {
  AddFeedingCompensation(page, /*top=*/4.5, /*width=*/6);
  // The main panel answers these two buttons, and also the one for the anti-foam pump.
  page.Add(ID_MEDIA_COMP_LESS, Icon("Icon_MediaFeed_Less[51,30]"), UI_BUTTON | UI_FONT_BIG,
           {5, 4.5, 1, 0.75});
  page.Add(ID_MEDIA_COMP_MORE, Icon("Icon_MediaFeed_More[51,30]"), UI_BUTTON | UI_FONT_MEDIUM,
           {6, 4.5, 1, 0.75});
  if (!ModelIs(models::withWasher)) return;  // the anti-foam pump belongs to the washer
  AddAntiFoamTiming(page, /*top=*/5.75);
  // What stands in angle brackets is translated.
  page.Add(ID_ANTIFOAM, "<Anti foam>", UI_BUTTON | UI_MOMENTARY | UI_CENTER | UI_FONT_SMALL,
           {6, 5.75, 1, 0.75});
}

void UI_PAGE_FeedCompAndWasher::Refresh(bool /*timerTick*/) {
  // `antiFoamPulse` is 0 again when the anti-foam pump has run for its time. Until then the button that runs
  // the pump is disabled.
  Enable(Plotter.washer.antiFoamPulse == 0, {ID_ANTIFOAM});
}

bool UI_PAGE_FeedCompAndWasher::OnCommand(const TWFcommand& command) {
  return RunCommand(command,
                    {{FromTo(ID_ANTIFOAM_FREQUENCY, ID_ANTIFOAM_DURATION), atOnce, SaveAntiFoamTiming}});
}
