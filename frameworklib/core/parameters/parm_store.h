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

/// The parameters of one file.
struct TWFparmGroup {
  TWFparmGroup(std::string fileName, plat::Event& changedEvent)
      : file(std::move(fileName)), changed(changedEvent) {}

  /// Any thread, the automation cycle included: never waits.
  void CountChange();

  const std::string file;
  std::vector<const TWFparm*> parms;  ///< in the order of their names
  std::atomic<int> modified = 0;      ///< changes since the file was written
  plat::Event& changed;

  /// False for a file that is there but can't be read: writing it would lose what it holds.
  std::atomic<bool> mayWrite = false;
};

/// The named parameters: finds them, reads their files and saves changed ones a second after the change.
class TWFparmStore {
 public:
  /// Takes those of the parameters that have names.
  explicit TWFparmStore(const std::vector<TWFparm*>& parms);
  /// Ends the saver, after the pass that it may be in.
  ~TWFparmStore();
  TWFparmStore(const TWFparmStore&) = delete;
  TWFparmStore& operator=(const TWFparmStore&) = delete;

  [[nodiscard]] TWFparm* Find(std::string_view name) const;
  /// Whether any line of a file with that content is a parameter of this program. Else the file is damaged,
  /// or another program's.
  [[nodiscard]] bool HoldsParameters(std::string_view content) const;

  /// Reads every file; false when one could not be read. The first call starts the saver, which raises
  /// errorInvalidData for each file that is there and holds no parameter, or can't be opened.
  bool Load();
  /// Writes the files of changed groups. On return every change made before the call is on disk, also when
  /// another thread was just writing it; false when a file could not be written. The first failure of each
  /// file raises errorCannotSave.
  bool Save(bool checkBound);

  /// The stored text of one parameter, from its file.
  [[nodiscard]] static std::optional<std::string> ReadFromFile(std::string_view name);

 private:
  struct Slot {
    std::size_t hash = 0;
    std::string_view name;
    TWFparm* parm = nullptr;
  };

  // Under LockDataFiles().
  bool LoadGroup(TWFparmGroup& group);
  bool SaveGroup(TWFparmGroup& group);

  void SaverThread();
  void TellOfUnreadableFiles();

  std::vector<TWFparm*> parms_;  ///< in the order of their names
  std::string names_;            ///< in one piece, which spares each look-up a distant read
  std::vector<Slot> slots_;      ///< a hash table with open addressing; its size is a power of two
  std::map<std::string, TWFparmGroup, std::less<>> groups_;
  std::vector<std::string> unreadableFiles_;  ///< of which nobody was told; under LockDataFiles()
  plat::Shared<int> logChannel_ = 0;

  plat::Event changed_;
  plat::Event stop_{plat::Event::Reset::manual};
  std::once_flag saverStarted_;
  plat::Thread saver_;
};
