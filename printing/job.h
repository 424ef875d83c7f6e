#pragma once

#include <optional>
#include <string_view>

#include "printing/job_account.h"
#include "printing/job_care.h"
#include "printing/job_motion.h"
#include "printing/job_plan.h"
#include "printing/job_watch.h"
#include "printing/swathe_feed.h"

/// Carries out one print job, from the state `starting` to the end of the job. A connection test of the heads
/// is a job too, but it moves nothing. Used by job control's thread.
class Job {
 public:
  /// `mandate` is the mandate of whoever has ordered the job.
  Job(const PrintOrder& order, SwatheFeed& feed, const TWFmandate& mandate)
      : order_(order), feed_(feed), mandate_(mandate) {}

  /// Carries the job out, and returns when the job has ended. The caller then sets JobState to `idle`.
  void Run();

 private:
  /// Returns false for a connection test, which only sends swathes to the heads.
  [[nodiscard]] bool MovesMachine() const { return order_.kind != PrintOrder::Kind::connectionTest; }
  /// Returns the reason why the job cannot begin, as a text for the operator. Returns nothing when it can.
  [[nodiscard]] std::optional<std::string_view> Refusal() const;

  // The steps of a job. Each returns false when the job is to end.
  /// Prepares the heads for the job, and allows the job's swathes to be sent to them. When the machine runs
  /// without heads (JobWatch::IsDry), the swathes are only counted.
  [[nodiscard]] bool StartHeads();
  /// Waits until the heads have the next swathe.
  [[nodiscard]] bool AwaitSwathe();
  /// Switches the heaters of the heads on, and waits until the heads are warm.
  [[nodiscard]] bool WarmHeads();
  /// Waits until the machine is in remote mode, in which the job may move it.
  [[nodiscard]] bool AwaitRemoteMode();
  /// Prints all swathes. Between two swathes, the heads and the belt's washer get the care that is due.
  [[nodiscard]] bool PrintSwathes();
  /// Prints one swathe, and then moves the media on by one advance.
  [[nodiscard]] bool PrintSwathe();
  /// Tells the heads that a pass has ended. Returns the ink that each channel has used in the pass, in ml, or
  /// nothing when the heads have failed.
  [[nodiscard]] std::optional<std::array<double, inkChannelLimit>> EndPass();

  /// Prints the job, then caps the heads and completes the job's record.
  void Print();
  /// Lets the swathes be sent to the heads at the pace of a print, but moves nothing. A technician watches
  /// the speed and the errors of the heads' data links meanwhile.
  void TestConnection();
  /// Ends the job for the heads. No swathe can be sent afterwards.
  void StopHeads();
  /// Returns how the job has ended, for its record. `isPrinted` tells that all swathes are printed.
  [[nodiscard]] PrintJobRecord::Status Status(bool isPrinted) const;

  const PrintOrder& order_;
  SwatheFeed& feed_;
  const TWFmandate mandate_;
  const JobPlan plan_ = PlanJob(order_);
  JobWatch watch_{MovesMachine()};
  JobAccount account_;
  JobMotion motion_{plan_, watch_, account_, mandate_};
  JobCare care_{watch_, motion_};
};
