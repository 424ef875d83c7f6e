#pragma once

#include <memory>

#include "drivers/boards/iob_board.h"
#include "drivers/object_settings.h"

/// The latched I/O board: 8 digital inputs (channels 9 to 16 are their latches), 2 analog inputs with a
/// threshold action each (their latches are the digital channels 25 and 26), 4 digital and 2 analog outputs.
///
/// Once the board is set up, "DI Set Latch Time" and "AI Set Threshold Action" write to it at once, on the
/// caller's thread. A threshold action that is given earlier is dropped.
class IOB224 : public IobBoard {
 public:
  static std::shared_ptr<IOB224> Create(std::string_view name, int id, std::string_view address);
  IOB224(std::string_view name, int id, std::string_view address);

  bool SetConfig(std::string_view name, TWFvalues values) override;

 private:
  int SetUp() override;

  void SetThreshold(int input, int value);
  void KeepOutputOnError(int output);
  void SetOutputOnError(int output, bool value);
  void KeepAnalogOutputOnError(int output);
  void SetAnalogOutputOnError(int output, int value);
  void SetLatchTime(int input, int ms);
  void SetThresholdAction(int input, int action, int threshold, int ms, int flag);

  ACC_IMAGE inputs_, analogInputs_, outputs_, analogOutputs_;
  ObjectSettings settings_;
  std::uint16_t inputInhibitTime_ = 0, analogInhibitTime_ = 0;  ///< 100 µs
  plat::Shared<bool> isSetUp_ = false;
};
