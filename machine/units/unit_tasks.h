#pragma once

#include "machine/unit_task.h"

/// Takes the warnings of the dryer's program over, or tells the dryer's PLC how the media moves.
class DRYER_LinkTask final : public UnitTask {
 public:
  void Run() override;
};

/// Halts what an open cover concerns; serves the safety controller's pause request and service mode.
class COVERS_Task final : public UnitTask {
 public:
  void Run() override;
};

/// Lowers a washer that stands idle, pulses its anti-foam pump, and stops the belt when its cooler fails.
class WASHER_TimerTask final : public UnitTask {
 public:
  void Run() override;
};

/// Enters local mode when the media runs out during a job.
class MEDIA_DetectTask final : public UnitTask {
 public:
  void Run() override;
};

/// Tells the machine's other programs how fast the media moves.
class MEDIA_SpeedTask final : public UnitTask {
 public:
  void Run() override;
};

/// Stops the carriage when there is a fold on the belt.
class FOLD_StopTask final : public UnitTask {
 public:
  void Run() override;
};

/// Switches the electrostatic bars.
class ESB_Task final : public UnitTask {
 public:
  void Run() override;
};

/// Moves the carriage up and down for as long as the operator asks, and notes how well it arrives.
class ZAXIS_DurabilityTask final : public UnitTask {
 public:
  void Run() override;
};
