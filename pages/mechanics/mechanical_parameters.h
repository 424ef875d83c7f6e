#pragma once

#include <optional>

#include "pages/kit/operator_page.h"

/// The page with the parameters of the machine's axes and units. They stand in a tree, beside buttons that
/// find some of the values by a calibration. At the right the page has a switch for each field device. While
/// a device is switched off, the program runs the machine without it.
class UI_PAGE_MechanicalParametersTree final : public OperatorPage {
 public:
  UI_PAGE_MechanicalParametersTree() : OperatorPage("MechanicalParametersTree") {}

  void OnEnter() override;
  bool OnCommand(const TWFcommand& command) override;

 private:
  void Declare(PageBuilder& page) override;
  /// Opens the group with this number, or closes it when it is open.
  void Toggle(int group);

  std::optional<int> openGroup_;  ///< the number of the open group, from 0; empty while all are closed
};
