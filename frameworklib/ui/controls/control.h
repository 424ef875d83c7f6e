#pragma once

#include <cstdint>
#include <string>

#include "frameworklib/ui/controls/style.h"

class TWFpage;

/// A control as it is declared. Places and sizes are in grid units (see TWFwndApi::ComputePosition).
struct TWFcontrol {
  int id = 0;
  std::uint32_t style = 0;
  double x = 0, y = 0, width = 0, height = 0;
  std::string icon = {};
  std::string name = {};  ///< by which layout files find the control
  std::string caption = {};
  TWFpage* ownerPage = nullptr;

  /// A group frame is drawn into the background and has no widget.
  [[nodiscard]] bool IsGroupFrame() const { return (style & UI_KIND_MASK) == UI_GROUP; }
};
