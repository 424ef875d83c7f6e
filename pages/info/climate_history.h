#pragma once

#include <cstdint>

#include "model/records/climate_log.h"
#include "pages/kit/operator_page.h"

/// The page that shows the room's temperature and humidity through one day as two curves. The coloured bands
/// behind the curves show where the values don't suit the ink.
class UI_PAGE_Info_EnvHistory final : public OperatorPage {
 public:
  UI_PAGE_Info_EnvHistory() : OperatorPage("Info_EnvHistory") {}

  void Draw(TWFwndApi& window) override;
  void OnEnter() override;
  void Refresh(bool timerTick) override;
  bool OnCommand(const TWFcommand& command) override;

 private:
  void Declare(PageBuilder& page) override;
  /// Shows the date and the curves of the day that is chosen.
  void ShowDay();

  Snapshot<ClimateDay> days_;  ///< the whole log, the oldest day first
  /// When `days_` was read, in quarters of an hour since 1970.
  std::int64_t loadedQuarter_ = 0;
  int shownDay_ = 0;  ///< the place of the shown day in `days_`
};
