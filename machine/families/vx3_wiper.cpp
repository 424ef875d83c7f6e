#include "machine/families/vx3_wiper.h"

#include "machine/inside/machine_axis.h"
#include "machine/log_channels.h"
#include "model/words/plotter_words.h"
#include "model/words/wiper_request.h"
#include "platform/threads/wait.h"

/// Carries out a requested move, which is one turn from the wiper's down position (`home`) round to the same
/// place. Also switches the wiper off at a stop.
void VX3_WiperCycleTask::Run() {
  // The wiper has `longestDepartureMs` to leave its down position, and then `longestTurnMs` to come back
  // there. A move that takes longer is ended, but whoever waits for the move is not told that it has failed.
  // For `afterMoveMs` after a move, and for `afterJogMs` after a jog, the wiper takes no new request.
  constexpr int longestDepartureMs = 2000, longestTurnMs = 10000, afterMoveMs = 100, afterJogMs = 250;
  const bool isHome = Plotter.wiper.home;
  // `Plotter.wiper.jog` is the word of the wiper's relay. It is set during a move as well as during a jog.
  //
  // A stop cuts the wiper's power but leaves the relay on, so the wiper would go on when the power comes
  // back. Therefore the relay is switched off when a stop has ended the mandate of the jog or move. While the
  // wiper stands, the mandate is taken anew in each cycle. So a jog has a mandate from just before its start.
  if (Plotter.wiper.jog == 0) mandate_ = TWFmandate();
  if (!mandate_.Holds()) {
    Plotter.wiper.jog = 0;
    if (!state_.Is(State::idle)) EndMove();
    mandate_ = TWFmandate();  // for a jog that begins before the next cycle
  }
  switch (state_.Get()) {
    case State::idle:
      return AwaitRequest();
    case State::waitHomeOut:
      if (!isHome) return state_.Go(State::waitHomeIn);
      if (state_.HasLasted(longestDepartureMs)) EndMove();
      return;
    case State::waitHomeIn:
      if (isHome || state_.HasLasted(longestTurnMs)) EndMove();
      return;
    case State::moveEnd:
      if (!state_.HasLasted(afterMoveMs)) return;
      if (!isHome) TWFlogger::Printf(AutomatLog(), "Wiper out of position!");
      state_.Go(State::idle);
      // The request is cleared before the event is set, because whoever waits for the event may ask for the
      // next move at once.
      Plotter.wiper.moveRequest = 0;
      return WiperEvent()->set();
    case State::jogEnd:
      if (state_.HasLasted(afterJogMs)) state_.Go(State::idle);
      return;
  }
}

/// Called while no move is under way. Begins a requested move. If a stop has already ended the mandate of the
/// request, the move ends without having begun. After a jog, begins the pause in which the wiper takes no
/// request.
void VX3_WiperCycleTask::AwaitRequest() {
  if (Plotter.wiper.moveRequest) {
    mandate_ = WiperMandate.get();
    if (!mandate_.Holds()) return EndMove();
    Plotter.wiper.jog = 1;
    return state_.Go(State::waitHomeOut);
  }
  const bool jogs = Plotter.wiper.jog;
  if (manualJog_.Changes(jogs) && !jogs) state_.Go(State::jogEnd);
}

/// Switches the wiper's relay off. The move counts as done after a short pause.
void VX3_WiperCycleTask::EndMove() {
  Plotter.wiper.jog = 0;
  state_.Go(State::moveEnd);
}
