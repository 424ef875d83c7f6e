#include "frameworklib/automation/control/state_list.h"

#include <algorithm>

#include "frameworklib/core/log/logger.h"

namespace {

constexpr std::size_t maxLists = 128;

/// Never destroyed: lists in static objects leave it at the program's end.
plat::Guarded<std::vector<TWFstateList*>>& Registry() {
  static auto& registry = *new plat::Guarded<std::vector<TWFstateList*>>;
  return registry;
}

}  // namespace

TWFstateList::TWFstateList() {
  Registry().with([&](std::vector<TWFstateList*>& all) {
    if (all.size() < maxLists) all.push_back(this);
  });
}

TWFstateList::~TWFstateList() {
  Registry().with([&](std::vector<TWFstateList*>& all) { std::erase(all, this); });
}

void TWFstateList::SetStates(std::string_view title, std::vector<std::string> names) {
  logChannel_ = TWFlogger::RegisterChannel("A.Loop");
  const bool isShown = Registry().with([&](std::vector<TWFstateList*>& all) {
    title_ = std::string(title) + ":";
    names_ = std::move(names);
    state_ = 0;
    log = false;
    const auto sameTitle = std::ranges::find_if(
        all, [&](const TWFstateList* list) { return list != this && list->title_ == title_; });
    if (sameTitle != all.end()) {
      *sameTitle = nullptr;
      std::erase(all, this);
      *std::ranges::find(all, nullptr) = this;
    } else if (std::ranges::find(all, this) == all.end()) {
      if (all.size() >= maxLists) return false;
      all.push_back(this);
    }
    return true;
  });
  if (!isShown) TWFlogger::Printf(logChannel_, "no room to show the states of %s", title_.c_str());
}

void TWFstateList::SetStateText(std::string_view title, std::string_view names) {
  std::vector<std::string> list;
  while (!names.empty()) {
    const std::size_t end = std::min(names.find(','), names.size());
    std::string_view name = names.substr(0, end);
    name.remove_prefix(std::min(name.find_first_not_of(' '), name.size()));
    if (!name.empty()) list.emplace_back(name);
    names.remove_prefix(std::min(end + 1, names.size()));
  }
  SetStates(title, std::move(list));
}

void TWFstateList::Select(int state) {
  if (state_ == state) return;
  state_ = state;
  if (log) TWFlogger::Printf(logChannel_, "%s %s", title_.c_str(), Current().c_str());
}

std::string TWFstateList::Current() const {
  const int state = state_;
  if (state >= 0 && static_cast<std::size_t>(state) < names_.size()) return names_[state];
  return names_.empty() ? std::string() : std::to_string(state);
}

void TWFstateList::ForEach(const std::function<void(TWFstateList&)>& look) {
  Registry().with([&](std::vector<TWFstateList*>& all) {
    for (TWFstateList* const list : all) look(*list);
  });
}
