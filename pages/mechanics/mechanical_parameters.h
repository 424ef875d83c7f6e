#pragma once

#include <optional>

#include "pages/kit/operator_page.h"

/// The parameters of axes and units as a tree, the calibrations that find some of them, and the switches that
/// take field devices out.
class UI_PAGE_MechanicalParametersTree final : public OperatorPage {
 public:
  UI_PAGE_MechanicalParametersTree() : OperatorPage("MechanicalParametersTree") {}

  void OnEnter() override;
  bool OnCommand(const TWFcommand& command) override;

 private:
  void Declare(PageBuilder& page) override;
  void Toggle(int group);

  std::optional<int> openGroup_;
};
