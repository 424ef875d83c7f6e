#include "pages/info/record_lists.h"

#include <fmt/format.h>

#include "frameworklib/core/utilities.h"
#include "model/inks.h"
#include "model/records/head_history.h"
#include "model/words/head_state.h"

void RecordListPage::Refresh(bool timerTick) {
  // The list does not change while the page is shown, so the refreshes by the timer have nothing to do.
  if (!timerTick) ShowRows();
}

bool RecordListPage::OnCommand(const TWFcommand& command) {
  return RunCommand(command, {{ID_SCROLL, atOnce, [this] { ShowRows(); }}});
}

namespace {

using Columns = std::vector<TWFwidget::Column>;
constexpr auto title = ScrollingList::Shade::title;

constexpr ScrollingList::Layout headsLayout{.lines = 34,
                                            .style = UI_CENTER | UI_FONT_SMALL,
                                            .x = 1.5,
                                            .width = 6,
                                            .top = 12,
                                            .lineHeight = 17,
                                            .scrollBar = {7.6, Pixels(6), 0.4, Pixels(590)},
                                            .ground = {147, 6, 752, 596}};
constexpr ScrollingList::Layout jobsLayout{.lines = 24,
                                           .style = UI_LEFT,
                                           .x = 1.5,
                                           .width = 6,
                                           .top = 35,
                                           .lineHeight = 23,
                                           .scrollBar = {7.6, Pixels(6), 0.4, Pixels(587)},
                                           .ground = {147, 6, 752, 593}};

/// Returns the columns for date, length and name of a job, with their widths in pixels. The last column takes
/// the rest.
Columns JobColumns() {
  constexpr int right = 2;  // the alignment of a column whose text stands at its right edge
  return {{100}, {70, right}, {}};
}

/// Returns the row for the head in a place, with '|' between its columns. `head` is null when no head is
/// known there, and the row is empty then. Channel and row count from 0, but from 1 in the text.
std::string InstalledHeadText(const HeadHistoryRecord* head, int channel, int row) {
  if (!head) return {};
  // Heads that have not told their serial number are recorded with the number 0.
  if (head->serial == 0) return fmt::format(" {}.{}|Not found", channel + 1, row + 1);
  return fmt::format(" {}.{}|{}|{}|{} {}", channel + 1, row + 1, head->serialText,
                     TIME_Format(timeDate, head->installed), InkChannelWaveform[channel].get(),
                     InkColourName(InkChannelColour[channel]));
}

/// Returns the row for a head that was replaced, with '|' between its columns. `number` counts these heads
/// from 1.
std::string ReplacedHeadText(const HeadHistoryRecord& head, int number) {
  std::string ink = head.InkName();
  // The colour code is 0 for the colour "Unused", but also when the record names no known colour. The text of
  // the record ends with "#0" only for the colour "Unused".
  if (head.InkColourCode() != 0 || head.inkText.ends_with("#0"))
    ink += fmt::format(" - {}", InkColourName(head.InkColourCode()));
  return fmt::format(" {}|{}|{}|{}|{}", number, head.serialText, TIME_Format(timeDate, head.installed),
                     TIME_Format(timeDate, head.lastSeen), ink);
}

}  // namespace

// The page of the print heads.

UI_PAGE_Info_Installed_Heads::UI_PAGE_Info_Installed_Heads()
    : RecordListPage("Info_Installed_Heads", headsLayout) {}

void UI_PAGE_Info_Installed_Heads::Declare(PageBuilder& page) {
  page.Embed("MenuInfo", ID_INSTALLED_HEADS);
  list_.Declare(page);
}

/// Makes the rows of both lists, each with a title and a header. The list of installed heads has a row for
/// each place on the carriage. A head that is in none of these places now counts as replaced.
void UI_PAGE_Info_Installed_Heads::OnEnter() {
  // The widths of the columns are in pixels. The last column takes the rest of the line.
  const Columns installed = {{40}, {100}, {100}, {}}, replaced = {{40}, {100}, {100}, {100}, {}};
  const auto history = GetHeadHistory();
  const int channels = HeadColumnCount(), headRows = HeadRowCount;
  const auto add = [this](std::string text, const Columns& columns) {
    rows_.push_back({std::move(text), columns, ScrollingList::Stripe(static_cast<int>(rows_.size()))});
  };

  rows_ = {{"Installed heads", {}, title}, {" Pos|Serial|Installed|Ink", installed, title}};
  for (int channel = 0; channel < channels; ++channel) {
    for (int row = 0; row < headRows; ++row)
      add(InstalledHeadText(history->At(channel, row), channel, row), installed);
  }
  rows_.push_back({"Replaced heads", {}, title});
  rows_.push_back({" #|Serial|Installed|Removed|Used ink", replaced, title});
  for (int number = 1; const HeadHistoryRecord* head : history->Replaced(channels, headRows)) {
    add(ReplacedHeadText(*head, number++), replaced);
  }
}

void UI_PAGE_Info_Installed_Heads::ShowRows() {
  list_.Show(static_cast<int>(rows_.size()), [this](int row, int /*line*/) { return rows_[row]; });
}

// The page of the printed jobs.

UI_PAGE_Info_PrintedJobs::UI_PAGE_Info_PrintedJobs() : RecordListPage("Info_PrintedJobs", jobsLayout) {}

void UI_PAGE_Info_PrintedJobs::Declare(PageBuilder& page) {
  page.Embed("MenuInfo", ID_PRINTEDJOBS);
  // The header of the list stands on the line -1, which is the one above the first job.
  page.Add(ID_LIST0, "", jobsLayout.style, list_.PlaceOnLine(-1, jobsLayout.x, jobsLayout.width));
  list_.Declare(page);
}

void UI_PAGE_Info_PrintedJobs::OnEnter() {
  jobs_ = GetPrintJobs(/*validOnly=*/true);
  list_.ShowHeader({"  <Current date>|<meters>  |  <Name>", JobColumns()});
}

void UI_PAGE_Info_PrintedJobs::ShowRows() {
  list_.Show(static_cast<int>(jobs_.size()), [this](int row, int /*line*/) {
    // The list shows the last job first.
    const PrintJobRecord& job = jobs_[jobs_.size() - 1 - row];
    return ScrollingList::Row{
        fmt::format("  {}|{:.1f}  |  {}", TIME_Format(timeDate | timeHourMinute, job.startTime),
                    job.printedLength / 1000.0, job.name),  // in m
        JobColumns()};
  });
}
