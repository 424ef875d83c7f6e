#include "web/machine/ink_colours.h"

#include <fmt/format.h>

#include "model/inks.h"

std::string WebInkColour(int code) {
  // The panel's colours have the form "#AARRGGBB", where AA is the opacity. On the web the opacity comes
  // last. There the transparent ink always has an opacity of 50 %, whatever AA is.
  const std::string_view panel = inkColourTable[KnownInkColour(code)].panelColour;
  if (panel.empty()) return {};
  const bool isOpaque = panel.starts_with("#FF");
  return fmt::format("#{}{}", panel.substr(3), isOpaque ? "" : "80");
}

std::string InkColourLabel(int code, std::string_view gap) {
  return fmt::format("<span class='glyphicon glyphicon-tint' style='color: {};'></span>{}{}",
                     WebInkColour(code), gap, InkColourName(code));
}
