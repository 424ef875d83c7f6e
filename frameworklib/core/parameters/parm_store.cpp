#include "frameworklib/core/parameters/parm_store.h"

#include <algorithm>
#include <bit>
#include <functional>
#include <utility>

#include "frameworklib/core/data_files.h"
#include "frameworklib/core/log/logger.h"
#include "frameworklib/core/parameters/parm.h"
#include "frameworklib/core/parameters/parm_files.h"
#include "frameworklib/core/parameters/parm_registry.h"
#include "frameworklib/core/write_filter.h"
#include "platform/clock.h"
#include "platform/files/files.h"
#include "platform/text.h"

namespace {

/// The time between two looks at what the program has written into bound variables.
constexpr int scanPeriodMs = 10'000;
constexpr int saveDelayMs = 1000;                ///< the time between a change and its save
constexpr std::uint64_t largestFile = 16 << 20;  ///< in bytes; a larger parameter file is not read

/// Returns the name of the file that holds the parameter.
std::string FileOf(std::string_view parameterName) {
  return std::string(parameterName.substr(0, parameterName.find('.'))) + ".par";
}

/// One line of a parameter file.
struct StoredValue {
  std::string name, text;
};

/// Returns the lines "name=value" of a file. All other lines are passed over.
std::vector<StoredValue> StoredValues(std::string_view content) {
  if (content.starts_with("\xEF\xBB\xBF")) content.remove_prefix(3);  // the mark by which editors know UTF-8
  std::vector<StoredValue> values;
  for (const std::string& line : plat::text_lines(content)) {
    const std::size_t equals = line.find('=');
    if (equals == line.npos) continue;
    values.push_back({line.substr(0, equals), plat::utf8_from_any(line.substr(equals + 1))});
  }
  return values;
}

}  // namespace

void TWFparmGroup::CountChange() {
  // With the release order, the thread that takes the count in SaveGroup also sees the new value.
  modified.fetch_add(1, std::memory_order_release);
  changed.set();
}

TWFparmStore::TWFparmStore(const std::vector<TWFparm*>& parms) {
  // The map sorts the parameters by name. Of two with the same name only the one that was made later gets
  // into the store. The other one is neither found by its name nor saved.
  std::map<std::string_view, TWFparm*> byName;
  for (TWFparm* parm : parms) {
    if (!parm->name_.empty()) byName[parm->name_] = parm;
  }
  // More than half of the places stay free, so a search soon ends at a free one.
  slots_.resize(std::bit_ceil(2 * byName.size() + 1));
  // The slots point into `names_`, and not to the names in the parameters, which lie far apart in memory. So
  // a search is faster. All names are put together before the first slot is made, because a text that grows
  // may move.
  for (const auto& [name, parm] : byName) names_ += name;
  std::string_view names = names_;  // the names that have no slot yet
  for (const auto& [name, parm] : byName) {
    parms_.push_back(parm);

    // The lowest bits of the hash tell the place in the table. If that place is taken, the next free one is
    // used.
    const std::size_t hash = std::hash<std::string_view>()(name);
    std::size_t place = hash;
    while (slots_[place & (slots_.size() - 1)].parm) ++place;
    slots_[place & (slots_.size() - 1)] = {hash, names.substr(0, name.size()), parm};
    names.remove_prefix(name.size());

    // The parameters of one file form a group, which `groups_` finds by the name of the file. The group
    // itself gets that name too, and the event by which it wakes the saver thread. Each parameter gets a
    // pointer to its group, to count its changes there.
    std::string file = FileOf(name);
    TWFparmGroup& group = groups_.try_emplace(file, file, changed_).first->second;
    group.parms.push_back(parm);
    parm->group_.store(&group, std::memory_order_release);
  }
}

TWFparmStore::~TWFparmStore() {
  // The groups are about to go, so the parameters must no longer count their changes there.
  for (TWFparm* parm : parms_) parm->group_ = nullptr;
  // The member `saver_` is destroyed next, and that waits until the thread has ended.
  stop_.set();
}

TWFparm* TWFparmStore::Find(std::string_view name) const {
  const std::size_t hash = std::hash<std::string_view>()(name);
  // The constructor has put each parameter into the first free place from the one that its hash tells. So the
  // search begins at that place too, and ends at the first free one.
  for (std::size_t place = hash;; ++place) {
    const Slot& slot = slots_[place & (slots_.size() - 1)];
    if (!slot.parm) return nullptr;
    if (slot.hash == hash && slot.name == name) return slot.parm;
  }
}

bool TWFparmStore::HoldsParameters(std::string_view content) const {
  return std::ranges::any_of(StoredValues(content),
                             [this](const StoredValue& value) { return Find(value.name) != nullptr; });
}

bool TWFparmStore::Load() {
  logChannel_ = TWFlogger::RegisterChannel("Parms");
  // The lock keeps other threads from saving while the files are read.
  const auto lock = LockDataFiles();
  bool complete = true;
  for (auto& [file, group] : groups_) {
    if (!LoadGroup(group)) complete = false;
  }
  std::call_once(saverStarted_, [this] {
    saver_ = plat::Thread("Parameter saver", plat::Priority::lowest, [this] { SaverThread(); });
  });
  return complete;
}

bool TWFparmStore::Reload(const std::vector<std::string>& files) {
  const auto lock = LockDataFiles();
  bool complete = true;
  for (auto& [file, group] : groups_) {
    const auto isThisFile = [&](const std::string& path) { return plat::equal_ignoring_case(path, file); };
    if (std::ranges::any_of(files, isThisFile) && !LoadGroup(group)) complete = false;
  }
  return complete;
}

bool TWFparmStore::LoadGroup(TWFparmGroup& group) {
  const auto content = plat::read_file(group.file, largestFile);
  const bool isMissing = !content && !plat::file_status(group.file);
  // A file that is there but cannot be read, or holds no parameter of this program, must not be overwritten,
  // because its content would be lost.
  group.mayWrite = isMissing || (content && HoldsParameters(*content));
  // A missing file is to be written with the present values, so all of them count as changed. The saver
  // thread is not woken for that. It writes them when it next wakes, within about 10 s.
  if (isMissing) group.modified += static_cast<int>(group.parms.size());
  if (!group.mayWrite) {
    TWFlogger::Printf(logChannel_, "cannot read %s, it is left as it is", group.file.c_str());
    unreadableFiles_.push_back(group.file);
    // The saver thread is woken, because it tells the operator of such a file.
    changed_.set();
  }
  if (isMissing || !group.mayWrite) return false;
  for (const StoredValue& value : StoredValues(*content)) {
    // A file may hold parameters that no longer exist. Their lines are passed over.
    TWFparm* const parm = Find(value.name);
    if (!parm || parm->Read(value.text, /*strictChoices=*/false, TWFparm::Source::file)) continue;
    TWFlogger::Printf(logChannel_, "%s: refused %s=%s", group.file.c_str(), value.name.c_str(),
                      value.text.c_str());
  }
  return true;
}

bool TWFparmStore::Save(bool checkBound) {
  if (checkBound) {
    for (TWFparm* parm : parms_) parm->TellBoundChange();
  }
  // The files for which an error has to be raised. That is done after this function has given the lock back,
  // because no lock should be held while other parts of the program answer an error.
  std::vector<std::string> newlyFailed;
  auto lock = LockDataFiles();
  bool complete = true;
  for (auto& [file, group] : groups_) {
    if (const int changes = group.modified; changes != 0 && group.mayWrite) {
      TWFlogger::Printf(logChannel_, "saving %s (%d items modified)", file.c_str(), changes);
    }
    // NoteSave returns true at the first failed save of the file, and then not again until the file could be
    // saved. So the operator is told once.
    const bool isSaved = SaveGroup(group);
    if (NoteSave(file, isSaved)) newlyFailed.push_back(file);
    if (isSaved) continue;
    TWFlogger::Printf(logChannel_, "cannot write %s", file.c_str());
    complete = false;
  }
  lock.unlock();
  for (const std::string& file : newlyFailed) ReportFailedSave(file);
  return complete;
}

bool TWFparmStore::SaveGroup(TWFparmGroup& group) {
  // Changes that must not be written count as a failed save.
  if (!group.mayWrite) return group.modified == 0;
  // The count is taken before the values are read. So a change that comes from now on is counted anew, and
  // saved by the next call.
  const int changes = group.modified.exchange(0, std::memory_order_acquire);
  if (changes == 0) return true;
  std::string content;
  for (const TWFparm* parm : group.parms) {
    content += parm->name_ + '=' + plat::any_from_utf8(parm->Format(TWFparm::forFile)) + "\r\n";
  }
  if (WriteFilter_ReplaceFile(group.file, content)) return true;
  // The changes are still not on disk, so the next call tries again.
  group.modified += changes;
  return false;
}

void TWFparmStore::SaverThread() {
  std::int64_t nextScan = plat::ticks_ms() + scanPeriodMs;
  while (!stop_.is_set()) {
    const auto wait = std::clamp<std::int64_t>(nextScan - plat::ticks_ms(), 0, scanPeriodMs);
    // The thread sleeps until there is a change or the next look at the bound variables is due.
    const auto ready = plat::wait_any({&stop_, &changed_}, static_cast<int>(wait));
    TellOfUnreadableFiles();
    // After a change there is a delay, in which more changes can join. The event `stop_` ends the delay and
    // the thread, without another save. At its end the program saves all changes itself, by TWFparm::SaveAll.
    if (ready && stop_.wait(saveDelayMs)) return;
    const bool isScanDue = plat::ticks_ms() >= nextScan;
    Save(isScanDue);
    if (isScanDue) nextScan = plat::ticks_ms() + scanPeriodMs;
  }
}

void TWFparmStore::TellOfUnreadableFiles() {
  // Whoever loads the parameters holds this lock until all files are read. So the operator is told after
  // that.
  auto lock = LockDataFiles();
  const std::vector<std::string> files = std::exchange(unreadableFiles_, {});
  lock.unlock();  // no lock should be held while other parts of the program answer an error
  for (const std::string& file : files) ReportUnreadableFile(file);
}

std::optional<std::string> TWFparmStore::ReadFromFile(std::string_view name) {
  const auto content = plat::read_file(FileOf(name), largestFile);
  if (!content) return std::nullopt;
  for (const StoredValue& value : StoredValues(*content)) {
    if (value.name == name) return value.text;
  }
  return std::nullopt;
}

bool PARM_Reload(const std::vector<std::string>& files) {
  return TWFparmRegistry::Instance().MakeStore().Reload(files);
}
