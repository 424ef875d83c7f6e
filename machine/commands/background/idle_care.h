#pragma once

#include "frameworklib/automation/control/timers.h"
#include "machine/commands/background/edge_delay.h"

/// Keeps the heads of an idle machine fit: recirculates their ink, cleans them, lets them spit into the
/// capping, and switches their heaters off after a while. Used by the thread "timed events", which calls the
/// functions below every 100 ms.
class IdleCare {
 public:
  static constexpr int ticksPerSecond = 10;  ///< how often the functions below are called

  /// Begins to count all intervals, so nothing is due at once.
  IdleCare();
  /// Ends what still runs.
  ~IdleCare();
  IdleCare(const IdleCare&) = delete;
  IdleCare& operator=(const IdleCare&) = delete;

  /// Opens and closes the valves of the inks while a recirculation runs, and when it has just ended.
  void FollowRecirculation();
  /// Begins what is due, and ends what is over. When a cleaning is due, returns only at its end.
  void DoWhatIsDue();

 private:
  /// Switches the recirculation's pulse on and off, in the rhythm that the settings ask for.
  void Pulse();
  /// Begins a recirculation when it is due, and ends it when its time is over.
  void Recirculate();
  /// Cleans the heads when that is due, and waits for the end.
  void Clean();
  /// Begins a spitting when it is due, and follows the one that runs.
  void Spit();
  void StartSpitting();
  /// Ends the spitting when all heads are done with it, or when it takes too long.
  void FollowSpitting();
  /// Begins the interval until the next spitting anew. No longer follows a spitting that this object has
  /// begun, and unlocks the panel if one was running.
  void ForgetSpitting();

  /// The time since the last recirculation and the last spitting began, and since the last cleaning ended.
  IntervalTimer sinceRecirculation_, sinceCleaning_, sinceSpitting_;
  int pulseTicks_ = 0;    ///< calls since the present pulse began, its pause included
  int spittings_ = 0;     ///< how many spittings this object has begun, for the log
  bool hasSpat_ = false;  ///< this object has begun a spitting since the last ForgetSpitting
  /// These tell when the recirculation, or its pulse, has been switched on or off.
  EdgeDelay recirculationBegins_{true}, recirculationEnds_{false}, pulseBegins_{true}, pulseEnds_{false};
};
