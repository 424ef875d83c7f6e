#pragma once

#include "printing/job_motion.h"
#include "printing/job_watch.h"

/// What heads and washer need between two swathes, by the metres that the job has printed. Job control's
/// thread.
class JobCare {
 public:
  JobCare(JobWatch& watch, JobMotion& motion) : watch_(watch), motion_(motion) {}

  /// `printed`: mm. False when the job is to end.
  [[nodiscard]] bool DoWhatIsDue(double printed);

 private:
  class Interval {
   public:
    /// True when the job has printed so many metres since the interval began; then the next one begins. 0 m
    /// never pass.
    [[nodiscard]] bool HasPassed(double metres, double printed);

   private:
    double start_ = 0;  ///< mm
  };

  [[nodiscard]] bool CleanHeads(int kind);
  [[nodiscard]] bool Spit();

  JobWatch& watch_;
  JobMotion& motion_;
  Interval cleaning_, spitting_, antiFoam_, blade_;
};
