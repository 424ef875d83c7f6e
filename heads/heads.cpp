#include "heads/heads.h"

#include <algorithm>
#include <tuple>

#include "frameworklib/core/log/logger.h"
#include "heads/connection.h"
#include "model/parameters.h"
#include "platform/number.h"

plat::Shared<HeadLink*> ActiveHeadLink;

namespace {

/// The waveform, colour and pulses that a head has. Nothing when that is not known.
using SentWaveform = std::optional<std::tuple<Waveform, int, int>>;
/// What each head was sent last, by controller and port.
plat::Guarded<std::array<std::array<SentWaveform, headPortLimit>, headControllerLimit>> sentWaveforms;

/// Calls `action(link, port)` for the head in that position, and returns its result. Returns false without a
/// call when there is no connection, or no head in that position.
template <class Action>
bool ToHead(int column, int row, Action action) {
  HeadLink* const link = ActiveHeadLink;
  const std::optional<HeadPort> port = HeadPortAt(column, row);
  return link && port && action(*link, *port);
}

/// Calls `action(column, row, port)` for each head in use that is in an active row.
template <class Action>
void ForEachActiveHead(Action action) {
  const HeadRows rows = ActiveHeadRows();
  ForEachHead([&](int column, int row, HeadPort port) {
    if (row >= rows.first && row < rows.first + rows.count) action(column, row, port);
    return true;
  });
}

}  // namespace

int HeadLog() {
  static const int channel = TWFlogger::RegisterChannel("HeadDriver");
  return channel;
}

void UsePlacedPorts() {
  std::array<std::uint8_t, headControllerLimit> ports{};
  for (int column = 0; column < inkChannelLimit; ++column) {
    for (int row = 0; row < headRowLimit; ++row) {
      // The parameters can also name ports for columns and rows that the machine does not use.
      const auto at =
          column < HeadColumnCount() && row < HeadRowCount ? HeadPortAt(column, row) : std::nullopt;
      HeadPositionInUse[column][row] = at.has_value();
      if (at) ports[at->controller] |= 1 << at->port;
    }
  }
  std::ranges::copy(ports, HeadPortsUsed.begin());
}

void ForgetSentWaveforms() {
  sentWaveforms.set({});
}

// These functions reach every controller in use.

bool HEAD_SetIdleMode(bool idle) {
  return ForEachController([&](HeadLink& link, int controller) { return link.SetIdle(controller, idle); });
}

bool HEAD_ResetEncoder(std::int32_t value) {
  return ForEachController(
      [&](HeadLink& link, int controller) { return link.ResetEncoder(controller, value); });
}

bool HEAD_UpdateBanks() {
  // For each controller this array has a bit for each port whose head is in an active row.
  std::array<std::uint8_t, headControllerLimit> banks{};
  ForEachActiveHead([&](int, int, HeadPort at) { banks[at.controller] |= 1 << at.port; });
  return ForEachController(
      [&](HeadLink& link, int controller) { return link.SetBanks(controller, banks[controller]); });
}

bool TWHC_SetAuxOutput(int output, int value) {
  return ForEachController(
      [&](HeadLink& link, int controller) { return link.SetAuxOutput(controller, output, value); });
}

bool TWHC_SetDiagnosticValue(std::int32_t value) {
  return ForEachController(
      [&](HeadLink& link, int controller) { return link.SetDiagnosticValue(controller, value); });
}

bool TWHC_SetHeadsPower(bool on) {
  // The command goes only to controllers that have a port in HeadPortsUsed. So the ports are entered there
  // before the command to switch on, and removed after the command to switch off.
  if (on) UsePlacedPorts();
  const bool done =
      ForEachController([&](HeadLink& link, int controller) { return link.SetHeadsPower(controller, on); });
  if (!on) std::ranges::fill(HeadPortsUsed, 0);
  return done;
}

bool TWHC_Spitting(Spitting::Type type, bool whilePrinting) {
  // The values are the count, the dot size and the power count. What they mean exactly is up to the head
  // controllers. The idle machine has no parameter for the power count, which then stays 0.
  const Spitting spitting = whilePrinting ? Spitting{type, Parm("InkSupply.Spitting.OnPrintCount").GetInt(),
                                                     Parm("InkSupply.Spitting.OnPrintDot").GetInt(),
                                                     Parm("InkSupply.Spitting.OnPrintPowerCount").GetInt()}
                                          : Spitting{type, Parm("InkSupply.Spitting.OnIdleCount").GetInt(),
                                                     Parm("InkSupply.Spitting.OnIdleDot").GetInt()};
  return ForEachController([&](HeadLink& link, int controller) { return link.Spit(controller, spitting); });
}

bool TWHC_SpittingStatus() {
  return ForEachController([](HeadLink& link, int controller) {
    const std::optional<ControllerStatus> status = link.ReadStatus(controller);
    return status && !status->spitting;
  });
}

std::int32_t TWHC_QueryState(int controller) {
  HeadLink* const link = ActiveHeadLink;
  const std::optional<std::int32_t> state = link ? link->QueryState(controller) : std::nullopt;
  if (state) {
    TWFlogger::Printf(HeadLog(), "Controller %d: state 0x%X", controller + 1, static_cast<unsigned>(*state));
  } else {
    TWFlogger::Printf(HeadLog(), "Controller %d: no answer", controller + 1);
  }
  return state.value_or(0);
}

// These functions reach single heads.

bool HEAD_DownloadWaveform(int column, int row, std::string_view name, int colour, bool force) {
  return ToHead(column, row, [&](HeadLink& link, HeadPort at) {
    const std::optional<Waveform> waveform = FindWaveform(name);
    if (!waveform) {
      TWFlogger::Printf(HeadLog(), "Head %d.%d: no waveform '%.*s'", column + 1, row + 1,
                        static_cast<int>(name.size()), name.data());
      return false;
    }
    // This is the setting "Pulses" of the panel: 1 to 4, or 0 for the default. The program only passes it on
    // to the heads.
    const int pulses = Parm("HeadsLayout.Fire6Pulses").GetInt();
    const SentWaveform wanted = std::tuple(*waveform, colour, pulses);
    // Nothing is sent when the head has this waveform already.
    if (!force &&
        sentWaveforms.with([&](const auto& sent) { return sent[at.controller][at.port] == wanted; }))
      return true;

    const bool taken = link.SetWaveform(at, *waveform, colour, pulses);
    // After a failure nobody knows which waveform the head has. So the next download sends the waveform in
    // any case.
    sentWaveforms.with([&](auto& sent) { sent[at.controller][at.port] = taken ? wanted : std::nullopt; });
    return taken;
  });
}

bool HEAD_DownloadWaveforms(bool force) {
  return ActiveHeadLink && ForEachHead([&](int column, int row, HeadPort) {
           const std::string name = InkChannelWaveform[column].get();
           return name.empty() || HEAD_DownloadWaveform(column, row, name, InkChannelColour[column], force);
         });
}

bool HEAD_SetHeadVoltage(int column, int row, float volts) {
  return ToHead(column, row, [&](HeadLink& link, HeadPort at) { return link.SetVoltage(at, volts); });
}

bool HEAD_SetHeadTrims(int column, int row, const HeadTrims& trims) {
  return ToHead(column, row, [&](HeadLink& link, HeadPort at) { return link.SetTrims(at, trims); });
}

HeadTrims HEAD_Trims(int column, int row) {
  HeadTrims trims;
  for (int trim = 0; trim < std::ssize(trims); ++trim) {
    trims[trim] = static_cast<float>(Parm("Color%dRow%dTrim%d", column, row, trim).GetDouble());
  }
  return trims;
}

bool HEAD_ApplyHeaterSetpoints(bool on) {
  // A countdown that still runs after an earlier job would switch the heaters off again.
  if (on) HeadHeaterCountdown = 0;
  HeadLink* const link = ActiveHeadLink;
  return link && ForEachHead([&](int column, int row, HeadPort at) {
           const double target = on ? Parm("InkSupply.Color%d.TargetTemperature", column).GetDouble() : 0;
           // The heads take their set point in 1/100 °C.
           const std::int32_t setPoint = plat::clamp_to_integer<std::int32_t>(target * 100);
           if (!link->SetTemperature(at, setPoint)) return false;
           HeadSetPoint[column][row] = setPoint;
           return true;
         });
}

bool HEAD_AreWarm() {
  constexpr std::int32_t tolerance = 200;  // in 1/100 °C, like the two temperatures that are compared
  return ForEachHead([](int column, int row, HeadPort) {
    return HeadLinkTemperature[column][row] >= HeadSetPoint[column][row] - tolerance;
  });
}

// These functions print a job.

bool HEAD_StartJob(const HeadJob& job) {
  std::array<ControllerJob, headControllerLimit> jobs;
  jobs.fill({.mode = job.mode,
             .dotSize = job.dotSize,
             .bidirectionalAlignment = job.bidirectionalAlignment,
             .ports = {}});
  // Without alignments for passes in reverse, the heads use those for passes forward in both directions.
  const bool hasReverseAlignment = Parm("HeadsAlignment.EnableReverseAlignment").IsOn();
  ForEachActiveHead([&](int column, int row, HeadPort at) {
    ControllerJob::Port& port = jobs[at.controller].ports[at.port];
    port.prints = (job.colours >> column & 1) != 0;
    port.forwardAlignment = Parm("HeadsAlignment.Color%dRow%d.ForwardAlignment", column, row).GetInt();
    port.reverseAlignment = hasReverseAlignment
                                ? Parm("HeadsAlignment.Color%dRow%d.ReverseAlignment", column, row).GetInt()
                                : port.forwardAlignment;
  });
  return HEAD_UpdateBanks() && ForEachController([&](HeadLink& link, int controller) {
           return link.StartJob(controller, jobs[controller]);
         });
}

bool HEAD_SendSwathe(SwatheSize size) {
  size.height /= ActiveHeadRows().count;
  return ForEachController([&](HeadLink& link, int controller) { return link.SendSwathe(controller, size); });
}

std::optional<std::array<double, inkChannelLimit>> HEAD_EndPass() {
  std::array<std::array<double, headPortLimit>, headControllerLimit> byPort{};
  const bool ended = ForEachController([&](HeadLink& link, int controller) {
    const auto ink = link.EndPass(controller);
    if (ink) byPort[controller] = *ink;
    return ink.has_value();
  });
  if (!ended) return std::nullopt;

  // The ink of a channel is what all its heads have used.
  std::array<double, inkChannelLimit> byChannel{};
  ForEachHead([&](int column, int, HeadPort at) {
    byChannel[column] += byPort[at.controller][at.port];
    return true;
  });
  return byChannel;
}

bool HEAD_StopPrinting() {
  constexpr int ticksPerMinute = 600, leastTicks = 10;
  // The countdown counts in ticks of 100 ms. Its value 0 means that no countdown runs, and the heaters would
  // stay on. So with a time-out of 0 min they go off after a second.
  const int minutes = std::clamp(Parm("Settings.HeadsHeaterTimeout").GetInt(), 0, 24 * 60);
  HeadHeaterCountdown = std::max(minutes * ticksPerMinute, leastTicks);
  return ForEachController([](HeadLink& link, int controller) { return link.StopPrinting(controller); });
}
