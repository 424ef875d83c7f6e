#include "heads/simulated_heads.h"

#include <algorithm>
#include <cmath>

#include "model/words/plotter_words.h"
#include "platform/clock.h"

namespace {

using Controller = SimulatedHeads::Controller;
using Head = SimulatedHeads::Head;

constexpr std::int64_t bootTime = 1000, spittingTime = 200;  // ms
constexpr double roomTemperature = 23;                       // °C
constexpr double warmingRate = 2;                            // °C/s, also when a head cools down
constexpr double inkPerArea = 4e-6;                          // ml/mm², for each step of the dot size
/// The print data of 1 mm², in bytes: 600 dots per inch each way, and two bits for each dot.
constexpr double bytesPerArea = 600 / 25.4 * 600 / 25.4 / 4;

/// Brings the temperatures of a controller's heads up to the present. Each head nears its set point while its
/// heater is on, and else the temperature of the room.
void Warm(Controller& controller) {
  const std::int64_t now = plat::ticks_ms();
  // By how much a temperature can have changed since the last call, in °C.
  const double largestChange =
      warmingRate * static_cast<double>(std::max<std::int64_t>(now - controller.warmedUntil, 0)) / 1000;
  controller.warmedUntil = now;
  for (Head& head : controller.heads) {
    const bool heats = controller.connectedAt && controller.headsPower && head.setPoint != 0;
    const double target = heats ? head.setPoint / 100.0 : roomTemperature;
    head.temperature += std::clamp(target - head.temperature, -largestChange, largestChange);
  }
}

/// Returns the state of a head whose controller is connected. At first the controller finds no board for the
/// head, then a board without a head, and at last the head.
HeadPortCode StateOf(const Controller& controller, const Head& head) {
  const std::int64_t age = plat::ticks_ms() - *controller.connectedAt;
  if (age < bootTime / 2) return HeadPortCode::noBoard;
  if (age < bootTime || !controller.headsPower || head.serial == 0) return HeadPortCode::noHead;
  if (head.errors != 0) return HeadPortCode::error;
  return head.warnings != 0 ? HeadPortCode::warning : HeadPortCode::ready;
}

/// Returns the position of the carriage, as the controller counts it.
std::int32_t EncoderOf(const Controller& controller) {
  return Plotter.XEncoderPosition + controller.encoderOffset;
}

/// Returns how fast each head has got its print data since the job's start, in MB/s.
std::int8_t SpeedOf(const Controller& controller) {
  if (!controller.job) return 0;
  const auto milliseconds = std::max<std::int64_t>(plat::ticks_ms() - controller.jobStartedAt, 1);
  // The controller reports the speed in one signed byte, which holds 127 at most.
  return static_cast<std::int8_t>(
      std::min(controller.sentArea * bytesPerArea / 1000 / static_cast<double>(milliseconds), 127.0));
}

/// Returns what the controller reports of a head. Some values are known only once the controller has found
/// the board or the head.
HeadStatus StatusOf(const Controller& controller, const Head& head) {
  HeadStatus status{.state = StateOf(controller, head)};
  // From the code `noHead` on, the controller has found the head's board. From `ready` on, it has also found
  // the head.
  if (status.state >= HeadPortCode::noHead)
    status.encoder = static_cast<std::uint32_t>(EncoderOf(controller));
  if (status.state < HeadPortCode::ready) return status;
  status.serial = head.serial;
  status.errors = head.errors;
  status.warnings = head.warnings;
  status.temperature = static_cast<std::int32_t>(std::lround(head.temperature * 100));
  status.speed = SpeedOf(controller);
  return status;
}

}  // namespace

/// Brings the temperatures of a controller's heads up to the present, and then runs `action` on the
/// controller. Returns false, without a call of `action`, when the controller is not connected.
template <class Action>
bool SimulatedHeads::OnController(int controller, Action action) {
  if (controller < 0 || controller >= headControllerLimit) return false;
  return controllers_.with([&](auto& all) {
    if (!all[controller].connectedAt) return false;
    Warm(all[controller]);
    action(all[controller]);
    return true;
  });
}

/// Runs `action` on the head at this port. Returns false, without a call of `action`, when the controller
/// does not find the head (see StateOf) or is not connected.
template <class Action>
bool SimulatedHeads::OnHead(HeadPort head, Action action) {
  bool reached = false;
  OnController(head.controller, [&](Controller& its) {
    reached = StateOf(its, its.heads.at(head.port)) >= HeadPortCode::ready;
    if (reached) action(its.heads[head.port]);
  });
  return reached;
}

SimulatedHeads::SimulatedHeads() {
  // The last four digits of a serial number are the numbers of controller and port, from 1.
  constexpr std::int32_t batch = 2601'0000;
  for (int controller = 0; controller < headControllerLimit; ++controller) {
    for (int port = 0; port < headPortLimit; ++port) {
      ExchangeHead({controller, port}, batch + 100 * (controller + 1) + port + 1);
    }
  }
}

Controller SimulatedHeads::ControllerAt(int controller) const {
  return controllers_.with([&](const auto& all) { return all.at(controller); });
}

Head SimulatedHeads::HeadAt(HeadPort head) const {
  return ControllerAt(head.controller).heads.at(head.port);
}

void SimulatedHeads::SetFaults(HeadPort head, std::uint32_t errors, std::uint32_t warnings) {
  controllers_.with([&](auto& all) {
    Head& its = all.at(head.controller).heads.at(head.port);
    its.errors = errors;
    its.warnings = warnings;
  });
}

void SimulatedHeads::ExchangeHead(HeadPort head, std::int32_t serial) {
  controllers_.with([&](auto& all) { (all.at(head.controller).heads.at(head.port) = {}).serial = serial; });
}

bool SimulatedHeads::Connect(int controller, std::uint8_t ports) {
  if (controller < 0 || controller >= headControllerLimit) return false;
  controllers_.with([&](auto& all) {
    Controller& its = all[controller];
    // Heads are heated only while their controller is connected. So their temperatures are worked out up to
    // now before the connection begins.
    Warm(its);
    its.connectedAt = plat::ticks_ms();
    its.ports = its.banks = ports;  // all rows count as active until SetBanks chooses some
    its.headsPower = true;
  });
  return true;
}

void SimulatedHeads::Disconnect() {
  for (int controller = 0; controller < headControllerLimit; ++controller) {
    StopPrinting(controller);
    OnController(controller, [](Controller& its) {
      its.connectedAt.reset();
      for (Head& head : its.heads) head.setPoint = 0;  // switches the heater off
    });
  }
}

std::optional<ControllerStatus> SimulatedHeads::ReadStatus(int controller) {
  std::optional<ControllerStatus> status;
  OnController(controller, [&](const Controller& its) {
    status.emplace().spitting = plat::ticks_ms() < its.spitsUntil;
    // Real controllers report different readings, depending on the diagnostic value. The simulated
    // controllers report the carriage's position for every value but 0.
    if (its.diagnosticValue != 0) status->diagnostics.fill(EncoderOf(its));
    for (int port = 0; port < headPortLimit; ++port) {
      if (its.ports >> port & 1) status->ports[port] = StatusOf(its, its.heads[port]);
    }
  });
  return status;
}

bool SimulatedHeads::ResetEncoder(int controller, std::int32_t value) {
  return OnController(controller,
                      [&](Controller& its) { its.encoderOffset = value - Plotter.XEncoderPosition; });
}

std::optional<std::int32_t> SimulatedHeads::QueryState(int controller) {
  std::optional<std::int32_t> state;
  OnController(controller, [&](const Controller& its) { state = its.ports; });
  return state;
}

bool SimulatedHeads::SetDiagnosticValue(int controller, std::int32_t value) {
  return OnController(controller, [&](Controller& its) { its.diagnosticValue = value; });
}

bool SimulatedHeads::Spit(int controller, const Spitting& spitting) {
  return OnController(controller, [&](Controller& its) {
    its.spitsUntil = 0;
    if (spitting.type == Spitting::abort) return;
    its.spitting = spitting;
    its.spitsUntil = plat::ticks_ms() + spittingTime;
    ++its.spittings;
  });
}

bool SimulatedHeads::SetHeadsPower(int controller, bool on) {
  return OnController(controller, [&](Controller& its) { its.headsPower = on; });
}

bool SimulatedHeads::SetAuxOutput(int controller, int output, int value) {
  return OnController(controller, [&](Controller& its) {
    its.auxOutput = output;
    its.auxValue = value;
  });
}

bool SimulatedHeads::SetIdle(int controller, bool idle) {
  return OnController(controller, [&](Controller& its) { its.idle = idle; });
}

bool SimulatedHeads::SetBanks(int controller, std::uint8_t ports) {
  return OnController(controller, [&](Controller& its) { its.banks = ports; });
}

bool SimulatedHeads::SetVoltage(HeadPort head, float offset) {
  return OnHead(head, [&](Head& its) { its.voltage = offset; });
}

bool SimulatedHeads::SetTrims(HeadPort head, const HeadTrims& trims) {
  return OnHead(head, [&](Head& its) { its.trims = trims; });
}

bool SimulatedHeads::SetTemperature(HeadPort head, std::int32_t setPoint) {
  return OnHead(head, [&](Head& its) { its.setPoint = setPoint; });
}

bool SimulatedHeads::SetWaveform(HeadPort head, const Waveform& waveform, int colour, int pulses) {
  return OnHead(head, [&](Head& its) {
    its.waveform = waveform;
    its.colour = colour;
    its.pulses = pulses;
  });
}

bool SimulatedHeads::StartJob(int controller, const ControllerJob& job) {
  return OnController(controller, [&](Controller& its) {
    its.job = job;
    its.jobStartedAt = plat::ticks_ms();
    its.swathes.clear();
    its.sentArea = 0;
    its.passes = 0;
  });
}

bool SimulatedHeads::SendSwathe(int controller, SwatheSize size) {
  bool taken = false;
  OnController(controller, [&](Controller& its) {
    taken = its.job.has_value();
    if (!taken) return;
    its.swathes.push_back(size);
    its.sentArea += size.width * size.height;
  });
  return taken;
}

std::optional<std::array<double, headPortLimit>> SimulatedHeads::EndPass(int controller) {
  std::optional<std::array<double, headPortLimit>> ink;  // the ink that each port has used, in ml
  OnController(controller, [&](Controller& its) {
    if (its.swathes.empty()) return;
    const SwatheSize size = its.swathes.front();
    its.swathes.pop_front();
    ++its.passes;
    ink.emplace();
    for (int port = 0; port < headPortLimit; ++port) {
      if (its.job->ports[port].prints)
        (*ink)[port] = inkPerArea * its.job->dotSize * size.width * size.height;
    }
  });
  return ink;
}

bool SimulatedHeads::StopPrinting(int controller) {
  return OnController(controller, [](Controller& its) {
    its.job.reset();
    its.swathes.clear();
  });
}

SimulatedHeads& TheSimulatedHeads() {
  static SimulatedHeads heads;
  return heads;
}
