#include "frameworklib/core/mandate.h"

#include "platform/threads/shared.h"

namespace {

plat::Shared<std::uint32_t> stops;
thread_local const TWFmandate::Scope* innermost = nullptr;

}  // namespace

TWFmandate::TWFmandate() : stops_(stops) {}

TWFmandate TWFmandate::Endless() {
  TWFmandate mandate;
  mandate.isEndless_ = true;
  return mandate;
}

bool TWFmandate::HasEnded() const {
  return (!isEndless_ && stops_ != stops) || IsWithdrawn();
}

TWFmandate TWFmandate::While(bool (*goesOn)()) const {
  TWFmandate mandate = *this;
  mandate.goesOn_ = goesOn;
  return mandate;
}

TWFmandate TWFmandate::Current() {
  if (innermost == nullptr) return {};
  const Scope* scope = innermost;
  while (!scope->isEnded_ && scope->isInherited_) scope = scope->outer_;
  if (scope->isEnded_ || (scope->isLetGo_ && innermost->stopsAtLetGo_)) {
    return scope->mandate_.While([] { return false; });
  }
  TWFmandate mandate = scope->mandate_;
  mandate.isLetGo_ = mandate.isLetGo_ || scope->isLetGo_;
  return mandate;
}

void TWFmandate::EndAll() {
  stops.fetch_add(1);
}

TWFmandate::Scope::Scope(const TWFmandate& mandate)
    : outer_(innermost), isInherited_(false), stopsAtLetGo_(false), mandate_(mandate) {
  innermost = this;
}

TWFmandate::Scope::Scope(TWFletGo atLetGo)
    : outer_(innermost),
      isInherited_(outer_ != nullptr),
      stopsAtLetGo_(atLetGo == TWFletGo::stops || (isInherited_ && outer_->stopsAtLetGo_)),
      mandate_(Current()) {
  innermost = this;
}

TWFmandate::Scope::~Scope() {
  innermost = outer_;
}
