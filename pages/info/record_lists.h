#pragma once

#include <string_view>
#include <vector>

#include "model/records/printed_jobs.h"
#include "pages/kit/scrolling_list.h"

/// The base of the information pages that consist of one list. The list is made when the page is entered, and
/// does not change until the page is entered again.
class RecordListPage : public OperatorPage {
 public:
  void Draw(TWFwndApi& window) override { list_.Draw(window); }
  void Refresh(bool timerTick) override;
  bool OnCommand(const TWFcommand& command) override;

 protected:
  RecordListPage(std::string_view name, const ScrollingList::Layout& layout)
      : OperatorPage(name), list_(*this, layout) {}

  /// Shows those rows of the list that the scroll bar has brought into sight.
  virtual void ShowRows() = 0;

  const ScrollingList list_;
};

/// Lists the installed heads by their places, and then the heads that were replaced.
class UI_PAGE_Info_Installed_Heads final : public RecordListPage {
 public:
  UI_PAGE_Info_Installed_Heads();
  void OnEnter() override;
  /// Frees the memory of the rows, which are made again at the next visit.
  void OnLeave() override { rows_ = {}; }

 private:
  void Declare(PageBuilder& page) override;
  void ShowRows() override;

  std::vector<ScrollingList::Row> rows_;
};

/// Lists the printed jobs, the newest first.
class UI_PAGE_Info_PrintedJobs final : public RecordListPage {
 public:
  UI_PAGE_Info_PrintedJobs();
  void OnEnter() override;

 private:
  void Declare(PageBuilder& page) override;
  void ShowRows() override;

  PrintJobs jobs_;  ///< the printed jobs, the oldest first
};
