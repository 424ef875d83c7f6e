#pragma once

#include <atomic>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/threads/shared.h"
#include "platform/threads/thread.h"
#include "platform/threads/wait.h"

class TWFparm;

/// The parameters of one file, which are those whose names begin with the same word: "Settings.Skin" is in
/// "Settings.par".
struct TWFparmGroup {
  TWFparmGroup(std::string fileName, plat::Event& changedEvent)
      : file(std::move(fileName)), changed(changedEvent) {}

  /// Notes that a parameter of this group has changed, and wakes the saver thread. Any thread may call this,
  /// also the automation cycle, as it never waits.
  void CountChange();

  const std::string file;
  std::vector<const TWFparm*> parms;  ///< in the order of their names
  std::atomic<int> modified = 0;      ///< how many changes the file lacks
  plat::Event& changed;               ///< wakes the saver thread

  /// False before the file was read, and for a file that is there but cannot be used. Such a file is left as
  /// it is, because writing it would lose what it holds.
  std::atomic<bool> mayWrite = false;
};

/// Keeps the parameters that have names: finds them, reads their files, and saves each change a second after
/// it was made. The thread that saves is called the saver.
class TWFparmStore {
 public:
  /// Enters the parameters that have names into the table in which Find looks, and sorts them into groups,
  /// one for each file. Parameters of the list that have no name are left out.
  explicit TWFparmStore(const std::vector<TWFparm*>& parms);
  /// Ends the saver thread. If it is just saving, waits until that is done. Changes that are not saved by
  /// then are not written any more.
  ~TWFparmStore();
  TWFparmStore(const TWFparmStore&) = delete;
  TWFparmStore& operator=(const TWFparmStore&) = delete;

  /// Returns the parameter with that full name, or null.
  [[nodiscard]] TWFparm* Find(std::string_view name) const;
  /// Returns true when a file with that content holds at least one parameter of this program. Otherwise the
  /// file is damaged, or belongs to another program.
  [[nodiscard]] bool HoldsParameters(std::string_view content) const;

  /// Reads every file. Returns false when a file is missing or cannot be used. The first call starts the
  /// saver thread. That thread raises the error errorInvalidData for each file that is there but cannot be
  /// opened or holds no parameter.
  bool Load();
  /// Reads those of the files that `files` names, in any letter case. Returns false when one can't be used.
  bool Reload(const std::vector<std::string>& files);
  /// Writes the files of all groups that have changed. Returns false when a file could not be written. When
  /// this returns true, every change made before the call is on disk, even if another thread was just writing
  /// it. The first failed save of a file raises errorCannotSave. Further ones do not, until the file could be
  /// saved again. With `checkBound`, the parameters first take over what the program has written into their
  /// bound variables.
  bool Save(bool checkBound);

  /// Returns the stored text of one parameter, read straight from its file. None when the file does not hold
  /// the parameter. This also works before the first TWFparm::Load, when there is no store yet.
  [[nodiscard]] static std::optional<std::string> ReadFromFile(std::string_view name);

 private:
  /// One place of the hash table that finds a parameter by its name.
  struct Slot {
    std::size_t hash = 0;
    std::string_view name;
    TWFparm* parm = nullptr;  ///< null: the place is free
  };

  /// Reads the group's file, and sets the group's parameters to the stored values. Returns false when the
  /// file is missing or cannot be used. The caller holds LockDataFiles().
  bool LoadGroup(TWFparmGroup& group);
  /// Writes the group's file if a parameter of the group has changed since the last save. Returns false when
  /// changes could not be written. The caller holds LockDataFiles().
  bool SaveGroup(TWFparmGroup& group);

  /// The body of the saver thread. It saves each change about a second after the change was made. Every ten
  /// seconds it also takes over what the program has written into bound variables.
  void SaverThread();
  /// Raises errorInvalidData for each file in `unreadableFiles_`.
  void TellOfUnreadableFiles();

  std::vector<TWFparm*> parms_;  ///< in the order of their names
  /// All names one after the other. The slots point into this text, so a look-up does not read the
  /// parameters, which lie far apart in memory.
  std::string names_;
  std::vector<Slot> slots_;  ///< a hash table with open addressing; its size is a power of two
  std::map<std::string, TWFparmGroup, std::less<>> groups_;  ///< by the names of their files
  /// The files that cannot be used and that the operator was not told of yet. Used under LockDataFiles().
  std::vector<std::string> unreadableFiles_;
  plat::Shared<int> logChannel_ = 0;

  // `changed_` wakes the saver thread after a change, and `stop_` ends it.
  plat::Event changed_;
  plat::Event stop_{plat::Event::Reset::manual};
  std::once_flag saverStarted_;
  plat::Thread saver_;
};
