#pragma once

#include <memory>

#include "drivers/boards/iob_board.h"
#include "drivers/object_settings.h"

/// The driver of the I/O board with latches. A latch is a copy of an input that the board can keep on when
/// the signal has gone. The board has these channels:
/// - digital inputs 1 to 8, and their latches as the digital inputs 9 to 16
/// - analog inputs 1 and 2; the latches of their thresholds are the digital inputs 25 and 26
/// - digital outputs 1 to 4
/// - analog outputs 1 and 2
///
/// Each analog input also has a threshold action: something that the board does by itself when the input
/// reaches a threshold.
///
/// The driver keeps its settings until the board starts. Only a threshold action that is given before the
/// board is set up gets lost, and has to be given again. Once the board is set up, "DI Set Latch Time" and
/// "AI Set Threshold Action" write to it at once, and their caller waits for it.
class IOB224 : public IobBoard {
 public:
  static std::shared_ptr<IOB224> Create(std::string_view name, int id, std::string_view address);
  IOB224(std::string_view name, int id, std::string_view address);

  bool SetConfig(std::string_view name, TWFvalues values) override;

 private:
  /// Writes the board's settings. Called at each start of the machine.
  int SetUp() override;

  // These functions carry out the settings whose names they resemble. Inputs and outputs count from 1. When
  // the board detects an error, an output keeps its value (Keep…OnError) or gets the given one (Set…OnError).
  void SetThreshold(int input, int value);
  void KeepOutputOnError(int output);
  void SetOutputOnError(int output, bool value);
  void KeepAnalogOutputOnError(int output);
  void SetAnalogOutputOnError(int output, int value);
  /// Sets the time of a digital input's latch, which can keep a copy of the input on when the signal has
  /// gone. With 0 the latch is switched off. The board counts this time in units of 10 ms and has one byte
  /// for it, so a time above 2550 ms loses its high bits.
  void SetLatchTime(int input, int ms);
  /// Tells the board what it has to do by itself when an analog input reaches `threshold`. What `action`,
  /// `ms` and `flag` mean is up to the board's firmware. Before the board is set up, this function does
  /// nothing. The caller then has to give the action again later, as each homing of the machine does.
  void SetThresholdAction(int input, int action, int threshold, int ms, int flag);

  ACC_IMAGE inputs_, analogInputs_, outputs_, analogOutputs_;
  ObjectSettings settings_;
  /// The shortest times between two messages with digital and with analog inputs, in units of 100 µs.
  std::uint16_t inputInhibitTime_ = 0, analogInhibitTime_ = 0;
  plat::Shared<bool> isSetUp_ = false;  ///< the board has got its settings
};
