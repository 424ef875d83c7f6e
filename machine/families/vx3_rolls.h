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

// The tasks of the VX3's rolls. Each roll's dancer has only one switch. The unwinder's switch is on while the
// web is tight, the winder's while the web is slack. So in automatic mode an inverter simply runs while the
// switch of its dancer is on.
//
// A roll can be put in either way round. Its direction tells which way its motor has to turn, and is learned
// when a jog by key has tightened a slack web.

class PLOTTER;
struct RollUnit;

/// Jogs one roll by its keys while the rolls are in manual mode, and learns the roll's direction when a jog
/// tightens the web. Cycle thread.
class VX3_RollKeys {
 public:
  virtual ~VX3_RollKeys() = default;
  /// To be called in every cycle. The roll jogs while a key is held. The jog ends earlier when it may tear
  /// the web, or when it has tightened the web. The key then has to be released before the roll jogs again.
  /// Without `takesJogs` the keys are only read, because the inverter follows the switch of the roll's
  /// dancer.
  void Step(bool takesJogs);
  /// Lets the roll turn as if its key for this direction was held: 1 forward, -1 reverse. This lasts until
  /// the function is called with 0, and goes before the roll's own keys.
  void HoldKey(int direction) { heldByTask_ = direction; }

 protected:
  enum class State {
    idle,
    slow,         ///< the roll jogs slowly, because it may be pulling at a tight web
    run,          ///< the key is held, and Follow watches the web
    waitRelease,  ///< the task has stopped the jog, and the key has to be released
    end,          ///< the jog has ended, and the motor comes to a stand
  };

  /// The monitors show the state under `title`. The log calls the roll `name`.
  VX3_RollKeys(std::string_view title, const char* name, RollUnit& roll, MachineAxis drive);

  /// Called in state `idle` when a key has been pressed. Begins the jog, unless the jog would tear the web.
  virtual void Begin() = 0;
  /// Called in each cycle of state `run` while the key is held. Stops the jog when the web must not get any
  /// tighter. If the jog has tightened a slack web, also learns the roll's direction.
  virtual void Follow() = 0;
  /// Returns true while the roll's dancer shows a tight web.
  [[nodiscard]] virtual bool IsTight() const = 0;

  /// Jogs a roll whose direction is not known. The jog begins slowly when the web is tight, because it may
  /// pull at the web.
  void JogToLearn();
  /// Begins a jog in the direction of the key, at `speed` rpm, and enters the state `next`.
  void Jog(std::int32_t speed, State next);
  /// Ends the jog, and enters the state `next`.
  void Stop(State next);
  /// Returns the direction of the key that is pressed: 1 forward, -1 reverse, 0 when no key may move the
  /// roll.
  [[nodiscard]] int KeyDirection() const { return keyDirection_; }

  RollUnit& roll_;
  TimedState<State> state_;

 private:
  void ReadKey();
  [[nodiscard]] bool HasSoundDrive();

  const char* const name_;
  const MachineAxis drive_;
  HeldKey heldKey_;
  int keyDirection_ = 0, heldByTask_ = 0;
  int jogKey_ = 0;  ///< the direction of the key that has begun the jog
  /// True when the present press of a key has asked for the inverter's reset. It then does not ask again.
  bool hasAskedForReset_ = false;
};

/// The winder's keys. The winder's direction is 1 when the motor winds the web up by turning forward.
class VX3_WinderKeys final : public VX3_RollKeys {
 public:
  explicit VX3_WinderKeys(PLOTTER& plotter);

 private:
  void Begin() override;
  void Follow() override;
  [[nodiscard]] bool IsTight() const override;

  /// True when the present jog winds the web up, or may do so. The jog then ends once the web is tight.
  bool stopsWhenTight_ = false;
};

/// The unwinder's keys. The unwinder's direction is 1 when the motor gives web by turning forward.
class VX3_UnwinderKeys final : public VX3_RollKeys {
 public:
  explicit VX3_UnwinderKeys(PLOTTER& plotter);

 private:
  void Begin() override;
  void Follow() override;
  [[nodiscard]] bool IsTight() const override;

  bool wasTight_ = false;  ///< true when the web was already tight as the key was pressed
};

/// Runs both rolls of the VX3. For automatic mode the task hands the inverters over to the dancers' switches,
/// and for manual mode takes them back. It also serves the keys, watches for the media's end, and keeps the
/// belt from tearing the web. The machine must have both inverters.
class VX3_RollControlTask final : public UnitTask {
 public:
  explicit VX3_RollControlTask(PLOTTER& plotter);
  void Run() override;

 private:
  enum class State {
    idle,
    enterAuto,
    waitAuto,  ///< the inverters follow the dancers, and the task waits until the rolls are ready
    enterManual,
    waitManual,
    moving,         ///< the unwinder takes up slack
    opmodeChanged,  ///< the mode has changed, and whoever waits for that is told
    error,          ///< only a name for the monitors, the task never enters it
  };

  /// Measures how long a dancer hangs slack.
  class SlackWatch {
   public:
    /// To be called in every cycle. Returns true once, when the dancer has been slack for `ms`. It has to get
    /// tight before this function returns true again.
    [[nodiscard]] bool HasLasted(bool isSlack, int ms);
    /// Begins the time anew, also for a dancer that has been slack for long.
    void Restart() { *this = {}; }

   private:
    IntervalTimer timer_;
    bool hasTold_ = false;
  };

  void ForgetSlackRolls();
  void FollowMode();
  void AwaitModeRequest();
  void TakeRollsBack();
  void GiveUpAutoMode();
  void TakeUpSlack();
  void VX3_ButtonEvents();
  void WatchIdleDancers();
  void DoubtAfterStop();
  void ProveDirection();
  void ProveWinderDirection();
  void PauseJob();
  void WatchMediaEnd();
  [[nodiscard]] bool MustProveWinder() const;
  void GiveWinderWeb();
  void GuardBelt();

  PLOTTER& plotter_;
  const MachineAxis winder_, unwinder_;
  TimedState<State> state_{"UnWinder CCS",
                           "IDLE,ENTER AUTO,WAIT AUTO,ENTER MANUAL,WAIT MANUAL,MOVING,OPMODE CHANGED,ERROR"};
  std::uint8_t requestedMode_ = 0;  ///< the RollMode that was asked for last
  /// A mandate that the task takes when automatic mode begins. When the mandate has ended, there was a stop
  /// since then.
  TWFmandate autoModeMandate_;
  VX3_WinderKeys winderKeys_;
  VX3_UnwinderKeys unwinderKeys_;
  HeldKey feedKey_;
  /// Each of these remembers what a condition was in the last cycle, because the task answers only the
  /// changes.
  Edge feed_, pauseKey_, beltGuard_, tight_, winderSwitch_, pullsInVain_;
  SlackWatch slackAtStart_, winderSlack_, unwinderSlack_;
  /// True in automatic mode, in which each inverter runs while the switch of its dancer is on.
  bool hasTerminalControl_ = false;
  /// True when a stop, a change of the mode or a restart may have left the unwinder's web slack. The slack
  /// then does not mean that the media has ended.
  bool isLeftSlack_;
  /// True when the unwinder's direction may be wrong: when the direction was learned anew, or when the roll
  /// may have been changed, since the roll last gave web.
  bool isDirectionDoubtful_ = true;
  /// Measures how long the unwinder has pulled at a tight web while its direction is doubtful.
  IntervalTimer pullTimer_;
  /// True while the winder's direction has to be proven: after a start, from the first automatic mode after a
  /// stop, and after the direction was learned anew. The direction is proven when the winder has made a slack
  /// web tight in automatic mode, or a tight web slack.
  bool isWinderDoubtful_ = true;
  /// Measures how long the winder has turned in vain while its direction is doubtful.
  IntervalTimer windTimer_;
  /// The belt's position, in counts, from which WatchMediaEnd measures how far the belt has moved on without
  /// pulling the unwinder's web tight.
  std::int32_t tightAt_ = 0;
  /// True while the winder gives web in automatic mode. The winder's inverter then takes jogs, and does not
  /// run while the switch of its dancer is on.
  bool givesWeb_ = false;
  IntervalTimer sinceHandOver_;  ///< measures since when the winder gives web
};
