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
  if (id != 0) byId_[id] = &parm;  // 0: the parameter has no id
}

void TWFparmRegistry::Remove(TWFparm& parm) {
  // `ended` is declared before the lock, so the store in it is destroyed when the lock is free again.
  // Destroying the store waits for the saver thread, and meanwhile nobody else has to wait for the lock.
  std::unique_ptr<TWFparmStore> ended;
  const std::scoped_lock lock(mutex_);
  std::erase(parms_, &parm);
  if (parm.id() != 0) {
    // Several parameters may have the same id. From now on, the latest of those that remain is found by the
    // id.
    const auto other = std::find_if(parms_.rbegin(), parms_.rend(),
                                    [&](const TWFparm* one) { return one->id() == parm.id(); });
    byId_[parm.id()] = other == parms_.rend() ? nullptr : *other;
  }
  if (!parm.name().empty()) {
    // The store points to all parameters with names, also to this one, so the store has to end too. That does
    // no harm, because a parameter with a name is destroyed only when the program ends.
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
    // Parameters without an id have the id 0. For them the subtraction gives the largest unsigned number, so
    // they come last.
    return static_cast<unsigned>(a->id() - 1) < static_cast<unsigned>(b->id() - 1);
  });
  return all;
}

TWFparmStore& TWFparmRegistry::MakeStore() {
  const std::scoped_lock lock(mutex_);
  if (!ownedStore_) {
    ownedStore_ = std::make_unique<TWFparmStore>(parms_);
    // Other threads find the store by this pointer without the lock, so it is set only when the store is
    // ready.
    store_.store(ownedStore_.get(), std::memory_order_release);
  }
  return *ownedStore_;
}
