#include "frameworklib/ui/monitors/monitors.h"

namespace {

TWFmonitors* instance = nullptr;

}  // namespace

TWFmonitors::TWFmonitors() {
  instance = this;
}

TWFmonitors::~TWFmonitors() {
  instance = nullptr;
}

void TWFmonitors::Toggle(Kind kind) {
  if (!instance) return;
  // Each monitor's Open also closes the monitor when it is open.
  switch (kind) {
    case Kind::automation:
      return instance->automation.Open();
    case Kind::phases:
      return instance->phases.Open();
    case Kind::gateways:
      return instance->gateways.Open();
  }
}
