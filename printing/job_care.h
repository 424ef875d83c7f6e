#pragma once

#include "printing/job_motion.h"
#include "printing/job_watch.h"

/// Takes care of the heads and the belt's washer during a job. The heads are cleaned and spit into the
/// capping, and the washer gets anti-foam and a clean blade. Each of these is due again after a certain
/// length of printed media, and is done between two swathes. Used by job control's thread.
class JobCare {
 public:
  JobCare(JobWatch& watch, JobMotion& motion) : watch_(watch), motion_(motion) {}

  /// Does everything that is due once the job has printed `printed` mm of media. Returns false when the job
  /// is to end.
  [[nodiscard]] bool DoWhatIsDue(double printed);

 private:
  /// The length of printed media between two cares of the same kind.
  class Interval {
   public:
    /// Returns true when the job has printed `metres` since the last time that this function returned true,
    /// or since the start of the job. `printed` is what the job has printed in all, in mm. An interval of 0 m
    /// never passes, because 0 switches the care off.
    [[nodiscard]] bool HasPassed(double metres, double printed);

   private:
    double start_ = 0;  ///< how much was printed when the interval began, in mm
  };

  /// Cleans the heads, which takes minutes. `kind` is a CleaningKind. Returns false when the job is to end.
  [[nodiscard]] bool CleanHeads(int kind);
  /// Takes the heads to the capping, has them fire ink into it to keep the nozzles wet, and brings them back.
  /// Returns false when the job is to end.
  [[nodiscard]] bool Spit();

  JobWatch& watch_;
  JobMotion& motion_;
  Interval cleaning_, spitting_, antiFoam_, blade_;
};
