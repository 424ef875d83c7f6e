#pragma once

#include <cstdint>

#include "model/records/climate_log.h"
#include "pages/kit/operator_page.h"

/// The room's temperature and humidity through one day, on bands that tell what suits the ink.
class UI_PAGE_Info_EnvHistory final : public OperatorPage {
 public:
  UI_PAGE_Info_EnvHistory() : OperatorPage("Info_EnvHistory") {}

  void Draw(TWFwndApi& window) override;
  void OnEnter() override;
  void Refresh(bool timerTick) override;
  bool OnCommand(const TWFcommand& command) override;

 private:
  void Declare(PageBuilder& page) override;
  void ShowDay();

  Snapshot<ClimateDay> days_;
  std::int64_t loadedQuarter_ = 0;  ///< quarters of an hour since 1970
  int shownDay_ = 0;                ///< in `days_`
};
