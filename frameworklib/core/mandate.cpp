#include "frameworklib/core/mandate.h"

#include "platform/threads/shared.h"

namespace {

plat::Shared<std::uint32_t> stops;
thread_local const TWFmandate::Scope* innermost = nullptr;

}  // namespace

TWFmandate::TWFmandate() : stops_(stops) {}

bool TWFmandate::Holds() const {
  return stops_ == stops;
}

TWFmandate TWFmandate::Current() {
  return innermost != nullptr ? TWFmandate(innermost->stops_) : TWFmandate();
}

void TWFmandate::EndAll() {
  stops.fetch_add(1);
}

TWFmandate::Scope::Scope(const TWFmandate& mandate) : outer_(innermost), stops_(mandate.stops_) {
  innermost = this;
}

TWFmandate::Scope::~Scope() {
  innermost = outer_;
}
