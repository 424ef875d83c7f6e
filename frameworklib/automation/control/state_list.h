#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>
#include <vector>

#include "platform/threads/shared.h"

/// The state of a state machine with the names of its states, shown by the monitors. Drivers and machine
/// tasks own one for each state machine and select its states on the automation cycle, as numbers or as
/// values of their own enumeration. Title and names are set while the machine does not run.
class TWFstateList {
 public:
  using Names = std::vector<std::string>;

  TWFstateList();
  TWFstateList(std::string_view title, Names names) { SetTitle(title, std::move(names)); }
  ~TWFstateList() { Unregister(); }
  TWFstateList(const TWFstateList&) = delete;
  TWFstateList& operator=(const TWFstateList&) = delete;

  /// Begins anew in state 0, without logging. A list with the same title gives up its place among those that
  /// are shown.
  void SetTitle(std::string_view title, Names names);
  void Init(std::string_view title, Names names) { SetTitle(title, std::move(names)); }
  void SetStates(std::string_view title, Names names) { SetTitle(title, std::move(names)); }
  /// The names parted by commas; blanks before a name and empty names do not count.
  void SetStateText(std::string_view title, std::string_view names);

  void FreeNames();
  /// The monitors do not show the list any more.
  void Unregister();
  /// Unregister and FreeNames.
  void Destroy();

  // Cycle thread.
  void Select(int state);
  template <class State>
  requires std::is_enum_v<State>
  void Select(State state) { Select(static_cast<int>(state)); }
  void SetState(auto state) { Select(state); }
  /// Selects the state that follows and returns it.
  int NextState();
  /// Writes title and state on the automation's channel.
  void Log() const;

  template <class State = int>
  [[nodiscard]] State GetState() const {
    return static_cast<State>(state_.load());
  }
  /// The state machine's name and a colon.
  [[nodiscard]] const std::string& Title() const { return title_; }
  /// The present state's name, or its number when it has none.
  [[nodiscard]] std::string Current() const;

  plat::Shared<bool> log = false;  ///< every change of state is logged

  // For the monitors, any thread: the lists by their index, in order of registration. An index without a list
  // gives nothing and changes nothing.
  struct Copy {
    std::string title, current;
    bool log = false;
  };
  [[nodiscard]] static int Count();
  [[nodiscard]] static std::optional<Copy> CopyAt(int index);
  static void SetLogAt(int index, bool on);
  static void ToggleLogAt(int index);

 private:
  using NumberText = char[12];
  /// `number` is room for the text of a state without a name.
  [[nodiscard]] const char* CurrentText(NumberText& number) const;

  std::string title_ = "- not used here -";
  Names names_;
  plat::Shared<int> state_ = 0;
  int logChannel_ = 0;
};

/// As tasks and drivers call it.
using StateMachine = TWFstateList;
