#pragma once

#include "pages/kit/operator_page.h"

/// A page in a frame over the panel, with the settings of the washer that cleans the belt: its water, brushes
/// and blades. The status pane opens it.
class UI_PAGE_WasherOptions final : public OperatorPage {
 public:
  UI_PAGE_WasherOptions();
  bool OnCommand(const TWFcommand& command) override;

 private:
  void Declare(PageBuilder& page) override;
};
