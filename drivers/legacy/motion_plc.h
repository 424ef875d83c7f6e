#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <string_view>
#include <vector>

#include "drivers/held_key.h"
#include "drivers/legacy/legacy_unit.h"
#include "drivers/legacy/motion_sequence.h"
#include "drivers/legacy/motion_wiper.h"
#include "drivers/timed_state.h"
#include "frameworklib/automation/control/timers.h"
#include "frameworklib/core/mandate.h"

/// The motion unit of the legacy machines, which runs the carriage (axis 0), the belt (1), the carriage's
/// height (2), the wiper and everything around the belt by itself. A machine has one.
///
/// X and Z home, move and jog; Y moves and jogs. There is no torque and no halt, and Stop ends only a jog.
/// The wiper and the homing of the moving roll (S) are asked for through the machine's words.
class Legacy_Motion_PLC : public LegacyUnit {
 public:
  /// `kind`: "Motion", or "Motion3" for the unit that also takes the moving roll's parameters.
  static std::shared_ptr<Legacy_Motion_PLC> Create(std::string_view kind, std::string_view name, int id,
                                                   std::string_view address);
  Legacy_Motion_PLC(std::string_view kind, std::string_view name, int id, std::string_view address);

  /// The first value of each key is the axis.
  bool SetConfig(std::string_view name, TWFvalues values) override;
  bool GetInfo(std::string_view name, TWFvalues arguments, TWFanswer& answer) override;

  // These wait for the cycle, and answer false when the exchange has failed or was not done in time.
  /// Reads the speed that the unit has measured on X into the machine's word; at most every 50 ms.
  bool ReadStatus() override;
  /// Has the unit latch its encoders, and reads them into the machine's positions.
  bool WriteCommands() override;
  /// Sends the parameter blocks that differ from what the unit has.
  bool UpdateOutputs() override;

  void Process() override;
  void Unload() override;

 private:
  static constexpr Model model{.statusPattern = "442222112",
                               .version = {18, 2},
                               .updateText = "Updating motion unit...",
                               .resetDelay = slotMotionResetDelay,
                               .resetAnswer = slotMotionResetAnswer};

  // Parameters and status: motion_plc.cpp.
  /// Whether the unit shows a motion, also one whose end nobody here waits for any more. Any thread but the
  /// cycle.
  [[nodiscard]] bool Moves();
  /// No bit tells of the moving roll on its way home, but its encoder does.
  [[nodiscard]] bool MovesRoll();
  bool SetUp(const UnitStatus& status) override;
  Errand::Ticket UpdateBlock1();
  Errand::Ticket UpdateBlock2();
  /// The one transfer of a cycle, if any is due.
  void TransmitUnitParameters();
  void ServeStatusRead();

  // The rest of the cycle: motion_cycle.cpp.
  enum class EncoderState { idle, waitReadyOff, sendCommand, wait, end };
  void ReadInputs();
  void RunEncoderRead();
  void CopyEncoders();
  void ReadButtons();
  void RunPressureRoll();
  void FollowPressureRoll();
  void RunMovingRoll();
  void EndPendulumWithStop();
  void RunBeeper();
  void RunAxis(int axis);
  void WriteOutputs();

  // motion_errors.cpp.
  void HandleUnitError();
  void RaiseUnitError(int code);

  struct AxisSettings {
    plat::Shared<std::int32_t> approach = 0, minThreshold = 0;
    plat::Shared<std::int32_t> keepFirst = 0, keepSecond = 0;  ///< count for Y only
    plat::Shared<bool> checksFault = false;                    ///< counts for X only
  };
  [[nodiscard]] AxisSettings& SettingsOf(int axis);
  AxisSettings x_, y_, ignored_;
  plat::Shared<std::int32_t> adjustJogSpeed_ = 0;  ///< of Y: 1 faster, -1 slower

  ParameterBlock block1_;
  std::optional<ParameterBlock> block2_;
  Errand statusRead_, encoderRead_;
  plat::Guarded<std::optional<std::int64_t>> statusReadAt_;  ///< ms
  plat::Shared<bool> isUnloaded_ = false;

  // Cycle thread.
  TimedState<EncoderState> encoderState_{"ReadEncoder", "IDLE,WAIT READY OFF,SEND CMD,WAIT,END"};
  Errand::Ticket encoderTicket_ = 0;
  const std::vector<std::unique_ptr<MotionSequence>> sequences_;
  std::array<MotionSequence*, motion_unit::axisWiper + 1> underWay_{};  ///< by axis; null while it is idle
  WiperSequence wiperCycle_{*this, WiperSequence::Kind::cycle}, wiperMove_{*this, WiperSequence::Kind::move};
  std::array<HeldKey, 4> buttons_;
  IntervalTimer pressureRollTimer_;   ///< since it was sent up or down
  TWFmandate pressureRollMandate_;    ///< from before the roll was sent down
  bool wasPressureRollDown_ = false;  ///< as its sensor has told since it was sent down
  DelayTimer emergency_;  ///< outlasts the emergency: a roll that rises in a short one may show it afterwards
  bool beeps_ = false;
  bool isErrorRaised_ = false;  ///< for the error that the unit shows
  TWFmandate pendulumMandate_;
  bool hasStopEndedPendulum_ = false, isRollAskedFor_ = false;
};

/// The texts of its errors.
void LEGACY_RegisterMotionErrors(Legacy_Motion_PLC& unit);
