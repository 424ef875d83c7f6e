#pragma once

#include <optional>
#include <string_view>

#include "printing/job_account.h"
#include "printing/job_care.h"
#include "printing/job_motion.h"
#include "printing/job_plan.h"
#include "printing/job_watch.h"
#include "printing/swathe_feed.h"

/// One job, from state `starting` to its end. Job control's thread.
class Job {
 public:
  /// `mandate`: that of whoever has ordered the job.
  Job(const PrintOrder& order, SwatheFeed& feed, const TWFmandate& mandate)
      : order_(order), feed_(feed), mandate_(mandate) {}

  /// Takes the job to its end, where the caller sets JobState to 0.
  void Run();

 private:
  [[nodiscard]] bool MovesMachine() const { return order_.kind != PrintOrder::Kind::connectionTest; }
  /// Why it cannot begin.
  [[nodiscard]] std::optional<std::string_view> Refusal() const;

  // Each is false when the job is to end.
  [[nodiscard]] bool StartHeads();
  [[nodiscard]] bool AwaitSwathe();
  [[nodiscard]] bool WarmHeads();
  [[nodiscard]] bool AwaitRemoteMode();
  [[nodiscard]] bool PrintSwathes();
  [[nodiscard]] bool PrintSwathe();
  /// Returns the ink that each channel has used, ml.
  [[nodiscard]] std::optional<std::array<double, inkChannelLimit>> EndPass();

  void Print();
  void TestConnection();
  void StopHeads();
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
