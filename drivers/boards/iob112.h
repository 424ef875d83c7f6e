#pragma once

#include <array>
#include <memory>
#include <span>

#include "drivers/boards/iob_board.h"

/// The modular I/O board: up to eight modules, each with process data of its own in both directions. The
/// module of a binding is the position, from 1. So is the first value of each key; there 0 stands for all.
///
/// Bindings and named I/O follow the list that the driver is given. The settings are written for the modules
/// that the board says it has.
class IOB112 : public IobBoard {
 public:
  /// `modules`: positions and types, as "1:106,2:131,3:105".
  static std::shared_ptr<IOB112> Create(std::string_view name, int id, std::string_view address,
                                        std::string_view modules);
  IOB112(std::string_view name, int id, std::string_view address, std::string_view modules);

  bool SetConfig(std::string_view name, TWFvalues values) override;

  /// As the board and the gateway know them.
  enum Kind : std::uint8_t { none = 0, digitalInputs = 1, digitalOutputs = 2, mixed = 3, analog = 4 };

 private:
  static constexpr int positions = 8;

  struct Module {
    Kind kind = none;
    ACC_IMAGE inputs, outputs;
    int digitalRefresh = 10, digitalFilter = 5, digitalInhibitTime = 0;
    int analogRefresh = 10, analogFilter = 8, analogInhibitTime = 0;
    std::array<int, 4> thresholds{};
    /// A bit for each output: whether it is set on an error, and to what.
    int errorMask = 0xFFFF, errorValues = 0;
  };

  void ReadModuleList(std::string_view list);
  void Describe(int position);

  /// The one at a position, all for 0, none for one that does not exist.
  [[nodiscard]] std::span<Module> ModulesAt(int position);
  template <int Module::*setting>
  void Set(int position, int value);
  void SetThreshold(int position, int input, int value);
  void KeepOutputOnError(int position, int output);
  void SetOutputOnError(int position, int output, bool value);

  bool MayBeUpdated() const override { return true; }
  int SetUp() override;
  [[nodiscard]] bool DiscoverModules();
  void WriteSettings(int position);

  std::array<Module, positions> modules_;
};
