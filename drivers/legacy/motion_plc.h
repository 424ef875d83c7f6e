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

/// The driver of the motion unit of the legacy machines. This unit moves the carriage (axis 0), the belt (1),
/// the height of the heads (2) and the wiper, and switches everything around the belt. The driver tells the
/// unit what to do by single bits, and reads from other bits what the unit does. A machine has one motion
/// unit.
///
/// The pressure roll is lowered onto the media where the media enters the belt. On many machines this roll
/// can also move along the belt. It is then called the moving roll as well, and is the axis S (3).
///
/// X and Z can home, move and jog; Y can move and jog. The unit cannot move an axis by a torque. It cannot
/// halt a motion either, so Stop ends only a jog. The wiper, and a homing of the moving roll (S), are
/// requested through the machine's words.
///
/// SetConfig has these settings. The first value of each is an axis, and the unit gets the others as settings
/// of this axis:
/// - "Approach", "MinThreshold" {axis, levels}: for X and Y
/// - "KeepPosition" {axis, slow torque, fast torque}: for Y
/// - "CheckDriverFault" {axis, on}: for X, which then does not begin a move while a drive has a fault
/// - "AdjustJogSpeed" {any axis, step}: a running jog of Y gets faster while `step` is 1, and slower at -1
///
/// GetInfo answers these questions:
/// - "AccDecRamp" {last, scale, lowest, first}: how far X moves, in encoder counts, while its speed rises to
/// the level `last`. RampDistance in the source tells what the other values mean. Only the tests ask for
/// this.
/// - "EncoderRange": the highest position that the encoders reach
/// - "Moves": whether the unit moves something. The cycle's thread must not ask for this, because the answer
/// may have to wait for the cycle.
class Legacy_Motion_PLC : public LegacyUnit {
 public:
  /// Makes the driver. `kind` is "Motion", or "Motion3" for the unit that also takes the settings of the
  /// moving roll.
  static std::shared_ptr<Legacy_Motion_PLC> Create(std::string_view kind, std::string_view name, int id,
                                                   std::string_view address);
  Legacy_Motion_PLC(std::string_view kind, std::string_view name, int id, std::string_view address);

  bool SetConfig(std::string_view name, TWFvalues values) override;
  bool GetInfo(std::string_view name, TWFvalues arguments, TWFanswer& answer) override;

  // These functions wait for the cycle, and return false when the exchange has failed or was not done in
  // time. After Unload there is no cycle to wait for: ReadStatus and WriteCommands then do nothing and return
  // true, and UpdateOutputs returns false if the unit lacks a setting.
  /// Reads the speed of X that the unit has measured into `Plotter.motionUnit.measuredXSpeed`. Does nothing
  /// if the last reading is less than 50 ms old.
  bool ReadStatus() override;
  /// In spite of its name, this function has the unit read its encoders, and copies their positions into the
  /// machine's words.
  bool WriteCommands() override;
  /// Sends the parameter blocks whose settings have changed, and waits until the unit has them.
  bool UpdateOutputs() override;

  void Process() override;
  void Unload() override;

 private:
  static constexpr Model model{.statusPattern = "442222112",
                               .version = {18, 2},
                               .updateText = "Updating motion unit...",
                               .resetDelay = slotMotionResetDelay,
                               .resetAnswer = slotMotionResetAnswer};

  // These functions deal with parameters and status, and are defined in motion_plc.cpp.
  /// Returns true while the unit moves something, also when nobody waits for the end of that motion any more.
  /// While the cycle runs, its thread must not call this, because the function may wait for the cycle.
  [[nodiscard]] bool Moves();
  /// Returns true while the moving roll turns. No status bit shows the roll's homing, so this function
  /// compares two readings of the roll's encoder.
  [[nodiscard]] bool MovesRoll();
  /// Sends the parameter blocks to a unit that is being connected.
  bool SetUp(const UnitStatus& status) override;
  /// Copies the present settings of the axes and of the units around the belt into parameter block 1. The
  /// cycle then sends the block if the unit does not have all of them yet. Returns the ticket of the
  /// transfer.
  Errand::Ticket UpdateBlock1();
  /// Copies the present settings of the moving roll into parameter block 2. The cycle then sends the block if
  /// the unit does not have all of them yet. Returns the ticket of the transfer. Only for a "Motion3".
  Errand::Ticket UpdateRollBlock();
  /// Called in each cycle. Does one of the transfers that are due: a parameter block, or the status for
  /// ReadStatus. The cycle waits for the unit meanwhile, so each cycle does only one transfer.
  void TransmitUnitParameters();
  /// Reads the status object for whoever waits in ReadStatus.
  void ServeStatusRead();

  // These functions do most of each cycle's work, and are defined in motion_cycle.cpp.
  /// The steps in which the unit is asked to read its encoders.
  enum class EncoderState { idle, waitReadyOff, sendCommand, wait, end };
  /// Copies what the unit tells into the machine's words and the axes' status.
  void ReadInputs();
  /// Carries on with the reading of the encoders. While nobody asks for a reading, copies the positions that
  /// the unit shows.
  void RunEncoderRead();
  /// Copies the positions that the unit shows into the machine's words and the axes.
  void CopyEncoders();
  /// Copies the keys of the machine, and tells the panel of each key that was just pressed.
  void ReadButtons();
  /// Lowers or raises the pressure roll as the machine's words ask for it.
  void RunPressureRoll();
  /// Keeps the pressure roll down while the operator has selected it, unless a stop has sent it up. Otherwise
  /// keeps the roll up.
  void FollowRollSelection();
  /// Tells the unit how the moving roll has to move, and when it has to home.
  void RunMovingRoll();
  /// Ends the swinging of the moving roll when a stop has come.
  void EndPendulumAfterStop();
  /// Switches the beeper on and off in turn while it is to beep.
  void RunBeeper();
  /// Begins the next request to the axis, or carries on with the present one.
  void RunAxis(int axis);
  /// Copies the machine's words for outputs into the bits that the unit gets.
  void WriteOutputs();

  // These functions deal with the unit's errors, and are defined in motion_errors.cpp.
  /// Called in each cycle. While the unit shows an error, ends the jogs and has the error reset. Raises the
  /// error when it appears.
  void HandleUnitError();
  /// Translates the unit's own code into an error of the driver or of an axis, and raises that. Does nothing
  /// for some codes, such as that of an emergency.
  void RaiseUnitError(int code);

  /// The settings that SetConfig stores for an axis.
  struct AxisSettings {
    plat::Shared<std::int32_t> approach = 0, minThreshold = 0;
    plat::Shared<std::int32_t> slowTorque = 0, fastTorque = 0;  ///< used for Y only
    plat::Shared<bool> checksFault = false;                     ///< used for X only
  };
  [[nodiscard]] AxisSettings& SettingsOf(int axis);
  /// The settings of X and Y. `ignored_` takes those of all other axes, which the unit does not use.
  AxisSettings x_, y_, ignored_;
  /// The step that the setting "AdjustJogSpeed" has set. 1 makes a running jog of Y faster, and -1 slower.
  plat::Shared<std::int32_t> jogSpeedStep_ = 0;

  ParameterBlock block1_;
  std::optional<ParameterBlock> rollBlock_;  ///< parameter block 2, which only a "Motion3" gets
  /// What other threads leave to the cycle: to read the status object, and to have the encoders read.
  Errand statusRead_, encoderRead_;
  plat::Guarded<std::optional<std::int64_t>> statusReadAt_;  ///< when ReadStatus last read the status, in ms
  plat::Shared<bool> isUnloaded_ = false;                    ///< no cycle runs the driver any more

  // Only the cycle uses the following members, and Unload once the cycle has ended.
  TimedState<EncoderState> encoderState_{"ReadEncoder", "IDLE,WAIT READY OFF,SEND CMD,WAIT,END"};
  Errand::Ticket encoderTicket_ = 0;  ///< the request that the present reading of the encoders answers
  /// One sequence for each kind of motion of each axis.
  const std::vector<std::unique_ptr<MotionSequence>> sequences_;
  /// The sequence that each axis is just carrying out; null while the axis is idle.
  std::array<MotionSequence*, motion_unit::axisWiper + 1> underWay_{};
  WiperSequence wiperCycle_{*this, WiperSequence::Kind::cycle}, wiperMove_{*this, WiperSequence::Kind::move};
  std::array<HeldKey, 4> buttons_;
  IntervalTimer pressureRollTimer_;  ///< measures how long ago the pressure roll was sent up or down
  /// The mandate with which the pressure roll goes down. A stop that comes on the way down ends the mandate,
  /// and can send the roll back up. While the roll is not on its way down, each cycle takes a new mandate, so
  /// that a stop that is already over does not count on the next way down.
  TWFmandate pressureRollMandate_;
  bool wasPressureRollDown_ = false;  ///< the sensor has seen the roll down since it was sent there
  /// Shows an emergency until some seconds after its end. An emergency cuts the air of the pressure roll. The
  /// roll then rises, and must not come down by itself when the air is back. After a short emergency the
  /// roll's sensor may show the rise only when the emergency is over.
  DelayTimer emergency_;
  bool beeps_ = false;           ///< the beeper is on at this moment
  bool isErrorHandled_ = false;  ///< RaiseUnitError was already called for the error that the unit shows
  /// The mandate with which the moving roll swings to and fro. The next stop ends the mandate, and with it
  /// the swinging.
  TWFmandate pendulumMandate_;
  /// `isRollAskedFor_` is true when this cycle began with a request to lower the pressure roll
  /// (`lowerRequest`) that no stop had ended. `wasRollAskedFor_` tells the same of the cycle before. When
  /// only the first is true, the request is new. If a stop has ended the roll's swinging, the roll then
  /// swings again (EndPendulumAfterStop). That function cannot look at `lowerRequest` itself: if the roll is
  /// already down, RunPressureRoll has cleared the request just before.
  bool isRollAskedFor_ = false, wasRollAskedFor_ = false;
};

/// Registers the texts of the unit's errors. To be called by whoever makes the driver.
void LEGACY_RegisterMotionErrors(Legacy_Motion_PLC& unit);
