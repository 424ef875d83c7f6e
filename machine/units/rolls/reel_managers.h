#pragma once

#include <cstdint>

#include "machine/commands/drive_reset.h"
#include "machine/units/edge.h"
#include "machine/units/rolls/roll_manager.h"
#include "machine/units/rolls/rolls.h"
#include "model/words/plotter_words.h"

/// The manager of a roll that media is wound on. Keys jog it in manual mode, and the way in which its dancer
/// answers tells the roll's direction: 1 when forward lets the dancer down.
class ReelManager : public RollManager {
 public:
  /// Limits of the dancer's value: at `lower` the web is too tight, above `upper` there is no web.
  struct Limits {
    int lower, upper;
  };
  /// The limits of a dancer whose value is in %.
  static constexpr Limits percentLimits = {10, 90};

  [[nodiscard]] bool IsTooTight() const;
  [[nodiscard]] bool IsTooSlack() const;

 protected:
  /// What tells the unwinder from the winder.
  struct Kind;

  ReelManager(const Kind& kind, PLOTTER& plotter, RollUnit& roll, PlotterWords::Roll& settings,
              const DriverSlot& slot, bool isBigRoll);

  struct Jog {
    std::int32_t speed = jogSpeed, deceleration = jogDeceleration;
  };
  struct SearchRule {
    int window;  ///< % around the set-point
    int holdMs;  ///< for which the dancer has to stay in it
  };
  [[nodiscard]] virtual Jog KeyJog() const { return {}; }
  /// True when the diagnostics page has enabled the roll.
  [[nodiscard]] virtual bool IsEnabled() const = 0;
  [[nodiscard]] virtual SearchRule RuleOfSearch() const = 0;
  [[nodiscard]] virtual double SetPoint() const = 0;
  /// A big roll's gain. `interpolated` lies, by the diameter, between the gains of an empty and a full roll.
  [[nodiscard]] virtual double BigRollKp(double interpolated) const { return interpolated; }
  /// The roll has turned by `counts` over `length` mm of media.
  virtual void EstimateDiameter(double length, std::int32_t counts) = 0;
  // Events at which the unwinder or the winder may do something more.
  virtual void OnLimitStop(int /*sign*/) {}
  virtual void OnWindowLeft(int /*window*/) {}
  virtual void OnSearchFailed() {}

  const bool isBigRoll_;

 private:
  void StepManual() override;
  void AwaitKey();
  void StartKeyJog();
  void FollowKeyJog();
  void Rest();
  /// 1 forward, -1 reverse, 0 none.
  [[nodiscard]] int Key() const;
  /// The key would tighten a web that is tight enough.
  [[nodiscard]] bool IsKeyAgainstLimit() const;

  void PrepareSearch() override;
  void Search() override;
  void Regulate() override;
  void FollowBelt();
  void AdaptGains();
  void NotePositions();
  void LeaveOnKey();

  [[nodiscard]] bool IsWide() const;
  [[nodiscard]] bool HasDancerInPercent() const { return isBigRoll_ || IsWide(); }
  [[nodiscard]] Limits DancerLimits() const;
  struct Gains;
  [[nodiscard]] const Gains& ChosenGains() const;

  const Kind& kind_;
  PlotterWords::Roll& settings_;

  int threshold_ = 0;  ///< the set-point as a value of the dancer
  double dancerAtStart_ = 0;
  DriveReset reset_;

  SearchRule rule_{};
  Edge inWindow_;
  IntervalTimer timeInWindow_;

  std::int32_t lastPosition_ = 0, lastBeltPosition_ = 0;
  bool isEstimated_ = true;  ///< the diameter, since the belt has stopped
};

class ROLL_UnwinderManager final : public ReelManager {
 public:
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

/// Runs the winder or the front winder, whichever is active.
class ROLL_WinderManager final : public ReelManager {
 public:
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
