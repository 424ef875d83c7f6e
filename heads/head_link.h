#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "heads/waveform.h"
#include "model/words/head_state.h"

/// V, of a head's four nozzle rows; 0 is not set.
using HeadTrims = std::array<float, 4>;

struct HeadStatus {
  HeadPortCode state = HeadPortCode::noController;
  std::int32_t serial = 0;  ///< 0: no head
  std::uint8_t compatibility = 0;
  std::uint32_t errors = 0, warnings = 0, encoder = 0;
  std::int32_t temperature = 0;  ///< 1/100 °C
  std::int8_t speed = 0;         ///< of the print data, MB/s
  std::int32_t speedErrors = 0;
};

struct ControllerStatus {
  bool updating = false;  ///< it installs its own firmware
  bool spitting = false;
  std::array<std::int32_t, 2> diagnostics{};
  std::array<HeadStatus, headPortLimit> ports;
};

/// Firing all nozzles into the capping, to keep them wet.
struct Spitting {
  enum Type { start = 2, abort = 4 };

  Type type = start;
  int count = 0, dotSize = 0, powerCount = 0;
};

/// A job, as one controller has to know it.
struct ControllerJob {
  struct Port {
    bool prints = false;
    int forwardAlignment = 0, reverseAlignment = 0;
  };

  int mode = 0;
  int dotSize = 1;  ///< 1 to 3
  int bidirectionalAlignment = 0;
  std::array<Port, headPortLimit> ports;
};

/// What each head prints in one pass, mm.
struct SwatheSize {
  double width = 0, height = 0;
};

/// The connection to the head controllers. Each operation waits for its answer and tells whether it
/// succeeded. Any thread, also several at once; never the automation cycle.
class HeadLink {
 public:
  virtual ~HeadLink() = default;

  /// `ports`: a bit for each that has a head.
  virtual bool Connect(int controller, std::uint8_t ports) = 0;
  /// From all controllers.
  virtual void Disconnect() = 0;
  virtual std::optional<ControllerStatus> ReadStatus(int controller) = 0;

  // Of a controller.
  virtual bool ResetEncoder(int controller, std::int32_t value) = 0;        ///< command 7
  virtual std::optional<std::int32_t> QueryState(int controller) = 0;       ///< command 29
  virtual bool SetDiagnosticValue(int controller, std::int32_t value) = 0;  ///< command 41
  virtual bool Spit(int controller, const Spitting& spitting) = 0;          ///< command 46
  virtual bool SetHeadsPower(int controller, bool on) = 0;                  ///< command 47
  virtual bool SetAuxOutput(int controller, int output, int value) = 0;     ///< command 48
  virtual bool SetIdle(int controller, bool idle) = 0;
  /// `ports`: a bit for each whose row is active.
  virtual bool SetBanks(int controller, std::uint8_t ports) = 0;

  // Of a head.
  virtual bool SetVoltage(HeadPort head, float offset) = 0;          ///< command 27, V
  virtual bool SetTrims(HeadPort head, const HeadTrims& trims) = 0;  ///< command 39
  /// 1/100 °C; 0 switches the heater off.
  virtual bool SetTemperature(HeadPort head, std::int32_t setPoint) = 0;
  /// `pulses`: those that keep idle nozzles awake; 0 leaves them to the waveform.
  virtual bool SetWaveform(HeadPort head, const Waveform& waveform, int colour, int pulses) = 0;

  // Of a job. Swathes are printed in the order in which they were sent.
  virtual bool StartJob(int controller, const ControllerJob& job) = 0;
  virtual bool SendSwathe(int controller, SwatheSize size) = 0;
  /// The ink that each port used for the oldest swathe, ml.
  virtual std::optional<std::array<double, headPortLimit>> EndPass(int controller) = 0;
  virtual bool StopPrinting(int controller) = 0;
};
