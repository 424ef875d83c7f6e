#include "frameworklib/automation/control/state_list.h"

#include <algorithm>
#include <cstdio>

#include "frameworklib/automation/control/registry.h"
#include "frameworklib/core/log/logger.h"
#include "platform/blanks.h"
#include "platform/text.h"

namespace {

using Registry = TWFregistry<TWFstateList>;

constexpr std::size_t longestName = 31;  // in bytes; a longer name of a state machine is cut off

}  // namespace

TWFstateList::TWFstateList() {
  Registry::With([&](Registry::List& all) { Registry::Append(all, this); });
}

void TWFstateList::SetTitle(std::string_view title, Names names) {
  logChannel_ = TWFlogger::RegisterChannel("A.Loop");  // the channel of the automation
  // The monitors show the lists that are in the registry. `With` locks the registry, so no monitor reads the
  // title and the names while they change. `isShown` becomes false when the registry has no room for this
  // list.
  const bool isShown = Registry::With([&](Registry::List& all) {
    title_ = std::string(plat::cut(title, longestName)) + ":";
    names_ = std::move(names);
    state_ = 0;
    log = false;  // changes of state are logged only after somebody has switched that on in a monitor
    // Another list can have the same title, for example when somebody still holds a driver from before a
    // restart of the machine. This list then takes that list's place in the registry and gives up its own.
    // Otherwise this list keeps its place, or gets one at the end.
    const auto sameTitle = std::ranges::find_if(
        all, [&](const TWFstateList* list) { return list != this && list->title_ == title_; });
    if (sameTitle == all.end()) return std::ranges::count(all, this) != 0 || Registry::Append(all, this);
    // Erasing this list's own place may move the other list's place. So that place is marked by null, and
    // then looked for.
    *sameTitle = nullptr;
    std::erase(all, this);
    *std::ranges::find(all, nullptr) = this;
    return true;
  });
  if (!isShown) TWFlogger::Printf(logChannel_, "no room to show the states of %s", title_.c_str());
}

void TWFstateList::SetStateText(std::string_view title, std::string_view names) {
  Names list;
  while (!names.empty()) {
    const std::size_t end = std::min(names.find(','), names.size());
    const std::string_view name = plat::trimmed_front(names.substr(0, end));
    if (!name.empty()) list.emplace_back(name);
    names.remove_prefix(std::min(end + 1, names.size()));
  }
  SetTitle(title, std::move(list));
}

void TWFstateList::FreeNames() {
  // The registry is locked meanwhile, so no monitor is reading the names.
  Registry::With([&](Registry::List&) { names_.clear(); });
}

void TWFstateList::Unregister() {
  Registry::Remove(this);
}

void TWFstateList::Destroy() {
  Unregister();
  FreeNames();
}

void TWFstateList::Select(int state) {
  if (state_ == state) return;
  state_ = state;
  if (log) Log();
}

int TWFstateList::NextState() {
  Select(state_ + 1);
  return state_;
}

void TWFstateList::Log() const {
  NumberText number;
  TWFlogger::Printf(logChannel_, "%s %s", title_.c_str(), CurrentText(number));
}

std::string TWFstateList::Current() const {
  NumberText number;
  return CurrentText(number);
}

const char* TWFstateList::CurrentText(NumberText& number) const {
  const int state = state_;
  if (names_.empty()) return "";
  if (state >= 0 && std::cmp_less(state, names_.size())) return names_[state].c_str();
  std::snprintf(number, sizeof number, "%d", state);
  return number;
}

int TWFstateList::Count() {
  return Registry::Count();
}

std::optional<TWFstateList::Copy> TWFstateList::CopyAt(int index) {
  std::optional<Copy> copy;
  Registry::Visit(index, [&](const TWFstateList& list) { copy = {list.title_, list.Current(), list.log}; });
  return copy;
}

void TWFstateList::SetLogAt(int index, bool on) {
  Registry::Visit(index, [&](TWFstateList& list) { list.log = on; });
}

void TWFstateList::ToggleLogAt(int index) {
  Registry::Visit(index, [](TWFstateList& list) { list.log = !list.log; });
}
