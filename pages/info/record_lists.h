#pragma once

#include <string_view>
#include <vector>

#include "model/records/printed_jobs.h"
#include "pages/kit/scrolling_list.h"

/// A page of the information menu that is one list, made when the page is entered.
class RecordListPage : public OperatorPage {
 public:
  void Draw(TWFwndApi& window) override { list_.Draw(window); }
  void Refresh(bool timerTick) override;
  bool OnCommand(const TWFcommand& command) override;

 protected:
  RecordListPage(std::string_view name, const ScrollingList::Layout& layout)
      : OperatorPage(name), list_(*this, layout) {}

  virtual void ShowRows() = 0;

  const ScrollingList list_;
};

/// The head in each place, then those that were replaced.
class UI_PAGE_Info_Installed_Heads final : public RecordListPage {
 public:
  UI_PAGE_Info_Installed_Heads();
  void OnEnter() override;
  void OnLeave() override { rows_ = {}; }

 private:
  void Declare(PageBuilder& page) override;
  void ShowRows() override;

  std::vector<ScrollingList::Row> rows_;
};

/// The newest first.
class UI_PAGE_Info_PrintedJobs final : public RecordListPage {
 public:
  UI_PAGE_Info_PrintedJobs();
  void OnEnter() override;

 private:
  void Declare(PageBuilder& page) override;
  void ShowRows() override;

  PrintJobs jobs_;
};
