#pragma once

#include <array>

#include "pages/kit/operator_page.h"

/// What the carriage carries: how many heads, and of each its port, its place along X and its voltage offset.
/// A change counts from the heads' next start on.
class UI_PAGE_HeadsLayout2 final : public OperatorPage {
 public:
  UI_PAGE_HeadsLayout2() : OperatorPage("HeadsLayout2") {}
  void OnEnter() override;
  void Refresh(bool timerTick) override;
  bool OnCommand(const TWFcommand& command) override;

 private:
  enum Section { ports, offsets, voltages, sectionCount };

  void Declare(PageBuilder& page) override;
  void AddSections(PageBuilder& page) const;
  /// Leaves as many open as the page has room for.
  void FitSections();
  void Toggle(int section);

  std::array<bool, sectionCount> isOpen_{};
};
