#include "frameworklib/core/parameters/parm_registry.h"

#include <algorithm>
#include <stdexcept>
#include <utility>

#include "frameworklib/core/parameters/parm.h"

TWFparmRegistry& TWFparmRegistry::Instance() {
  static TWFparmRegistry& instance = *new TWFparmRegistry;
  return instance;
}

void TWFparmRegistry::CheckNew(std::string_view name, int id) const {
  if (id < 0 || id >= idLimit) throw std::logic_error("Parameter ID out of bound");
  if (!name.empty() && Store()) throw std::logic_error("Cannot create new named parms after 'Load()'");
}

void TWFparmRegistry::Add(TWFparm& parm) {
  const int id = parm.id();
  const std::scoped_lock lock(mutex_);
  CheckNew(parm.name(), id);
  parms_.push_back(&parm);
  if (id != 0) byId_[id] = &parm;
}

void TWFparmRegistry::Remove(TWFparm& parm) {
  std::unique_ptr<TWFparmStore> ended;  // waits for its saver after the lock
  const std::scoped_lock lock(mutex_);
  std::erase(parms_, &parm);
  if (parm.id() != 0) {
    // A parameter that had the same id before can be found again.
    const auto other = std::find_if(parms_.rbegin(), parms_.rend(),
                                    [&](const TWFparm* one) { return one->id() == parm.id(); });
    byId_[parm.id()] = other == parms_.rend() ? nullptr : *other;
  }
  if (!parm.name().empty()) {
    store_ = nullptr;
    ended = std::move(ownedStore_);
  }
}

TWFparm* TWFparmRegistry::Find(int id) const {
  return id > 0 && id < idLimit ? byId_[id].load(std::memory_order_acquire) : nullptr;
}

std::vector<TWFparm*> TWFparmRegistry::All() const {
  const std::scoped_lock lock(mutex_);
  std::vector<TWFparm*> all = parms_;
  std::ranges::stable_sort(all, [](const TWFparm* a, const TWFparm* b) {
    // Parameters without an id (0) come last.
    return static_cast<unsigned>(a->id() - 1) < static_cast<unsigned>(b->id() - 1);
  });
  return all;
}

TWFparmStore& TWFparmRegistry::MakeStore() {
  const std::scoped_lock lock(mutex_);
  if (!ownedStore_) {
    ownedStore_ = std::make_unique<TWFparmStore>(parms_);
    store_.store(ownedStore_.get(), std::memory_order_release);
  }
  return *ownedStore_;
}
