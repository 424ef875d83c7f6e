#pragma once

#include "frameworklib/automation/control/timers.h"
#include "machine/commands/background/edge_delay.h"

/// Keeps the heads of an idle machine fit: recirculates their ink, cleans them and lets them spit, and
/// switches their heaters off. It belongs to the timed-events thread, which calls it every 100 ms.
class IdleCare {
 public:
  static constexpr int ticksPerSecond = 10;

  /// All intervals count from now.
  IdleCare();
  ~IdleCare();
  IdleCare(const IdleCare&) = delete;
  IdleCare& operator=(const IdleCare&) = delete;

  /// Works the valves for a recirculation that runs or has just ended.
  void FollowRecirculation();
  /// Begins and ends what is due. A cleaning takes its time.
  void DoWhatIsDue();

 private:
  void Pulse();
  void Recirculate();
  void Clean();
  void Spit();
  void StartSpitting();
  void FollowSpitting();
  void ForgetSpitting();

  /// The time since the last recirculation or spitting began, and since the last cleaning ended.
  IntervalTimer recirculation_, cleaning_, spitting_;
  int pulseTicks_ = 0, spittings_ = 0;
  bool hasSpat_ = false;  ///< since the last ForgetSpitting
  EdgeDelay recirculationBegins_{true}, recirculationEnds_{false}, pulseBegins_{true}, pulseEnds_{false};
};
