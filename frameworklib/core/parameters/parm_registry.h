#pragma once

#include <array>
#include <atomic>
#include <memory>
#include <mutex>
#include <string_view>
#include <vector>

#include "frameworklib/core/parameters/parm_store.h"

class TWFparm;

/// The list of all parameters that can be found by their id or name. Any thread may use it, and finding takes
/// no lock.
class TWFparmRegistry {
 public:
  /// Ids are below this number, and 0 stands for a parameter without an id. A parameter has the same id as
  /// the panel's control that shows it.
  static constexpr int idLimit = 16384;

  /// Returns the only registry. It is never destroyed, because static parameters still use it when they are
  /// destroyed at the end of the process.
  static TWFparmRegistry& Instance();

  /// Throws std::logic_error when no parameter with that name and id can be added. The reason is either an id
  /// that is out of range, or a name while there is a store (see Store), because TWFparmStore takes no
  /// further parameters.
  void CheckNew(std::string_view name, int id) const;
  /// Adds a parameter that has an id or a name. Throws as CheckNew does. Of several parameters with one id,
  /// Find returns the latest.
  void Add(TWFparm& parm);
  /// Takes the parameter out. If it has a name, this also ends the store, which points to all parameters with
  /// names. From then on none of them is saved or found by its name. So parameters with names have to live
  /// until the program ends.
  void Remove(TWFparm& parm);

  /// Returns the parameter with that id, or null.
  [[nodiscard]] TWFparm* Find(int id) const;
  /// Returns all parameters: first those with an id, in the order of their ids, then those that have only a
  /// name, in the order in which they were made.
  [[nodiscard]] std::vector<TWFparm*> All() const;

  /// Returns the store of the parameters with names, which saves them and finds them by name. Null before the
  /// first TWFparm::Load.
  [[nodiscard]] TWFparmStore* Store() const { return store_.load(std::memory_order_acquire); }
  /// Returns the store of the parameters with names. When there is no store yet, makes one of all parameters
  /// with names that exist by then.
  TWFparmStore& MakeStore();

 private:
  std::array<std::atomic<TWFparm*>, idLimit> byId_{};
  mutable std::mutex mutex_;
  std::vector<TWFparm*> parms_;  ///< in the order of their making
  std::unique_ptr<TWFparmStore> ownedStore_;
  // The same store as `ownedStore_`, for readers without the lock.
  std::atomic<TWFparmStore*> store_ = nullptr;
};
