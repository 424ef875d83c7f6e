#pragma once

#include <array>
#include <cstdint>
#include <deque>
#include <optional>

#include "heads/head_link.h"
#include "platform/threads/shared.h"

/// Simulates eight head controllers with a head on every port. The controllers take time to start, to warm
/// the heads and to spit, as real ones do. That time runs on `plat::ticks`, the clock that tests can move.
/// What the controllers were sent last is kept, so that tests can look at it.
class SimulatedHeads final : public HeadLink {
 public:
  /// A head, with what it was sent last.
  struct Head {
    std::int32_t serial = 0;  ///< 0: the port has no head
    std::uint32_t errors = 0, warnings = 0;
    double temperature = 23;    ///< °C
    std::int32_t setPoint = 0;  ///< in 1/100 °C; 0: the heater is off
    float voltage = 0;          ///< what is added to the head's own voltage, in V
    HeadTrims trims{};
    std::optional<Waveform> waveform;
    int colour = 0, pulses = 0;
  };

  /// A controller, with what it was sent last. Times are in ms, on plat::ticks_ms().
  struct Controller {
    std::optional<std::int64_t> connectedAt;  ///< nothing while the controller is not connected
    /// `ports` has a bit for each port with a head, and `banks` for each port whose head is in an active row.
    std::uint8_t ports = 0, banks = 0;
    bool headsPower = true, idle = false;
    int auxOutput = 0, auxValue = 0;
    /// `encoderOffset` is what ResetEncoder has added to the position of the carriage.
    std::int32_t diagnosticValue = 0, encoderOffset = 0;

    Spitting spitting;            ///< the last spitting that was started
    int spittings = 0;            ///< how many spittings were started
    std::int64_t spitsUntil = 0;  ///< when the last spitting ends

    std::optional<ControllerJob> job;
    std::int64_t jobStartedAt = 0;
    std::deque<SwatheSize> swathes;  ///< the swathes that were sent, but are not printed yet
    double sentArea = 0;             ///< what each head was sent to print since the job's start, in mm²
    int passes = 0;                  ///< how many swathes the job has printed

    std::int64_t warmedUntil = 0;  ///< up to this time the temperatures of the heads are worked out
    std::array<Head, headPortLimit> heads;
  };

  SimulatedHeads();

  // With these functions tests look at the controllers, and change their heads.
  [[nodiscard]] Controller ControllerAt(int controller) const;
  [[nodiscard]] Head HeadAt(HeadPort head) const;
  /// Makes the head report these errors and warnings, which have a bit for each kind.
  void SetFaults(HeadPort head, std::uint32_t errors, std::uint32_t warnings = 0);
  /// Replaces the head at a port by a new one. With the serial number 0 the port is left empty.
  void ExchangeHead(HeadPort head, std::int32_t serial);

  bool Connect(int controller, std::uint8_t ports) override;
  void Disconnect() override;
  std::optional<ControllerStatus> ReadStatus(int controller) override;

  bool ResetEncoder(int controller, std::int32_t value) override;
  std::optional<std::int32_t> QueryState(int controller) override;
  bool SetDiagnosticValue(int controller, std::int32_t value) override;
  bool Spit(int controller, const Spitting& spitting) override;
  bool SetHeadsPower(int controller, bool on) override;
  bool SetAuxOutput(int controller, int output, int value) override;
  bool SetIdle(int controller, bool idle) override;
  bool SetBanks(int controller, std::uint8_t ports) override;

  bool SetVoltage(HeadPort head, float offset) override;
  bool SetTrims(HeadPort head, const HeadTrims& trims) override;
  bool SetTemperature(HeadPort head, std::int32_t setPoint) override;
  bool SetWaveform(HeadPort head, const Waveform& waveform, int colour, int pulses) override;

  bool StartJob(int controller, const ControllerJob& job) override;
  bool SendSwathe(int controller, SwatheSize size) override;
  std::optional<std::array<double, headPortLimit>> EndPass(int controller) override;
  bool StopPrinting(int controller) override;

 private:
  // These functions run `action` on a connected controller, or on a head that its controller has found. They
  // return false when there is no such controller or head.
  template <class Action>
  bool OnController(int controller, Action action);
  template <class Action>
  bool OnHead(HeadPort head, Action action);

  plat::Guarded<std::array<Controller, headControllerLimit>> controllers_;
};

/// Returns the simulated heads of this program. The program uses them when it was started with "-simulator".
[[nodiscard]] SimulatedHeads& TheSimulatedHeads();
