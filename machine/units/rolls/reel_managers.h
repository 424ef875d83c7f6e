#pragma once

#include <cstdint>
#include <optional>

#include "machine/commands/drive_reset.h"
#include "machine/units/edge.h"
#include "machine/units/rolls/roll_manager.h"
#include "machine/units/rolls/rolls.h"
#include "model/words/plotter_words.h"

/// Runs the drive of a roll that media is wound on: the unwinder or the winder of the VX4 family. In manual
/// mode the roll's keys jog it. A roll can be put in either way round, so the first jog also teaches the
/// roll's direction. The direction is 1 when the dancer goes down while the roll turns forward, and -1 when
/// the dancer goes down while the roll turns in reverse. From then on a key tightens the media only until the
/// dancer has reached its set-point, at which automatic mode holds the dancer too.
class ReelManager : public RollManager {
 public:
  /// The limits of the dancer's value, which falls as the dancer rises. The media is too tight when the value
  /// is at `lower` or below. Above `upper` the dancer hangs so low that the media must have ended.
  struct Limits {
    int lower, upper;
  };
  /// The limits of a dancer whose value is in %.
  static constexpr Limits percentLimits = {10, 90};

  /// Returns true when the media has pulled the dancer to its upper end, or nearly.
  [[nodiscard]] bool IsTooTight() const;
  /// Returns true when the dancer hangs so low that the media must have ended.
  [[nodiscard]] bool IsTooSlack() const;

 protected:
  /// The values in which the unwinder and the winder differ.
  struct Kind;

  ReelManager(const Kind& kind, PLOTTER& plotter, RollUnit& roll, PlotterWords::Roll& settings,
              const DriverSlot& slot, bool isBigRoll);

  /// The speed (rpm) and the deceleration (rpm per second) of a jog by key.
  struct Jog {
    std::int32_t speed = jogSpeed, deceleration = jogDeceleration;
  };
  /// Tells when the search for the set-point has succeeded: when the dancer has stayed near it for long
  /// enough.
  struct SearchRule {
    int window;  ///< how near the dancer has to be to the set-point, in % of its range
    int holdMs;  ///< how long the dancer has to stay that near
  };
  /// Returns the speed and the deceleration for the next jog by key.
  [[nodiscard]] virtual Jog KeyJog() const { return {}; }
  /// Returns true when the roll's button on the diagnostics page is on. The drive then keeps the standing
  /// roll under power.
  [[nodiscard]] virtual bool IsEnabled() const = 0;
  /// Returns the rule that decides whether the next search for the set-point has succeeded.
  [[nodiscard]] virtual SearchRule RuleOfSearch() const = 0;
  /// Returns the dancer's set-point in % of its range.
  [[nodiscard]] virtual double SetPoint() const = 0;
  /// Returns the proportional gain for a big roll. `interpolated` lies between the gains of an empty and a
  /// full roll, in proportion to the diameter.
  [[nodiscard]] virtual double BigRollKp(double interpolated) const { return interpolated; }
  /// Estimates the diameter of the roll, which has turned by `counts` of its encoder while `length` mm of
  /// media passed.
  virtual void EstimateDiameter(double length, std::int32_t counts) = 0;
  /// Called when a jog by key ends because the dancer has reached its set-point. `sign` is for the log, and
  /// is always -1, which means that the key tightens the media.
  virtual void OnLimitStop(int /*sign*/) {}
  /// Called when the dancer has come near its set-point in the search, and then moves further away than
  /// `window` % again.
  virtual void OnWindowLeft(int /*window*/) {}
  /// Called when the search has failed, before the error is reported.
  virtual void OnSearchFailed() {}

  /// True for a roll in a module of its own: one for a big roll, or the one with two unwinders. Such a module
  /// has a sensor for the roll's diameter.
  const bool isBigRoll_;

 private:
  /// Does one cycle's work of manual mode: waits for a key, or takes the next step of the key's jog.
  void StepManual() override;
  /// Has a jog begin when a key is pressed. But the roll is kept standing when the key would pull the dancer
  /// beyond its set-point, or when the machine was stopped by its halt key.
  void AwaitKey();
  /// Begins the jog of the pressed key.
  void StartKeyJog();
  /// Does one cycle's work of a jog by key. Learns the roll's direction if it is not known, and ends the jog
  /// when the key is released or the media is tight enough.
  void FollowKeyJog();
  /// Keeps the roll standing. The drive holds it under power if the settings or the diagnostics page ask for
  /// that.
  void KeepStanding();

  /// Returns the key that is pressed: 1 forward, -1 reverse, 0 none or both.
  [[nodiscard]] int Key() const;
  /// Returns true when the pressed key would tighten the media although the dancer is already tighter than
  /// its set-point.
  [[nodiscard]] bool KeyWouldOverstretch() const;

  /// Prepares the search for the set-point, in which the roll turns until the dancer stands there.
  void PrepareSearch() override;
  /// Does one cycle's work of the search: turns the roll towards the set-point. The search ends when the
  /// dancer has stayed near the set-point for long enough, or with an error when its time is over.
  void Search() override;
  /// Does one cycle's work after the search: holds the dancer at its set-point, or begins a new search when
  /// one is asked for.
  void Regulate() override;
  /// Limits the speed of automatic mode while the media is too tight. The roll first stands until nothing
  /// moves the media any more. Then it turns slowly to slacken the media. If the media gets even tighter, the
  /// roll's direction is wrong, and is forgotten before the media tears. Somebody may have pulled at the
  /// media while a key taught the direction, or have put the roll in the other way round while the machine
  /// was off.
  void RelieveTightMedia();
  /// Computes the roll's speed anew. While a job moves the belt in steps, this also estimates the diameter of
  /// a roll without a sensor after each step.
  void FollowBelt();
  /// Sets the controller's feed-forward gain, and the proportional gain of a big roll, for the present
  /// diameter.
  void AdaptGains();
  /// Notes where roll and belt are. The next estimate of the diameter counts from here.
  void NotePositions();
  /// Ends the automatic mode that the unwinder test page has asked for, when a key of this roll on the
  /// machine is pressed. The mode of a feed or a job goes on.
  void EndTestModeOnKey();

  /// Returns true when the roll has the type `wideRollType`.
  [[nodiscard]] bool IsWide() const;
  /// Returns true when the dancer's value is in %. The dancers of the other rolls measure in mm.
  [[nodiscard]] bool HasDancerInPercent() const { return isBigRoll_ || IsWide(); }
  [[nodiscard]] Limits DancerLimits() const;
  struct Gains;
  /// Returns the parameters with the gains for the kind of roll that is fitted.
  [[nodiscard]] const Gains& ChosenGains() const;

  const Kind& kind_;
  PlotterWords::Roll& settings_;  ///< the roll's words that parameters are bound to

  // The state of a jog by key.
  int setPointValue_ = 0;     ///< the set-point in the unit of the dancer's value
  double dancerAtStart_ = 0;  ///< the dancer's value when the jog began
  DriveReset reset_;          ///< resets the drive when the jog begins

  // The state of the search.
  SearchRule rule_{};
  Edge inWindow_;  ///< tells when the dancer comes near the set-point or leaves it again
  IntervalTimer timeInWindow_;

  /// The dancer's position in % when the roll has begun to slacken media that is too tight.
  std::optional<double> dancerAtRelief_;

  // The state of the estimate of the diameter.
  /// The positions of the roll and the belt when NotePositions was last called.
  std::int32_t lastPosition_ = 0, lastBeltPosition_ = 0;
  /// False from the beginning of a step of the belt until the ways of roll and belt in this step are
  /// measured.
  bool isStepMeasured_ = true;
};

/// Runs the unwinder of the VX4 family. Of two unwinders it runs the one that is selected.
class ROLL_UnwinderManager final : public ReelManager {
 public:
  /// The acceleration of a jog by key, in rpm per second.
  static constexpr std::int32_t jogAcceleration = 500;

  ROLL_UnwinderManager(PLOTTER& plotter, BuiltinRolls rolls);

 private:
  [[nodiscard]] Jog KeyJog() const override;
  [[nodiscard]] bool IsEnabled() const override;
  [[nodiscard]] SearchRule RuleOfSearch() const override;
  [[nodiscard]] double SetPoint() const override;
  [[nodiscard]] double BigRollKp(double interpolated) const override;
  void EstimateDiameter(double length, std::int32_t counts) override;
  void OnWindowLeft(int window) override;

  static const Kind kind;
};

/// Runs the winder or the front winder of the VX4 family, whichever is selected.
class ROLL_WinderManager final : public ReelManager {
 public:
  /// The acceleration of a jog by key, in rpm per second.
  static constexpr std::int32_t jogAcceleration = 2500;

  ROLL_WinderManager(PLOTTER& plotter, BuiltinRolls rolls);

 private:
  [[nodiscard]] bool IsEnabled() const override;
  [[nodiscard]] SearchRule RuleOfSearch() const override;
  [[nodiscard]] double SetPoint() const override;
  void EstimateDiameter(double length, std::int32_t counts) override;
  void OnLimitStop(int sign) override;
  void OnSearchFailed() override;

  static const Kind kind;
};
