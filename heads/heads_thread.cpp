// Starts the heads, watches them and switches them off. Only this thread writes HeadsInitState.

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

constexpr int statusPeriod = 250, restartPause = 3000, longestBoot = 30'000;  // ms

void Enter(HeadsStateCode state, const char* text = "") {
  HeadsStatusText.set(text);
  if (HeadsInitState.exchange(state) != state) {
    TWFlogger::Printf(HeadLog(), "Heads state %d %s", static_cast<int>(state), text);
  }
}

/// Of every controller, as read at one time.
class Readings {
 public:
  /// Asks those in use; all others read as not connected.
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

  [[nodiscard]] const HeadStatus& Of(HeadPort at) const { return controllers_[at.controller].ports[at.port]; }
  [[nodiscard]] bool Updating() const {
    return std::ranges::any_of(controllers_, &ControllerStatus::updating);
  }
  [[nodiscard]] bool AllFound() const {
    return ForEachHead([this](int, int, HeadPort at) { return Of(at).state >= HeadPortCode::ready; });
  }
  [[nodiscard]] bool AllSound() const {
    return ForEachHead([this](int, int, HeadPort at) { return Of(at).errors == 0; });
  }

  [[nodiscard]] std::vector<FoundHead> Found() const {
    std::vector<FoundHead> found;
    ForEachHead([&](int column, int row, HeadPort at) {
      found.push_back({column, row, Of(at).serial});
      return true;
    });
    return found;
  }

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
    std::ranges::copy(controllers_[first_.value_or(0)].diagnostics, HeadDiagnosticValues.begin());
    HeadTemperaturesValid = first_.has_value() && AllFound();
  }

 private:
  static constexpr std::uint32_t connectionLost = 1U << 31;

  std::array<ControllerStatus, headControllerLimit> controllers_;
  std::optional<int> first_;  ///< in use
};

/// Waveforms, voltages and trims. A missing waveform is logged and no failure: its channel is not in use.
bool Configure() {
  HEAD_DownloadWaveforms(true);
  return ForEachHead([](int column, int row, HeadPort) {
           const auto volts = static_cast<float>(Parm("Color%dRow%dVoltageOffset", column, row).GetDouble());
           return HEAD_SetHeadVoltage(column, row, volts) &&
                  (ModelIs(models::withSharedHeads) ||
                   HEAD_SetHeadTrims(column, row, HEAD_Trims(column, row)));
         }) &&
         HEAD_UpdateBanks() && HEAD_SetIdleMode(true);
}

void Disconnect() {
  if (HeadLink* const link = ActiveHeadLink.exchange(nullptr)) link->Disconnect();
  ForgetSentWaveforms();
  for (auto& column : HeadSetPoint) std::ranges::fill(column, 0);
  Readings().Publish();
}

void SwitchOff() {
  Disconnect();
  Enter(HeadsStateCode::off, "<Heads switched off!>");
}

class HeadsThread {
 public:
  ~HeadsThread() { End(); }

  void Ask(HeadRequest request) {
    request_ = request;
    wake_.set();
  }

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
      if (request == headsRestart && Pause(restartPause) && Parm("Status.BoardsPower").IsOn()) Start();
      while (Pause(statusPeriod)) Watch();
    }
    SwitchOff();
  }

  /// False as soon as there is something else to do.
  bool Pause(int ms) {
    const std::int64_t end = plat::ticks_ms() + ms;
    while (request_ == noRequest && !ending_) {
      const std::int64_t left = end - plat::ticks_ms();
      if (left <= 0) return true;
      wake_.wait(static_cast<int>(left));
    }
    return false;
  }

  void Start() {
    Disconnect();
    Enter(HeadsStateCode::initializing, "<Heads initialization...>");
    HeadsLayoutChanged = false;
    HeadTempColumns = HeadColumnCount() * HeadDpiFactor();
    UsePlacedPorts();
    if (!SimulatorMode) return HeadSimulation ? Enter(HeadsStateCode::simulation) : Fail();

    Plotter.headsPower = 1;
    ActiveHeadLink = &simulated_;
    const auto connect = [](HeadLink& link, int controller) {
      return link.Connect(controller, HeadPortsUsed[controller]);
    };
    if (!ForEachController(connect)) return Fail();

    const std::optional<Readings> readings = AwaitHeads();
    if (!readings) return;
    EnterHeads(readings->Found());
    if (!readings->AllFound() || !Configure()) return Fail();
    Parm("Status.HeadsPower").SetInt(1);
    Enter(HeadsStateCode::ready);
  }

  static void Fail() { Enter(HeadsStateCode::failed, "<Heads initialization failed!>"); }

  /// Until all are found or the time is over. None when another request came first.
  std::optional<Readings> AwaitHeads() {
    for (int waited = 0; Pause(statusPeriod);) {
      const Readings readings;
      readings.Publish();
      HeadsBootLongWait = readings.Updating();
      if (readings.Updating()) continue;
      waited += statusPeriod;
      if (readings.AllFound() || waited >= longestBoot) return readings;
    }
    HeadsBootLongWait = false;
    return std::nullopt;
  }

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
