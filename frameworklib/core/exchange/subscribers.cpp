#include "frameworklib/core/exchange/subscribers.h"

#include <algorithm>
#include <mutex>
#include <string>
#include <utility>

#include "frameworklib/core/exchange/link_queue.h"
#include "frameworklib/core/parameters/parm.h"
#include "platform/text.h"

bool TWFsubscriberList::AddSubscriber(std::shared_ptr<TWFlinkQueue> link, std::uint64_t handle) {
  const std::scoped_lock lock(mutex_);
  const auto free = std::ranges::find(entries_, nullptr, &Entry::link);
  if (free == entries_.end()) return false;
  *free = {std::move(link), handle};
  count_.fetch_add(1);
  return true;
}

void TWFsubscriberList::RemoveSubscriber(const TWFlinkQueue* link) {
  // The subscriber leaves the list under the lock, but is destroyed only when the lock is released. It may be
  // the last owner of the link's queue, which is then destroyed too. The automation cycle also takes this
  // lock, and must not wait for that.
  Entry removed;
  const std::scoped_lock lock(mutex_);
  const auto entry = std::ranges::find(entries_, link, [](const Entry& e) { return e.link.get(); });
  if (entry == entries_.end()) return;
  std::swap(removed, *entry);
  count_.fetch_add(-1);
}

template <class Send>
void TWFsubscriberList::QueueToAll(Send send) {
  if (IsEmpty()) return;
  const std::scoped_lock lock(mutex_);
  for (Entry& entry : entries_) {
    if (entry.link) entry.missed = !send(entry);
  }
}

void TWFsubscriberList::QueueValue(const TWFshvar& variable, bool force) {
  QueueToAll([&](Entry& entry) { return entry.link->SendValue(variable, entry.handle, force); });
}

void TWFsubscriberList::QueueParmText(const TWFparm& parm, bool force) {
  if (IsEmpty()) return;
  ReadParmText(parm);
  QueueToAll([&](Entry& entry) { return entry.link->SendParmText(parmText_, entry.handle, force); });
}

void TWFsubscriberList::ReadParmText(const TWFparm& parm) {
  // Several threads may change the parameter at the same time. Each of them first changes it, then draws a
  // number here, and then reads the text. So the text with the highest number contains the changes of all
  // threads with lower numbers, and must not be replaced by their texts.
  const std::uint64_t turn = ++turns_;
  std::string text = plat::any_from_utf8(parm.Format(TWFparm::forDisplay), parmTextSize - 1);
  const std::scoped_lock lock(mutex_);
  if (turn < parmTextTurn_) return;
  parmTextTurn_ = turn;
  parmText_.swap(text);
}

void TWFsubscriberList::QueueFlag(bool flag) {
  QueueToAll([&](Entry& entry) { return entry.link->SendFlag(flag, entry.handle); });
}

template <class Send>
bool TWFsubscriberList::QueueMissed(const TWFlinkQueue* link, Send send) {
  const std::scoped_lock lock(mutex_);
  for (Entry& entry : entries_) {
    if (entry.link.get() == link && entry.missed) entry.missed = !send(entry);
  }
  return std::ranges::none_of(entries_, [link](const Entry& e) { return e.link.get() == link && e.missed; });
}

bool TWFsubscriberList::QueueMissedValue(const TWFshvar& variable, const TWFlinkQueue* link) {
  return QueueMissed(
      link, [&](Entry& entry) { return entry.link->SendValue(variable, entry.handle, /*force=*/true); });
}

bool TWFsubscriberList::QueueMissedParmText(const TWFparm& parm, const TWFlinkQueue* link) {
  ReadParmText(parm);
  return QueueMissed(
      link, [&](Entry& entry) { return entry.link->SendParmText(parmText_, entry.handle, /*force=*/true); });
}
