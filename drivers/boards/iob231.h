#pragma once

#include <memory>

#include "drivers/boards/iob_board.h"
#include "drivers/object_settings.h"
#include "frameworklib/automation/control/timers.h"

/// The temperature controller: two temperatures and one more analog input, 8 digital inputs (channels 9 to 16
/// are their latches), 4 digital outputs, and a PID controller that runs on the board. The driver raises the
/// board's errors, and resets its alarm when the auxiliary probe has cooled down again.
///
/// "SetPoint", "Run" and ResetFault act at once, from any thread. Of the other settings those that were given
/// are written at the start.
class IOB231 : public IobBoard {
 public:
  static std::shared_ptr<IOB231> Create(std::string_view name, int id, std::string_view address);
  IOB231(std::string_view name, int id, std::string_view address);

  bool SetConfig(std::string_view name, TWFvalues values) override;
  bool GetInfo(std::string_view name, TWFvalues arguments, TWFanswer& answer) override;
  bool ResetFault() override;
  void Process() override;

 private:
  int SetUp() override;

  void KeepOutputOnError(int output);
  void SetOutputOnError(int output, bool value);
  void SetLatchTime(int input, int ms);
  [[nodiscard]] std::string ErrorMessage() const;

  void WatchErrors();
  void ResetAlarmOnceCool();
  void StopWithoutSetPointOrOnAlarm();
  void LogController();

  ACC_IMAGE inputs_, temperatures_, status_, terms_, outputs_, control_;
  ObjectSettings settings_;
  int inputInhibitMs_ = 100;
  std::int64_t alarmTemperature_ = 0;  ///< of the auxiliary probe, as the board has it
  plat::Shared<int> errors_ = 0;       ///< a bit for each, as last seen
  IntervalTimer logTimer_;
};
