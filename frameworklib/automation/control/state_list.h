#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>
#include <vector>

#include "platform/threads/shared.h"

/// Holds the present state of one state machine and the names of its states, which the monitors show. Drivers
/// and machine tasks own one list for each of their state machines. They select its states on the automation
/// cycle, as numbers or as values of an enumeration of their own. Title and names are set while the machine
/// does not run.
class TWFstateList {
 public:
  using Names = std::vector<std::string>;

  /// Adds the list to those that the monitors show, if there is room. Until the list gets a title, the
  /// monitors call it "- not used here -", for example when it belongs to a unit that the machine does not
  /// have.
  TWFstateList();
  TWFstateList(std::string_view title, Names names) { SetTitle(title, std::move(names)); }
  ~TWFstateList() { Unregister(); }
  TWFstateList(const TWFstateList&) = delete;
  TWFstateList& operator=(const TWFstateList&) = delete;

  /// Sets the name of the state machine and those of its states. Selects state 0 and switches logging off. If
  /// another list has the same title, the monitors show this list in place of the other list. Two lists can
  /// have one title after a restart of the machine, while somebody still holds a former driver.
  void SetTitle(std::string_view title, Names names);
  // Init and SetStates are other names for SetTitle.
  void Init(std::string_view title, Names names) { SetTitle(title, std::move(names)); }
  void SetStates(std::string_view title, Names names) { SetTitle(title, std::move(names)); }
  /// Does the same as SetTitle with the names in one text, separated by commas. Blanks before a name and
  /// empty names do not count.
  void SetStateText(std::string_view title, std::string_view names);

  /// Forgets the names. The monitors then show an empty text for the state.
  void FreeNames();
  /// Takes the list away from the monitors.
  void Unregister();
  /// Takes the list away from the monitors and forgets the names.
  void Destroy();

  // To be called on the cycle thread.
  /// Selects a state, and logs the change if `log` is true. SetState is another name for Select.
  void Select(int state);
  template <class State>
  requires std::is_enum_v<State>
  void Select(State state) { Select(static_cast<int>(state)); }
  void SetState(auto state) { Select(state); }
  /// Selects the state with the next number and returns it.
  int NextState();
  /// Writes the title and the present state into the log of the automation.
  void Log() const;

  template <class State = int>
  [[nodiscard]] State GetState() const {
    return static_cast<State>(state_.load());
  }
  /// Returns the state machine's name with a colon behind it.
  [[nodiscard]] const std::string& Title() const { return title_; }
  /// Returns the name of the present state, or its number when the state has no name. Returns an empty text
  /// when no state has a name.
  [[nodiscard]] std::string Current() const;

  plat::Shared<bool> log = false;  ///< while true, every change of state is logged

  // These functions are for the monitors. Any thread may call them. `index` is the list's place among those
  // that the monitors show. For an index without a list they return nothing and change nothing.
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
  /// Returns the text of the present state. Takes no memory, because a change of state is logged on the
  /// cycle. `number` is room for the text of a state that has no name.
  [[nodiscard]] const char* CurrentText(NumberText& number) const;

  std::string title_ = "- not used here -";
  Names names_;
  plat::Shared<int> state_ = 0;
  int logChannel_ = 0;
};

/// The name under which tasks and drivers use the class.
using StateMachine = TWFstateList;
