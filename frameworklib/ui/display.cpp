#include "frameworklib/ui/display.h"

#include <clocale>

namespace {

/// Where windows go, unless the environment says it: the first that works.
const char* Platforms() {
  const bool hasDisplay = qEnvironmentVariableIsSet("DISPLAY") || qEnvironmentVariableIsSet("WAYLAND_DISPLAY");
  return hasDisplay ? "xcb;wayland;offscreen" : "offscreen";
}

}  // namespace

TWFdisplay::TWFdisplay()
    : name_("ELKfw"),
      option_("-platform"),
      platforms_(Platforms()),
      arguments_{name_.data(), option_.data(), platforms_.data(), nullptr},
      count_(qEnvironmentVariableIsSet("QT_QPA_PLATFORM") ? 1 : 3),
      application_(count_, arguments_) {
  // Qt has taken the locale of the environment over, and files would get decimal commas.
  std::setlocale(LC_NUMERIC, "C");
  std::setlocale(LC_TIME, "C");
}

bool TWFdisplay::IsInMemory() {
  return QGuiApplication::platformName() == "offscreen";
}
