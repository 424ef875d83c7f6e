#pragma once

#include <array>
#include <cstdint>
#include <deque>
#include <optional>

#include "heads/head_link.h"
#include "platform/threads/shared.h"

/// Eight head controllers with a head on every port, for a machine that has none. They follow `plat::ticks`,
/// and keep what they were sent.
class SimulatedHeads final : public HeadLink {
 public:
  struct Head {
    std::int32_t serial = 0;
    std::uint32_t errors = 0, warnings = 0;
    double temperature = 23;  ///< °C
    std::int32_t setPoint = 0;
    float voltage = 0;
    HeadTrims trims{};
    std::optional<Waveform> waveform;
    int colour = 0, pulses = 0;
  };

  struct Controller {
    std::optional<std::int64_t> connectedAt;  ///< ms
    std::uint8_t ports = 0, banks = 0;
    bool headsPower = true, idle = false;
    int auxOutput = 0, auxValue = 0;
    std::int32_t diagnosticValue = 0, encoderOffset = 0;

    Spitting spitting;  ///< the last that was started
    int spittings = 0;
    std::int64_t spitsUntil = 0;  ///< ms

    std::optional<ControllerJob> job;
    std::int64_t jobStartedAt = 0;  ///< ms
    std::deque<SwatheSize> swathes;
    double sentArea = 0;  ///< mm², for each head
    int passes = 0;

    std::int64_t warmedUntil = 0;  ///< ms
    std::array<Head, headPortLimit> heads;
  };

  SimulatedHeads();

  [[nodiscard]] Controller ControllerAt(int controller) const;
  [[nodiscard]] Head HeadAt(HeadPort head) const;
  void SetFaults(HeadPort head, std::uint32_t errors, std::uint32_t warnings = 0);
  /// Serial number 0 leaves the port empty.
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
  /// Runs `action` on that controller, brought up to the present. False when it is not connected.
  template <class Action>
  bool OnController(int controller, Action action);
  /// The same for a head, which must be ready.
  template <class Action>
  bool OnHead(HeadPort head, Action action);

  plat::Guarded<std::array<Controller, headControllerLimit>> controllers_;
};

/// Those of this program, which it uses when it is started with "-simulator".
[[nodiscard]] SimulatedHeads& TheSimulatedHeads();
