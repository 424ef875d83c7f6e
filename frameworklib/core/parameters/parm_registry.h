#pragma once

#include <array>
#include <atomic>
#include <memory>
#include <mutex>
#include <string_view>
#include <vector>

#include "frameworklib/core/parameters/parm_store.h"

class TWFparm;

/// The parameters that can be found by id or name. Any thread; finding takes no lock.
class TWFparmRegistry {
 public:
  /// The ids are also those of the panel's controls.
  static constexpr int idLimit = 16384;

  /// Never destroyed, as static parameters outlive every other static object.
  static TWFparmRegistry& Instance();

  /// Throws std::logic_error for an id beyond the limit, and for a name after the first Load.
  void CheckNew(std::string_view name, int id) const;
  /// Throws as CheckNew.
  void Add(TWFparm& parm);
  void Remove(TWFparm& parm);

  [[nodiscard]] TWFparm* Find(int id) const;
  [[nodiscard]] std::vector<TWFparm*> All() const;

  /// The store of the named parameters; null before the first Load, which makes it.
  [[nodiscard]] TWFparmStore* Store() const { return store_.load(std::memory_order_acquire); }
  TWFparmStore& MakeStore();

 private:
  std::array<std::atomic<TWFparm*>, idLimit> byId_{};
  mutable std::mutex mutex_;
  std::vector<TWFparm*> parms_;  ///< in the order of their making
  std::unique_ptr<TWFparmStore> ownedStore_;
  std::atomic<TWFparmStore*> store_ = nullptr;
};
