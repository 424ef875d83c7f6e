#include "printing/job_care.h"

#include <array>

#include "heads/heads.h"
#include "machine/commands/background/timed_events.h"
#include "machine/commands/service.h"
#include "machine/commands/status.h"
#include "machine/plotter.h"
#include "machine/units/cleaning/heads_cleaning.h"
#include "machine/units/ink/ink_valves.h"
#include "model/machine_model.h"
#include "model/media_profile.h"
#include "model/parameters.h"
#include "model/words/machine_state.h"
#include "platform/clock.h"
#include "printing/job_control.h"

constinit plat::Shared<bool> BladeCleaningRequest;

namespace {

// How the heads are cleaned during a job. PRINT_ComputeAutoCleaningInterval sets both values.
plat::Shared<int> autoCleaningKind;    ///< a CleaningKind
plat::Shared<int> autoCleaningMetres;  ///< the printed metres between two cleanings; 0: no cleaning

/// Returns true when an automatic cleaning takes this colour. A colour whose ink is out of service stays
/// selected, but takes no part.
bool IsCleaned(int ink) {
  return Parm("Color%dAutoCleaning", ink).IsOn() && INK_IsUsable(ink);
}

/// Selects the colours of the automatic cleaning for as long as this object lives. A cleaning always takes
/// the colours that are selected for a cleaning by hand. So these parameters are overwritten, and get the
/// operator's own choice back afterwards.
class AutoCleaningSelection {
 public:
  AutoCleaningSelection() {
    for (int ink = 0; ink < inkChannelLimit; ++ink) {
      byHand_[ink] = Parm("Color%dManualCleaning", ink).GetInt();
      Parm("Color%dManualCleaning", ink).SetInt(IsCleaned(ink));
    }
  }
  ~AutoCleaningSelection() {
    for (int ink = 0; ink < inkChannelLimit; ++ink) Parm("Color%dManualCleaning", ink).SetInt(byHand_[ink]);
  }

 private:
  std::array<int, inkChannelLimit> byHand_{};  ///< what the operator has selected for a cleaning by hand
};

/// Returns true when an automatic cleaning takes at least one colour.
bool CleansAnyColour() {
  for (int ink = 0; ink < InkChannelCount; ++ink) {
    if (IsCleaned(ink)) return true;
  }
  return false;
}

/// Returns how many metres a job prints between two spittings, or 0 when it is not to spit.
double SpittingMetres() {
  const bool spits =
      Parm("InkSupply.Spitting.globalEnabled").IsOn() && Parm("InkSupply.Spitting.OnPrintEnable").IsOn();
  return spits ? Parm("InkSupply.Spitting.OnPrintSpace").GetDouble() : 0;
}

/// Makes the heads spit, and waits until they have finished. A spitting that takes too long is aborted, which
/// is no failure. Returns false when the heads have refused the beginning or the abort.
bool FireNozzles() {
  constexpr int longestMs = 5000, stepMs = 50;
  if (!TWHC_Spitting(Spitting::start, /*whilePrinting=*/true)) return false;
  for (int waited = 0; waited < longestMs; waited += stepMs) {
    if (TWHC_SpittingStatus()) return true;  // all heads have finished
    plat::sleep_ms(stepMs);
  }
  return TWHC_Spitting(Spitting::abort);
}

/// Runs the washer's anti-foam pump for as many seconds as the media profile says. Does not wait for the end.
/// Does nothing on a UV machine.
void PulseAntiFoam() {
  if (ModelIs(models::withWasher) && !UvMachine && CurrentMedia.antiFoamDuration != 0) {
    Plotter.washer.antiFoamPulse = CurrentMedia.antiFoamDuration * 1000;  // in ms
  }
}

/// Starts the cleaning of the washer's blade with the job's mandate. Does not wait for the end, because the
/// job can print meanwhile.
void CleanBlade(const TWFmandate& mandate) {
  const TWFmandate::Scope scope(mandate);
  CTRL_CleanWasherBlade();
}

}  // namespace

void PRINT_ComputeAutoCleaningInterval() {
  const int choice = Parm("AutoCleaning").GetInt();
  autoCleaningKind = choice - 1;  // the choice 0 means no cleaning, and the kinds follow in their order
  autoCleaningMetres = choice != 0 ? Parm("AutoCleaningInterval").GetInt() : 0;
}

bool JobCare::Interval::HasPassed(double metres, double printed) {
  if (metres <= 0 || printed - start_ < metres * 1000) return false;
  start_ = printed;
  return true;
}

bool JobCare::DoWhatIsDue(double printed) {
  // HasPassed begins the next interval as soon as one has passed, even if no colour is selected for the
  // automatic cleaning.
  if (cleaning_.HasPassed(autoCleaningMetres, printed) && CleansAnyColour() &&
      !CleanHeads(autoCleaningKind)) {
    return false;
  }
  // A dry job runs without a connection to the heads, so it cannot have them spit. All else here works
  // without this connection.
  if (!watch_.IsDry() && spitting_.HasPassed(SpittingMetres(), printed) && !Spit()) return false;
  // The two "frequencies" below are lengths: so many metres of media lie between two runs of the anti-foam
  // pump, and between two cleanings of the blade.
  if (antiFoam_.HasPassed(CurrentMedia.antiFoamFrequency, printed)) PulseAntiFoam();
  // The operator can also ask for a cleaning of the blade by a button. His request is cleared even if the
  // cleaning is due anyway. Otherwise the blade would be cleaned twice.
  const bool isAskedFor = BladeCleaningRequest.exchange(false);
  if (blade_.HasPassed(Plotter.washer.bladeCleaningFrequency, printed) || isAskedFor)
    CleanBlade(motion_.Mandate());
  return true;
}

bool JobCare::CleanHeads(int kind) {
  return motion_.Make("<Heads cleaning failed>", [&] {
    // The cleaning can take minutes. Meanwhile the job does not need belt and rolls. It takes them again
    // before its next move.
    motion_.GiveBack();
    // GiveBack waits for the axes. If somebody has paused the job meanwhile, Make repeats all this after the
    // pause. After an abort no cleaning begins.
    if (!watch_.GoesOn() || !motion_.HasTurn()) return false;
    // While this object lives, the colours of the automatic cleaning are selected. Then the operator's own
    // selection comes back.
    const AutoCleaningSelection selection;
    return WIPING_CleanHeads(kind).has_value();  // false when it has failed, or another one runs
  });
}

bool JobCare::Spit() {
  if (!motion_.LeaveFor(Parm("Motion.Carriage.CappingPosition").GetInt())) return false;
  // Ink may be fired only into the capping. An open cover may have halted the carriage on its way there, even
  // though the move counts as done. But a cover also ends remote mode, so the heads spit only in remote mode.
  // In local mode this spitting is left out, and ComeBack waits until the job may go on.
  if (RemoteMode) {
    SpittingRunning = 1;  // the panel shows this
    // Idle mode tells the controllers of the heads that the heads don't print now. When a step fails, the job
    // ends, so the heads may then stay in idle mode.
    const bool hasSpat = HEAD_SetIdleMode(true) && FireNozzles() && HEAD_SetIdleMode(false);
    SpittingRunning = 0;
    if (!watch_.Require(hasSpat, "<Head failure!>")) return false;
  }
  return motion_.ComeBack();
}
