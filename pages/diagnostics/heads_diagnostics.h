#pragma once

#include <array>
#include <string>

#include "model/words/head_state.h"
#include "pages/kit/operator_page.h"
#include "pages/kit/scrolling_list.h"

/// The page on which a technician checks the print heads, and switches heads and controllers on and off. A
/// list has a line for each place of a head. The line tells where the head is connected, how it is, and what
/// it measures. While a job runs, the line tells how fast and how well the data reach the head.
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
  /// Brings the list up to date. With `nextFault` each head that has several faults shows the next one of
  /// them.
  void ShowHeads(bool nextFault);
  /// Shows by a lamp of the list how the head in this place is, and by the lamp's caption where the head is
  /// connected.
  void ShowLamp(TWFwidget& lamp, int column, int row, HeadPort at) const;
  /// Returns the text for the state of the head. This is one of its faults, or for a head without a fault how
  /// far its connection is. With `nextFault` a head that has several faults goes on to the next one of them.
  [[nodiscard]] std::string Condition(int column, int row, HeadPort at, bool nextFault);
  /// Returns the text for the other columns of the list, separated by '|': what the head measures, or during
  /// a job how the data reach it.
  [[nodiscard]] std::string Readings(int column, int row, HeadPort at) const;

  const ScrollingList list_;
  bool declaredForJob_ = false;  ///< a job was running when Declare last built the page
  unsigned ticks_ = 0;           ///< how often the panel's timer has refreshed this page
  /// The fault that each head shows now, found by `[column][row]`. The number is that of the fault's bit, as
  /// in the table `faultTexts`.
  std::array<std::array<int, headRowLimit>, inkChannelLimit> shownFault_{};
};
