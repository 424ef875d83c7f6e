// The thread that starts the heads, watches them and switches them off. Only this thread changes
// HeadsInitState.

#include <algorithm>
#include <atomic>
#include <vector>

#include "frameworklib/core/log/logger.h"
#include "heads/connection.h"
#include "heads/heads.h"
#include "heads/simulated_heads.h"
#include "model/machine_model.h"
#include "model/parameters.h"
#include "model/records/head_history.h"
#include "model/words/machine_state.h"
#include "model/words/plotter_words.h"
#include "platform/clock.h"
#include "platform/threads/thread.h"
#include "platform/threads/wait.h"

namespace {

// In ms: the time between two readings of the heads, how long a restart leaves the heads off, and how long
// the heads may take until all of them answer.
constexpr int statusPeriod = 250, restartPause = 3000, longestBoot = 30'000;

/// Changes the state of the heads, and the text that the panel shows for it. Logs a state that is new.
void Enter(HeadsStateCode state, const char* text = "") {
  HeadsStatusText.set(text);
  if (HeadsInitState.exchange(state) != state) {
    TWFlogger::Printf(HeadLog(), "Heads state %d %s", static_cast<int>(state), text);
  }
}

/// What all controllers in use report at one time.
class Readings {
 public:
  /// Asks the controllers in use. The heads of a controller that does not answer get the error
  /// `connectionLost`. Those of controllers that are not in use count as not connected.
  Readings() {
    ForEachController([this](HeadLink& link, int controller) {
      const std::optional<ControllerStatus> status = link.ReadStatus(controller);
      if (status) {
        controllers_[controller] = *status;
      } else {
        for (HeadStatus& head : controllers_[controller].ports) head.errors = connectionLost;
      }
      if (!first_) first_ = controller;
      return true;
    });
  }

  /// Returns what was read of the head at this port.
  [[nodiscard]] const HeadStatus& Of(HeadPort at) const { return controllers_[at.controller].ports[at.port]; }
  /// Returns true while a controller installs its own firmware.
  [[nodiscard]] bool Updating() const {
    return std::ranges::any_of(controllers_, &ControllerStatus::updating);
  }
  /// Returns true when every head of the layout answers, even if it reports an error.
  [[nodiscard]] bool AllFound() const {
    return ForEachHead([this](int, int, HeadPort at) { return Of(at).state >= HeadPortCode::ready; });
  }
  /// Returns true when no head of the layout reports an error.
  [[nodiscard]] bool AllSound() const {
    return ForEachHead([this](int, int, HeadPort at) { return Of(at).errors == 0; });
  }

  /// Returns the serial numbers of all heads of the layout, for the record of the machine's heads.
  [[nodiscard]] std::vector<FoundHead> Found() const {
    std::vector<FoundHead> found;
    ForEachHead([&](int column, int row, HeadPort at) {
      found.push_back({column, row, Of(at).serial});
      return true;
    });
    return found;
  }

  /// Writes what was read into the words of model/words/head_state.h, where pages and jobs read it.
  void Publish() const {
    for (int controller = 0; controller < headControllerLimit; ++controller) {
      for (int port = 0; port < headPortLimit; ++port) {
        const HeadStatus& head = Of({controller, port});
        HeadPortState[controller][port] = head.state;
        HeadErrorBits[controller][port] = head.errors;
        HeadWarningBits[controller][port] = head.warnings;
        HeadEncoderCount[controller][port] = head.encoder;
        HeadSpeedMBs[controller][port] = head.speed;
        HeadSpeedErrors[controller][port] = head.speedErrors;
      }
    }
    ForEachHead([this](int column, int row, HeadPort at) {
      HeadLinkTemperature[column][row] = Of(at).temperature;
      HeadCompatibility[column][row] = Of(at).compatibility;
      return true;
    });
    // HeadDiagnosticValues has room for the readings of one controller only, which is the first one in use.
    std::ranges::copy(controllers_[first_.value_or(0)].diagnostics, HeadDiagnosticValues.begin());
    // AllFound also returns true for a layout without heads. But no controller is in use then, so nothing was
    // read.
    HeadTemperaturesValid = first_.has_value() && AllFound();
  }

 private:
  /// The error "Connection lost!" of a head, as a bit of HeadErrorBits.
  static constexpr std::uint32_t connectionLost = 1U << 31;

  std::array<ControllerStatus, headControllerLimit> controllers_;
  std::optional<int> first_;  ///< the first controller in use
};

/// Sends all heads their waveforms, voltages and trims, and tells the controllers the active rows. Also
/// switches the controllers' idle mode on, which a job switches off while it prints. Returns false when any
/// of that has failed, except for the waveforms: the heads also start without a waveform that is missing or
/// refused.
bool Configure() {
  HEAD_DownloadWaveforms(/*force=*/true);
  return ForEachHead([](int column, int row, HeadPort) {
           const auto volts = static_cast<float>(Parm("Color%dRow%dVoltageOffset", column, row).GetDouble());
           return HEAD_SetHeadVoltage(column, row, volts) &&
                  // Heads that several colours share have no trims.
                  (ModelIs(models::withSharedHeads) ||
                   HEAD_SetHeadTrims(column, row, HEAD_Trims(column, row)));
         }) &&
         HEAD_UpdateBanks() && HEAD_SetIdleMode(true);
}

/// Ends the connection to the heads, and publishes that there is none.
void Disconnect() {
  if (HeadLink* const link = ActiveHeadLink.exchange(nullptr)) link->Disconnect();
  ForgetSentWaveforms();
  for (auto& column : HeadSetPoint) std::ranges::fill(column, 0);
  Readings().Publish();  // without a connection these readings show every head as not connected
}

void SwitchOff() {
  Disconnect();
  Enter(HeadsStateCode::off, "<Heads switched off!>");
}

/// The heads' thread. It carries out the requests of HEAD_Control, and reads the heads every 250 ms in
/// between.
class HeadsThread {
 public:
  ~HeadsThread() { End(); }

  /// Leaves a request to the thread. The request replaces one that the thread has not begun with.
  void Ask(HeadRequest request) {
    request_ = request;
    wake_.set();
  }

  /// Makes the thread switch the heads off, and waits until it has ended.
  void End() {
    ending_ = true;
    wake_.set();
    if (thread_.joinable()) thread_.join();
  }

 private:
  void Run() {
    while (!ending_) {
      const int request = request_.exchange(noRequest);
      if (request == headsOff || request == headsRestart) SwitchOff();
      if (request == headsStart) Start();
      // The heads start again only if their boards have power.
      if (request == headsRestart && Pause(restartPause) && Parm("Status.BoardsPower").IsOn()) Start();
      while (Pause(statusPeriod)) Watch();
    }
    SwitchOff();
  }

  /// Waits for `ms`. Returns false as soon as there is another request, or the thread has to end.
  bool Pause(int ms) {
    const std::int64_t end = plat::ticks_ms() + ms;
    while (request_ == noRequest && !ending_) {
      const std::int64_t left = end - plat::ticks_ms();
      if (left <= 0) return true;
      wake_.wait(static_cast<int>(left));
    }
    return false;
  }

  /// Connects the heads and sets them up. Returns early when another request comes meanwhile.
  void Start() {
    Disconnect();
    Enter(HeadsStateCode::initializing, "<Heads initialization...>");
    HeadsLayoutChanged = false;  // this start uses the present layout
    // Browsers are told this number of colours for the curves of the heads' temperatures. Where several
    // colours share a head (HeadDpiFactor), the number is higher than that of the machine's colours.
    HeadTempColumns = HeadColumnCount() * HeadDpiFactor();
    UsePlacedPorts();
    // The program can drive only simulated heads. So on a real machine the start fails, unless the switch
    // "-no_heads" lets jobs run without heads.
    if (!SimulatorMode) return HeadSimulation ? Enter(HeadsStateCode::simulation) : Fail();

    // The output "Heads power" follows this word. This thread only switches the output on. Machine control
    // switches it off, for example when the operator switches off the boards of the heads.
    Plotter.headsPower = 1;
    ActiveHeadLink = &simulated_;
    const auto connect = [](HeadLink& link, int controller) {
      return link.Connect(controller, HeadPortsUsed[controller]);
    };
    if (!ForEachController(connect)) return Fail();

    const std::optional<Readings> readings = AwaitHeads();
    if (!readings) return;
    // Heads that were not found also go into the record of the installed heads, but without a serial number.
    EnterHeads(readings->Found());
    if (!readings->AllFound() || !Configure()) return Fail();
    Parm("Status.HeadsPower").SetInt(1);  // shown by the button "Heads Power"
    Enter(HeadsStateCode::ready);
  }

  static void Fail() { Enter(HeadsStateCode::failed, "<Heads initialization failed!>"); }

  /// Waits until all heads answer or `longestBoot` is over, and returns the last readings. Returns nothing
  /// when another request has come first.
  std::optional<Readings> AwaitHeads() {
    for (int waited = 0; Pause(statusPeriod);) {
      const Readings readings;
      readings.Publish();
      HeadsBootLongWait = readings.Updating();
      // While a controller installs its firmware, the time limit does not run, and HeadsBootLongWait disables
      // the panel's buttons for the heads' power.
      if (readings.Updating()) continue;
      waited += statusPeriod;
      if (readings.AllFound() || waited >= longestBoot) return readings;
    }
    HeadsBootLongWait = false;
    return std::nullopt;
  }

  /// Reads the heads, if there is a connection to them. When one of them reports an error, heads that were
  /// ready count as failed until they are started again. Heads that have failed are still read, so pages go
  /// on showing what they report.
  static void Watch() {
    if (!ActiveHeadLink) return;
    const Readings readings;
    readings.Publish();
    if (HeadsAreReady() && !readings.AllSound()) Enter(HeadsStateCode::failed, "<Head failure!>");
  }

  static constexpr int noRequest = -1;

  HeadLink& simulated_ = TheSimulatedHeads();
  std::atomic<int> request_ = noRequest;
  std::atomic<bool> ending_ = false;
  plat::Event wake_;
  plat::Thread thread_{"Heads", plat::Priority::normal, [this] { Run(); }};
};

/// Returns the heads' thread, which the first call starts.
HeadsThread& TheThread() {
  static HeadsThread thread;
  return thread;
}

}  // namespace

void HEAD_Control(HeadRequest request) {
  TheThread().Ask(request);
}

void HEAD_Shutdown() {
  TheThread().End();
}
