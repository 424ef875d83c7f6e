#pragma once

#include <array>
#include <memory>
#include <span>

#include "drivers/boards/iob_board.h"

/// The driver of the modular I/O board. The board has eight positions for modules, and each position has
/// process data of its own. Bindings and settings (SetConfig) name a module by its position, from 1 to 8.
/// A setting with position 0 is for all modules.
///
/// The driver is given a list of the modules. The channels that can be bound and the names that the monitors
/// show follow this list. At the start the board itself tells which modules it has, and each of these gets
/// its settings.
class IOB112 : public IobBoard {
 public:
  /// `modules` lists the position and type of each module, as in "1:106,2:131,3:105".
  static std::shared_ptr<IOB112> Create(std::string_view name, int id, std::string_view address,
                                        std::string_view modules);
  IOB112(std::string_view name, int id, std::string_view address, std::string_view modules);

  bool SetConfig(std::string_view name, TWFvalues values) override;

  /// The kinds of modules, with the numbers that the board and the gateway use.
  enum Kind : std::uint8_t { none = 0, digitalInputs = 1, digitalOutputs = 2, mixed = 3, analog = 4 };

 private:
  static constexpr int positions = 8;

  /// What the driver keeps for one position.
  struct Module {
    Kind kind = none;
    ACC_IMAGE inputs, outputs;
    // Settings for the module, in the board's own units. SetConfig takes them by similar names. WriteSettings
    // shows which kind of module gets which settings. An inhibit time is the shortest time between two
    // messages. `digitalInhibitTime` is only kept because SetConfig accepts it: the board never gets this
    // value.
    int digitalRefresh = 10, digitalFilter = 5, digitalInhibitTime = 0;
    int analogRefresh = 10, analogFilter = 8, analogInhibitTime = 0;
    /// A threshold for each analog input. The board reports the input when its value has changed by so much.
    std::array<int, 4> thresholds{};
    /// Both words have a bit for each digital output. When the board detects an error, the outputs whose bit
    /// is set in `errorMask` take their value from `errorValues`. The other outputs stay as they are.
    int errorMask = 0xFFFF, errorValues = 0;
  };

  /// Notes the kind of each module in a list such as "1:106,2:131,3:105". Modules of an unknown type are left
  /// out, and an entry of another form ends the list.
  void ReadModuleList(std::string_view list);
  /// Makes the channels of the module in this position known, for bindings and for the monitors.
  void Describe(int position);

  /// Returns the module in this position, or all modules for position 0. Returns an empty span when there is
  /// no such position.
  [[nodiscard]] std::span<Module> ModulesAt(int position);
  // These functions store a setting. When the board starts the next time, WriteSettings gives each module the
  // settings that its kind needs. `position` is that of the module, or 0 for all modules. Inputs and outputs
  // count from 1.
  template <int Module::*setting>
  void Set(int position, int value);
  void SetThreshold(int position, int input, int value);
  /// Lets the digital output stay as it is when the board detects an error.
  void KeepOutputOnError(int position, int output);
  /// Gives the digital output this value when the board detects an error.
  void SetOutputOnError(int position, int output, bool value);

  /// This board gets updates whatever version it reports. Most other boards keep their firmware when they
  /// report the version 999 (`pinnedVersion`).
  bool MayBeUpdated() const override { return true; }
  /// Writes the board's settings. Called at each start of the machine.
  int SetUp() override;
  /// Asks the board for the kinds of its modules. Returns false when a module is not ready in time.
  [[nodiscard]] bool DiscoverModules();
  /// Writes the settings of the module in this position into the board.
  void WriteSettings(int position);

  std::array<Module, positions> modules_;
};
