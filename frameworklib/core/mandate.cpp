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
  // A thread has a mandate, the right to begin motions, only while a Scope on this thread lives.
  if (innermost == nullptr) {
    TWFmandate none;
    none.isMissing_ = true;
    return none;
  }
  // This scope gives each request of its thread a new mandate, which is taken now.
  if (innermost->isAnew_) return {};
  // An inner scope usually inherits its mandate. So the search goes outwards, to the scope that was given the
  // mandate, or to one in which the mandate was withdrawn.
  const Scope* scope = innermost;
  while (!scope->isEnded_ && scope->isInherited_) scope = scope->outer_;
  // The scope that was given the mandate notes in isLetGo_ that the operator has let go of his arrow. But the
  // innermost scope decides what its motions do then. Either they stop, because their mandate counts as
  // withdrawn. Or they go on to their end, and isLetGo_ below only keeps the next motion from beginning.
  const bool isWithdrawn = scope->isEnded_ || (scope->isLetGo_ && innermost->stopsAtLetGo_);
  if (isWithdrawn) {
    return scope->mandate_.While([] { return false; });  // the same mandate, but withdrawn for good
  }
  // The mandate may be for the whole machine, and the innermost scope for one area alone. The area of the
  // innermost scope counts.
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

// This constructor makes a scope for a sequence of motions, or for one of its steps. While the scope lives,
// the thread's motions have the scope's mandate, unless the thread makes another scope within it. `atLetGo`
// tells what the motions do when the operator lets go of his arrow. If the motions of the scope around this
// one stop then, those of the new scope stop too.
TWFmandate::Scope::Scope(TWFletGo atLetGo)
    : outer_(innermost),
      // Usually the new scope keeps the mandate of the scope around it. But a scope that was made with `Anew`
      // gives each request a new mandate, so it has none that could be kept. Within such a scope the new
      // scope takes one mandate now, which all of its motions then share. Without any scope around the new
      // one, the thread still has no mandate.
      isInherited_(outer_ != nullptr && !outer_->isAnew_),
      stopsAtLetGo_(atLetGo == TWFletGo::stops || (isInherited_ && outer_->stopsAtLetGo_)),
      // `innermost` is still the scope around this one, so Current returns the mandate that holds there.
      mandate_(Current()) {
  innermost = this;
}

// This constructor makes a scope that keeps the mandate of the scope around it, but only for `area`: the side
// of the carriage or that of the media. A stop of the other side then no longer ends the scope's motions.
TWFmandate::Scope::Scope(TWFarea area)
    : outer_(innermost),
      // A scope that was made with `Anew` gives each request a new mandate, so it has none that could be
      // kept. Within such a scope the new scope takes one mandate now, which all of its motions share.
      isInherited_(outer_ != nullptr && !outer_->isAnew_),
      stopsAtLetGo_(isInherited_ && outer_->stopsAtLetGo_),
      // `innermost` is still the scope around this one, so Current returns the mandate that holds there.
      mandate_(Current().For(area)) {
  innermost = this;
}

TWFmandate::Scope::~Scope() {
  innermost = outer_;
}
