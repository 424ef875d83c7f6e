#pragma once

#include <cstdint>
#include <string_view>

#include "drivers/held_key.h"
#include "drivers/timed_state.h"
#include "frameworklib/automation/control/timers.h"
#include "frameworklib/core/mandate.h"
#include "machine/inside/machine_axis.h"
#include "machine/unit_task.h"
#include "machine/units/edge.h"

// The rolls of the VX3. Each dancer has one switch: the unwinder's is on when the web is tight, the winder's
// when it is slack. So in automatic mode each inverter simply runs while its switch is on.

class PLOTTER;
struct RollUnit;

/// Jogs a roll by its keys, and learns its direction when that tightens the web. Cycle thread.
class VX3_RollKeys {
 public:
  virtual ~VX3_RollKeys() = default;
  /// Does nothing in automatic mode.
  void Step();

 protected:
  enum class State { idle, slow, run, waitRelease, end };

  /// `name`: as the log calls the roll.
  VX3_RollKeys(std::string_view title, const char* name, RollUnit& roll, MachineAxis drive);

  /// Called when a key has been pressed.
  virtual void Begin() = 0;
  virtual void Follow() = 0;
  [[nodiscard]] virtual bool IsTight() const = 0;

  /// Jogs a roll whose direction is not known, slowly while the web is tight.
  void JogToLearn();
  void Jog(std::int32_t speed, State next);
  void Stop(State next);
  /// 1 forward, -1 reverse, 0 none.
  [[nodiscard]] int Key() const { return key_; }

  RollUnit& roll_;
  TimedState<State> state_;

 private:
  void ReadKey();
  [[nodiscard]] bool HasSoundDrive();

  const char* const name_;
  const MachineAxis drive_;
  HeldKey held_;
  int key_ = 0;
  bool hasAskedForReset_ = false;  ///< for this press of the key
};

/// The winder's keys. Its direction is 1 when the drive winds the web up by turning forward.
class VX3_WinderKeys final : public VX3_RollKeys {
 public:
  explicit VX3_WinderKeys(PLOTTER& plotter);

 private:
  void Begin() override;
  void Follow() override;
  [[nodiscard]] bool IsTight() const override;

  bool stopsWhenTight_ = false;
};

/// The unwinder's keys. Its direction is 1 when the drive gives web by turning forward.
class VX3_UnwinderKeys final : public VX3_RollKeys {
 public:
  explicit VX3_UnwinderKeys(PLOTTER& plotter);

 private:
  void Begin() override;
  void Follow() override;
  [[nodiscard]] bool IsTight() const override;

  bool wasTight_ = false;  ///< when the key was pressed
};

/// Hands the inverters over to their switches and back, serves the keys, and watches for the media's end.
/// Needs both inverters.
class VX3_RollControlTask final : public UnitTask {
 public:
  explicit VX3_RollControlTask(PLOTTER& plotter);
  void Run() override;

 private:
  enum class State { idle, enterAuto, waitAuto, enterManual, waitManual, moving, opmodeChanged, error };

  /// Tells once when a dancer has hung slack for a time.
  class SlackWatch {
   public:
    [[nodiscard]] bool HasLasted(bool isSlack, int ms);
    void Restart() { *this = {}; }

   private:
    IntervalTimer timer_;
    bool hasTold_ = false;
  };

  void ForgetSlackRolls();
  void FollowMode();
  void AwaitModeRequest();
  void SetTerminalControl(bool on);
  void BreakSearchOff();
  void TakeUpSlack();
  void VX3_ButtonEvents();
  void WatchIdleDancers();
  void DoubtAfterStop();
  void ProveDirection();
  void PauseJob();
  void WatchMediaEnd();
  void GuardBeltJog();

  PLOTTER& plotter_;
  const MachineAxis winder_, unwinder_;
  TimedState<State> state_{"UnWinder CCS",
                           "IDLE,ENTER AUTO,WAIT AUTO,ENTER MANUAL,WAIT MANUAL,MOVING,OPMODE CHANGED,ERROR"};
  std::uint8_t mode_ = 0;       ///< the rolls' mode that was asked for last
  TWFmandate autoModeMandate_;  ///< taken when automatic mode began last; ended by a stop since then
  VX3_WinderKeys winderKeys_;
  VX3_UnwinderKeys unwinderKeys_;
  HeldKey feedKey_;
  Edge feed_, pauseKey_, beltGuard_, tight_, pullsInVain_;
  SlackWatch slackAtStart_, winderSlack_, unwinderSlack_;
  bool areAtTerminals_ = false;      ///< the inverters run while their dancers' switches are on
  bool isLeftSlack_;                 ///< the unwinder's web is slack because of a stop or a restart
  bool isDirectionDoubtful_ = true;  ///< the unwinder's roll may have been changed since it gave web
  IntervalTimer pull_;        ///< how long the roll has pulled at a tight web while its direction is doubtful
  std::int32_t tightAt_ = 0;  ///< the belt's position when the web last pulled at the unwinder
};
