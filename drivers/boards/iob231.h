#pragma once

#include <memory>

#include "drivers/boards/iob_board.h"
#include "drivers/object_settings.h"
#include "frameworklib/automation/control/timers.h"

/// The driver of the temperature board. A PID controller on the board brings a temperature to a set point.
/// The board has these channels:
/// - analog inputs 1 to 3: the temperatures of the main and the auxiliary probe, and one more input
/// - digital inputs 1 to 8, and latched copies of them as the digital inputs 9 to 16
/// - digital outputs 1 to 4
///
/// The driver raises the errors that the board reports. The board can also show an alarm, and the driver then
/// keeps the PID controller off. When the auxiliary probe was too hot and has cooled down again, the driver
/// resets the alarm.
///
/// The settings "SetPoint" (in 0.1 °C) and "Run" are for the controller. They act at once, and any thread may
/// give them. Any thread may also call ResetFault. The other settings are written when the board starts, but
/// only those that were given.
class IOB231 : public IobBoard {
 public:
  static std::shared_ptr<IOB231> Create(std::string_view name, int id, std::string_view address);
  IOB231(std::string_view name, int id, std::string_view address);

  bool SetConfig(std::string_view name, TWFvalues values) override;
  bool GetInfo(std::string_view name, TWFvalues arguments, TWFanswer& answer) override;
  /// Tells the board to reset its alarm, and returns true.
  bool ResetFault() override;
  void Process() override;

 private:
  /// Writes the board's settings. Called at each start of the machine.
  int SetUp() override;

  // These functions carry out the settings whose names they resemble. Inputs and outputs count from 1. When
  // the board detects an error, KeepOutputOnError lets an output stay as it is, and SetOutputOnError gives it
  // `value`.
  void KeepOutputOnError(int output);
  void SetOutputOnError(int output, bool value);
  void SetLatchTime(int input, int ms);
  /// Returns the answer to infoErrorMessage. It is empty when the board reports no error.
  [[nodiscard]] std::string ErrorMessage() const;

  // The steps of each cycle.
  /// Raises an error when the board reports other errors than in the last cycle.
  void WatchErrors();
  /// Tells the board to reset its alarm when the auxiliary probe was too hot and has cooled down again. Takes
  /// this order back once it is no longer needed, also when ResetFault has given it.
  void ResetAlarmOnceCool();
  /// Switches the PID controller off while there is no set point or the board has an alarm.
  void StopWithoutSetPointOrOnAlarm();
  /// Logs the set point, the temperature, and the output of the PID controller with its parts: once a minute
  /// while the controller is told to run, and in every cycle while it is off but has a set point and no
  /// alarm.
  void LogController();

  /// The images of the process data. `terms_` has the output of the PID controller and its three parts.
  ACC_IMAGE inputs_, temperatures_, status_, terms_, outputs_, control_;
  ObjectSettings settings_;
  int inputInhibitMs_ = 100;           ///< the shortest time between two messages with digital inputs
  std::int64_t alarmTemperature_ = 0;  ///< the limit of the auxiliary probe, in 0.1 °C
  plat::Shared<int> errors_ = 0;       ///< the errors that the board reported last, a bit for each
  IntervalTimer logTimer_;
};
