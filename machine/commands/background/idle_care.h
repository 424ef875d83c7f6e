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
  /// Ends a recirculation. Does not end a spitting of the heads, but no longer watches it.
  ~IdleCare();
  IdleCare(const IdleCare&) = delete;
  IdleCare& operator=(const IdleCare&) = delete;

  /// Switches the pulses of a recirculation on and off. A legacy ink-supply unit recirculates the ink during
  /// each pulse. Also sets the inks' valves at the inlets of the heads as the recirculation needs them, and
  /// opens these valves again after its end.
  void FollowRecirculation();
  /// Begins a recirculation, a cleaning or a spitting when it is due, and ends a recirculation or a spitting
  /// whose time is over. Also switches the heads' heaters off when their countdown has ended. When a cleaning
  /// is due, returns only at the end of the cleaning.
  void DoWhatIsDue();

 private:
  /// An ink is recirculated in pulses, with a pause after each. This function switches the pulse on and off,
  /// in the rhythm that the settings ask for.
  void Pulse();
  /// Begins a recirculation when it is due, and ends it when its time is over.
  void Recirculate();
  /// Cleans the heads when that is due, and waits for the end.
  void Clean();
  /// Begins a spitting when it is due, and follows the one that runs.
  void Spit();
  /// Makes all heads spit, and locks the panel against touches until the spitting has ended.
  void StartSpitting();
  /// Ends the spitting when all heads are done with it, or when it takes too long.
  void FollowSpitting();
  /// Begins the interval until the next spitting anew. No longer follows a spitting that this object has
  /// begun, and unlocks the panel if that spitting was still running.
  void ForgetSpitting();

  /// These timers tell when the next recirculation, cleaning or spitting is due. They also tell how long a
  /// recirculation or a spitting has run.
  IntervalTimer sinceRecirculation_, sinceCleaning_, sinceSpitting_;
  int pulseTicks_ = 0;    ///< counts the calls of Pulse during a pulse and the pause after it
  int spittings_ = 0;     ///< how many spittings this object has begun, for the log
  bool hasSpat_ = false;  ///< true when this object has begun a spitting since the last ForgetSpitting
  /// These tell when the recirculation, or its pulse, has been switched on or off.
  EdgeDelay recirculationBegins_{true}, recirculationEnds_{false}, pulseBegins_{true}, pulseEnds_{false};
};
