#include "frameworklib/core/mandate.h"

#include "frameworklib/core/log/logger.h"
#include "platform/threads/shared.h"
#include "platform/threads/thread.h"

namespace {

/// How many stops each area has had since the program's start.
plat::Shared<std::uint32_t> stopsOfCarriage, stopsOfMedia;
/// The scope that the thread has made last and that still lives, or null.
thread_local const TWFmandate::Scope* innermost = nullptr;

}  // namespace

TWFmandate::TWFmandate() : stopsOfCarriage_(stopsOfCarriage), stopsOfMedia_(stopsOfMedia) {}

TWFmandate TWFmandate::Endless() {
  TWFmandate mandate;
  mandate.isEndless_ = true;
  return mandate;
}

bool TWFmandate::HasEnded() const {
  const bool hasCarriageStopped = area_ != TWFarea::media && stopsOfCarriage_ != stopsOfCarriage;
  const bool hasMediaStopped = area_ != TWFarea::carriage && stopsOfMedia_ != stopsOfMedia;
  return (!isEndless_ && (hasCarriageStopped || hasMediaStopped)) || IsWithdrawn();
}

bool TWFmandate::TellIfMissing(std::string_view motion) const {
  if (!isMissing_) return false;
  TWFlogger::Printf(0, "Refusing %.*s: thread \"%s\" has taken no mandate", static_cast<int>(motion.size()),
                    motion.data(), plat::current_thread_name().c_str());
  return true;
}

TWFmandate TWFmandate::For(TWFarea area) const {
  TWFmandate mandate = *this;
  mandate.area_ = area;
  return mandate;
}

TWFmandate TWFmandate::While(bool (*goesOn)()) const {
  TWFmandate mandate = *this;
  mandate.goesOn_ = goesOn;
  return mandate;
}

TWFmandate TWFmandate::Current() {
  if (innermost == nullptr) {
    TWFmandate none;
    none.isMissing_ = true;
    return none;
  }
  if (innermost->isAnew_) return {};  // a mandate that is taken now
  // Goes outwards to the scope that was given the mandate, or to one in which the mandate was withdrawn.
  const Scope* scope = innermost;
  while (!scope->isEnded_ && scope->isInherited_) scope = scope->outer_;
  const bool isWithdrawn = scope->isEnded_ || (scope->isLetGo_ && innermost->stopsAtLetGo_);
  if (isWithdrawn) {
    return scope->mandate_.While([] { return false; });
  }
  // The innermost scope may be for one area alone, while the mandate is for all.
  TWFmandate mandate = scope->mandate_.For(innermost->mandate_.area_);
  mandate.isLetGo_ = mandate.isLetGo_ || scope->isLetGo_;
  return mandate;
}

void TWFmandate::EndAll() {
  End(TWFarea::all);
}

void TWFmandate::End(TWFarea area) {
  if (area != TWFarea::media) stopsOfCarriage.fetch_add(1);
  if (area != TWFarea::carriage) stopsOfMedia.fetch_add(1);
}

TWFmandate::Scope::Scope(const TWFmandate& mandate)
    : outer_(innermost), isInherited_(false), stopsAtLetGo_(false), mandate_(mandate) {
  innermost = this;
}

TWFmandate::Scope::Scope(Anew) : outer_(innermost), isAnew_(true), isInherited_(false), stopsAtLetGo_(false) {
  innermost = this;
}

TWFmandate::Scope::Scope(TWFletGo atLetGo)
    : outer_(innermost),
      // Within a scope of the kind Anew this one takes a mandate of its own, which all of its motions then
      // share.
      isInherited_(outer_ != nullptr && !outer_->isAnew_),
      stopsAtLetGo_(atLetGo == TWFletGo::stops || (isInherited_ && outer_->stopsAtLetGo_)),
      mandate_(Current()) {
  innermost = this;
}

TWFmandate::Scope::Scope(TWFarea area)
    : outer_(innermost),
      isInherited_(outer_ != nullptr && !outer_->isAnew_),
      stopsAtLetGo_(isInherited_ && outer_->stopsAtLetGo_),
      mandate_(Current().For(area)) {
  innermost = this;
}

TWFmandate::Scope::~Scope() {
  innermost = outer_;
}
