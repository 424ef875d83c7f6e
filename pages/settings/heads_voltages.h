#pragma once

#include "model/words/head_state.h"
#include "pages/kit/operator_page.h"
#include "pages/kit/watches.h"

/// The page on which the voltages of the heads are adjusted. Each head has a voltage offset and four trims,
/// which are voltages inside the head. An edit is sent to its head at once, and test prints show the effect.
/// The menu offers this page only on models whose heads have trims.
class UI_PAGE_HeadsVoltages final : public OperatorPage {
 public:
  UI_PAGE_HeadsVoltages() : OperatorPage("HeadsVoltages") {}
  void OnEnter() override;
  void Refresh(bool timerTick) override;
  bool OnCommand(const TWFcommand& command) override;

 private:
  void Declare(PageBuilder& page) override;
  /// Answers the scroll bar: shows other rows of heads.
  void Scroll();

  /// The first of the rows of heads that are shown, counted from 0. It stands at the bottom of the page. The
  /// names by which layout files find the offset fields contain the name of this variable.
  int HeadsVoltages_Scroll_Pos = 0;
  /// Notices when the heads become ready or stop being so, because the fields are enabled only while the
  /// heads are ready.
  ValueWatch<HeadsStateCode> heads_{HeadsInitState};
};
