#pragma once

#include <cstdint>
#include <string>

#include "frameworklib/ui/controls/style.h"

class TWFpage;

/// A control as a page or window declares it. The window makes a TWFwidget of each control but the group
/// frames. Places and sizes are in grid units (see TWFwndApi::ComputePosition). With a width or height of 0
/// the control takes the size of its caption, icon or lamp, or else of one cell.
struct TWFcontrol {
  int id = 0;               ///< the id of the widget, of its command and of its parameter
  std::uint32_t style = 0;  ///< the bits of style.h
  double x = 0, y = 0, width = 0, height = 0;
  std::string icon = {};         ///< the name of a picture, as UI_LoadImage takes it
  std::string name = {};         ///< the name by which layout files find the control
  std::string caption = {};      ///< may hold keys in angle brackets, which are translated
  TWFpage* ownerPage = nullptr;  ///< the page that declares the control

  /// True for a group frame, which is drawn into the background and has no widget.
  [[nodiscard]] bool IsGroupFrame() const { return (style & UI_KIND_MASK) == UI_GROUP; }
};
