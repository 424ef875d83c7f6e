#pragma once

#include <array>

#include "pages/kit/operator_page.h"

/// The page with the layout of the heads on the carriage: how many there are, and for each head its port on a
/// head controller, its place along the carriage's way, and its voltage offset. Changed numbers of heads and
/// changed ports count from the heads' next start on.
class UI_PAGE_HeadsLayout2 final : public OperatorPage {
 public:
  UI_PAGE_HeadsLayout2() : OperatorPage("HeadsLayout2") {}
  void OnEnter() override;
  void Refresh(bool timerTick) override;
  bool OnCommand(const TWFcommand& command) override;

 private:
  /// The parts of the page that have a field for each head. The operator opens and closes them.
  enum Section { ports, offsets, voltages, sectionCount };

  void Declare(PageBuilder& page) override;
  /// Adds the titles of all sections, and the fields of those that are open.
  void AddSections(PageBuilder& page) const;
  /// Closes sections when more are open than the page has room for. When there is room for all, opens all.
  void FitSections();
  /// Answers a touch of a section's title: opens or closes the section, and closes others for which the page
  /// then has no room. Where the page has room for all sections, they all stay open.
  void Toggle(int section);

  std::array<bool, sectionCount> isOpen_{};  ///< for each Section
};
