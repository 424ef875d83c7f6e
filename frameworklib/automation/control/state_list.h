#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/shared.h"

/// The named indicator of a state machine, shown by the monitors. Drivers and machine tasks own one for each
/// state machine and select its states on the automation cycle. Titles and names are set before that.
class TWFstateList {
 public:
  TWFstateList();
  ~TWFstateList();
  TWFstateList(const TWFstateList&) = delete;
  TWFstateList& operator=(const TWFstateList&) = delete;

  /// A list with the same title gives up its place among those that are shown.
  void SetStates(std::string_view title, std::vector<std::string> names);
  /// The names parted by commas; blanks before a name and empty names do not count.
  void SetStateText(std::string_view title, std::string_view names);

  /// Cycle thread.
  void Select(int state);
  [[nodiscard]] int State() const { return state_; }

  /// Of the machine's name and a colon.
  [[nodiscard]] const std::string& Title() const { return title_; }
  /// The present state's name, or its number when it has none.
  [[nodiscard]] std::string Current() const;

  plat::Shared<bool> log = false;  ///< every change of state is logged

  /// Shows `look` every list, in order of registration. Meanwhile none can come, change its names or go, so
  /// it must neither wait nor make one.
  static void ForEach(const std::function<void(TWFstateList&)>& look);

 private:
  std::string title_ = "- not used here -";
  std::vector<std::string> names_;
  plat::Shared<int> state_ = 0;
  int logChannel_ = 0;
};
