#include "printing/job_care.h"

#include <array>

#include "heads/heads.h"
#include "machine/commands/background/timed_events.h"
#include "machine/commands/service.h"
#include "machine/commands/status.h"
#include "machine/plotter.h"
#include "machine/units/cleaning/heads_cleaning.h"
#include "model/machine_model.h"
#include "model/media_profile.h"
#include "model/parameters.h"
#include "model/words/machine_state.h"
#include "platform/clock.h"
#include "printing/job_control.h"

constinit plat::Shared<bool> BladeCleaningRequest;

namespace {

plat::Shared<int> autoCleaningKind;    ///< a CleaningKind
plat::Shared<int> autoCleaningMetres;  ///< 0: never

/// While this object lives, a cleaning takes the colours that are chosen for the automatic cleaning.
class LentSelection {
 public:
  LentSelection() {
    for (int ink = 0; ink < inkChannelLimit; ++ink) {
      own_[ink] = Parm("Color%dManualCleaning", ink).GetInt();
      Parm("Color%dManualCleaning", ink).SetInt(Parm("Color%dAutoCleaning", ink).GetInt());
    }
  }
  ~LentSelection() {
    for (int ink = 0; ink < inkChannelLimit; ++ink) Parm("Color%dManualCleaning", ink).SetInt(own_[ink]);
  }

 private:
  std::array<int, inkChannelLimit> own_{};
};

bool CleansAnyColour() {
  for (int ink = 0; ink < InkChannelCount; ++ink) {
    if (Parm("Color%dAutoCleaning", ink).IsOn()) return true;
  }
  return false;
}

double SpittingMetres() {
  const bool spits =
      Parm("InkSupply.Spitting.globalEnabled").IsOn() && Parm("InkSupply.Spitting.OnPrintEnable").IsOn();
  return spits ? Parm("InkSupply.Spitting.OnPrintSpace").GetDouble() : 0;
}

bool FireNozzles() {
  constexpr int longestMs = 5000, stepMs = 50;
  if (!TWHC_Spitting(Spitting::start, true)) return false;
  for (int waited = 0; waited < longestMs; waited += stepMs) {
    if (TWHC_SpittingStatus()) return true;
    plat::sleep_ms(stepMs);
  }
  return TWHC_Spitting(Spitting::abort);
}

void PulseAntiFoam() {
  if (ModelIs(models::withWasher) && !UvMachine && CurrentMedia.antiFoamDuration != 0) {
    Plotter.washer.antiFoamPulse = CurrentMedia.antiFoamDuration * 1000;
  }
}

/// Only starts the blade's cleaning, which goes on while the job prints.
void CleanBlade(const TWFmandate& mandate) {
  const TWFmandate::Scope scope(mandate);
  CTRL_CleanWasherBlade();
}

}  // namespace

void PRINT_ComputeAutoCleaningInterval() {
  const int choice = Parm("AutoCleaning").GetInt();
  autoCleaningKind = choice - 1;
  autoCleaningMetres = choice != 0 ? Parm("AutoCleaningInterval").GetInt() : 0;
}

bool JobCare::Interval::HasPassed(double metres, double printed) {
  if (metres <= 0 || printed - start_ < metres * 1000) return false;
  start_ = printed;
  return true;
}

bool JobCare::DoWhatIsDue(double printed) {
  if (cleaning_.HasPassed(autoCleaningMetres, printed) && CleansAnyColour() &&
      !CleanHeads(autoCleaningKind)) {
    return false;
  }
  if (!watch_.IsDry() && spitting_.HasPassed(SpittingMetres(), printed) && !Spit()) return false;
  if (antiFoam_.HasPassed(CurrentMedia.antiFoamFrequency, printed)) PulseAntiFoam();
  const bool isAskedFor = BladeCleaningRequest.exchange(false);
  if (blade_.HasPassed(Plotter.washer.bladeCleaningFrequency, printed) || isAskedFor)
    CleanBlade(motion_.Mandate());
  return true;
}

bool JobCare::CleanHeads(int kind) {
  return motion_.Make("<Heads cleaning failed>", [&] {
    motion_.GiveBack();  // the cleaning takes minutes
    // If somebody has paused or aborted the job meanwhile, the machine is his, and no cleaning begins.
    if (!watch_.GoesOn() || !motion_.HasTurn()) return false;
    const LentSelection selection;
    return WIPING_CleanHeads(kind).has_value();
  });
}

bool JobCare::Spit() {
  if (!motion_.LeaveFor(Parm("Motion.Carriage.CappingPosition").GetInt())) return false;
  // In local mode a cover may have halted the move, though it counts as done, and ink belongs only in the
  // capping.
  if (RemoteMode) {
    SpittingRunning = 1;
    const bool hasSpat = HEAD_SetIdleMode(true) && FireNozzles() && HEAD_SetIdleMode(false);
    SpittingRunning = 0;
    if (!watch_.Require(hasSpat, "<Head failure!>")) return false;
  }
  return motion_.ComeBack();
}
