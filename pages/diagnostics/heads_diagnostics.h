#pragma once

#include <array>
#include <string>

#include "model/words/head_state.h"
#include "pages/kit/operator_page.h"
#include "pages/kit/scrolling_list.h"

/// A line for each place of a head: where it is connected and how it is, or what the speed test measures.
/// The heads and their controllers are switched here.
class UI_PAGE_HeadsDiagnostics final : public OperatorPage {
 public:
  UI_PAGE_HeadsDiagnostics();
  void Draw(TWFwndApi& window) override;
  void OnEnter() override;
  void OnLeave() override;
  void Refresh(bool timerTick) override;
  bool OnCommand(const TWFcommand& command) override;

 private:
  void Declare(PageBuilder& page) override;
  void ShowHeads(bool nextFault);
  void ShowLamp(TWFwidget& lamp, int column, int row, HeadPort at) const;
  [[nodiscard]] std::string Condition(int column, int row, HeadPort at, bool nextFault);
  [[nodiscard]] std::string Readings(int column, int row, HeadPort at) const;

  const ScrollingList list_;
  bool declaredForJob_ = false;
  unsigned ticks_ = 0;
  /// A head's faults take turns: the bit of the one that is shown, by column and row.
  std::array<std::array<int, headRowLimit>, inkChannelLimit> shownFault_{};
};
